/*
 * Converts geometries, coordinate systems and pairs of numbers to JSON and back. Points and
 * envelopes are read and written directly, the other types by way of GDAL shapes. ReadGeometry
 * wants a given type, and ReadAnyGeometry tries one type after another with it; the parts of a bag
 * go through ReadAnyGeometry and WriteGeometry again, so both directions recurse. GeoJSON is
 * recognised first and left to GDAL's driver. The two providers at the end offer the same
 * conversions for JSON texts in XML documents, where a sample object decides what is read.
 */
#include "platform/host/geometry/JsonGeometry.h"

#include <ogrsf_frmts.h>
#include <proj.h>

#include "platform/host/documents/Xml.h"
#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/geometry/Shape.h"

namespace tovi {

// Lists the authorities that give codes to coordinate systems, EPSG first.
static std::vector<std::string> ListAuthorities() {
  // EPSG is put in front, and the loop leaves it out of PROJ's list, so that it is tried first and
  // not twice.
  std::vector<std::string> authorities{"EPSG"};
  PJ_CONTEXT* const context = proj_context_create();
  const PROJ_STRING_LIST listed = proj_get_authorities_from_database(context);
  // PROJ ends the list with a null pointer, and returns null instead of a list on failure. Then
  // EPSG is the only authority.
  for (char** name = listed; name && *name; ++name)
    if (*name != authorities.front()) authorities.emplace_back(*name);
  proj_string_list_destroy(listed);
  proj_context_destroy(context);
  return authorities;
}

// Without a number for z, put_Z is not called, so that a flat point does not get a height of 0.
static ComPtr<IGeometry> ReadPoint(IJSONObject* json, ISpatialReference* reference) {
  double x = 0, y = 0, z = 0;
  if (!TryGet(json, u"x", x) || !TryGet(json, u"y", y)) return nullptr;
  const ComPtr<IMapPoint> point = MakePoint(x, y, reference);
  if (TryGet(json, u"z", z)) point->put_Z(z);
  return point;
}

// ReadEnvelope and WriteGeometry go through these by index, so the order must match that of their
// coordinates.
constexpr const char16_t* sides[] = {u"xmin", u"ymin", u"xmax", u"ymax"};

static ComPtr<IGeometry> ReadEnvelope(IJSONObject* json, ISpatialReference* reference) {
  double coords[4];
  for (int i = 0; i < 4; ++i)
    if (!TryGet(json, sides[i], coords[i])) return nullptr;
  return MakeEnvelope({coords[0], coords[1], coords[2], coords[3]}, reference);
}

// ---- shapes

static bool ReadVertices(const VARIANT& json, OGRSimpleCurve& line) {
  const auto array = ObjectOf<IJSONArray>(json);
  if (!array) return false;
  const std::vector<Variant> vertices = ElementsOf(array.Get());
  // All three start with zeros. If just some vertices have a z, the others get 0: [[1, 2], [3, 4,
  // 5]] gives the heights 0 and 5.
  std::vector<double> x(vertices.size()), y(x), z(x);
  bool hasZ = false;
  for (std::size_t i = 0; i < vertices.size(); ++i) {
    const std::vector<Variant> numbers = ElementsOf(ObjectOf<IJSONArray>(vertices[i]).Get());
    // One vertex with fewer than two numbers makes the whole list unreadable. Leaving it out would
    // change the shape.
    if (numbers.size() < 2 || !JSONTo(numbers[0], x[i]) || !JSONTo(numbers[1], y[i])) return false;
    // JSONTo must stand before hasZ: in the other order, no z would be read after the first one.
    hasZ = (numbers.size() > 2 && JSONTo(numbers[2], z[i])) || hasZ;
  }
  line.setPoints(static_cast<int>(x.size()), x.data(), y.data(), hasZ ? z.data() : nullptr);
  return true;
}

static Variant WriteVertices(const OGRSimpleCurve& line, bool backwards = false) {
  const ComPtr<IJSONArrayEx> vertices = MakeJSONArray();
  for (int i = 0; i < line.getNumPoints(); ++i) {
    // Backwards, four vertices are written in the order 3, 2, 1, 0. A closed ring stays closed,
    // because its first and last vertex are equal.
    const int vertex = backwards ? line.getNumPoints() - 1 - i : i;
    const ComPtr<IJSONArrayEx> numbers = MakeJSONArray();
    numbers->AddValue(Variant(line.getX(vertex)));
    numbers->AddValue(Variant(line.getY(vertex)));
    // Depends on the line and not on the vertex, so that either all vertices have three numbers or
    // none has.
    if (line.Is3D()) numbers->AddValue(Variant(line.getZ(vertex)));
    vertices->AddValue(Variant(numbers));
  }
  return vertices;
}

// Makes a polygon of each ring, and lets GDAL find out which ones lie inside others. So neither
// the order nor the direction of the rings matters. One unreadable ring gives null, but an empty
// list gives an empty polygon, which is a valid result.
static std::unique_ptr<OGRGeometry> ReadRings(const std::vector<Variant>& rings) {
  std::vector<std::unique_ptr<OGRGeometry>> polygons;  // one for each ring, until GDAL finds the holes
  for (const Variant& json : rings) {
    OGRLinearRing ring;
    if (!ReadVertices(json, ring)) return nullptr;
    // Adds the first vertex at the end if the ring is open: (0 0, 1 0, 1 1) gets a fourth vertex,
    // 0 0.
    ring.closeRings();
    auto polygon = std::make_unique<OGRPolygon>();
    polygon->addRing(&ring);
    polygons.push_back(std::move(polygon));
  }
  if (polygons.empty()) return std::make_unique<OGRPolygon>();
  const GdalUse gdal;
  std::vector<OGRGeometry*> owned;
  // organizePolygons takes over the polygons, but not the array that lists them. They must be
  // released here, or they would be deleted twice.
  for (auto& polygon : polygons) owned.push_back(polygon.release());
  return std::unique_ptr<OGRGeometry>(
      OGRGeometryFactory::organizePolygons(owned.data(), static_cast<int>(owned.size()), nullptr));
}

static bool IsGeoJson(IJSONObject* json) {
  Variant coordinates;
  String type;
  TryGet(json, u"type", type);
  // Features and collections have no coordinates at the top level, so their type has to tell. A
  // geometry with coordinates is recognised without a look at its type.
  return TryGet(json, u"coordinates", coordinates) || type == u"GeometryCollection" || type == u"Feature" ||
         type == u"FeatureCollection";
}

// Returns one shape, or a bag with the shapes of several features.
static ComPtr<IGeometry> ReadGeoJson(IJSONObject* json) {
  String text;
  if (Failed(TextOf(json, text))) return nullptr;
  const GdalUse gdal;
  constexpr const char* drivers[] = {"GeoJSON", nullptr};
  // The JSON text itself takes the place of a file name. Naming the driver keeps the others from
  // trying to open that text.
  const GDALDatasetUniquePtr document(
      GDALDataset::Open(ToUtf8(text).c_str(), GDAL_OF_VECTOR, static_cast<const char* const*>(drivers)));
  OGRLayer* const layer = document ? document->GetLayer(0) : nullptr;
  if (!layer) return nullptr;
  OGRGeometryCollection shapes;
  // Ownership goes from the feature to the collection without a copy. Features without a geometry
  // are left out.
  for (const OGRFeatureUniquePtr& feature : *layer)
    if (OGRGeometry* shape = feature->StealGeometry()) shapes.addGeometryDirectly(shape);
  if (shapes.getNumGeometries() == 0) return nullptr;
  // A single shape is returned as it is, so that one polygon has the type polygon and not bag.
  // ReadGeometry compares that type with the requested one.
  const OGRGeometry* const all = shapes.getNumGeometries() == 1 ? shapes.getGeometryRef(0) : &shapes;
  return MakeGeometry(all, MakeSpatialReference(layer->GetSpatialRef()));
}

static std::unique_ptr<OGRGeometry> ReadPart(const VARIANT& json) {
  // A part can have any type, even that of another bag. Its shape is cloned because the new bag
  // has to own it, while `part` ends here.
  const ComPtr<IGeometry> part = ReadAnyGeometry(ObjectOf<IJSONObject>(json));
  return part ? TakeOwnership(OgrGeometry(part)->clone()) : nullptr;
}

// Null if the JSON has no list of vertices or geometries for that type.
static std::unique_ptr<OGRGeometry> ReadShape(IJSONObject* json, toviGeometryType type) {
  // Types that are not named here read "paths", which is how paths and polylines share that
  // member.
  const char16_t* const member = type == toviGeometryMultipoint ? u"points"
                                 : type == toviGeometryPolygon  ? u"rings"
                                 : type == toviGeometryBag      ? u"geometries"
                                                                : u"paths";
  ComPtr<IJSONArray> array;
  if (!TryGet(json, member, array)) return nullptr;
  const std::vector<Variant> elements = ElementsOf(array.Get());
  if (type == toviGeometryPolygon) return ReadRings(elements);
  if (type == toviGeometryMultipoint) {
    // The points have the same form as the vertices of a line, so a line reads them, with their z,
    // before they are copied one by one.
    OGRLineString line;
    if (!ReadVertices(Variant(array), line)) return nullptr;
    auto points = std::make_unique<OGRMultiPoint>();
    for (const OGRPoint& point : line) points->addGeometry(&point);
    return points;
  }
  if (type == toviGeometryBag) {
    auto bag = std::make_unique<OGRGeometryCollection>();
    for (const Variant& element : elements) {
      std::unique_ptr<OGRGeometry> part = ReadPart(element);
      // An unreadable part fails the whole bag, so that no part is lost silently.
      if (!part) return nullptr;
      bag->addGeometryDirectly(part.release());
    }
    return bag;
  }
  auto lines = std::make_unique<OGRMultiLineString>();
  for (const Variant& element : elements) {
    OGRLineString line;
    if (!ReadVertices(element, line)) return nullptr;
    lines->addGeometry(&line);
    if (type == toviGeometryPath) break;  // it is a single line
  }
  return lines;
}

// Writes outer rings clockwise, and holes anticlockwise.
static void AddRings(const OGRPolygon& polygon, IJSONArray& rings) {
  for (const OGRLinearRing* ring : polygon) {
    const bool isOuter = ring == polygon.getExteriorRing();
    // An outer ring that runs anticlockwise gives false != true, and a clockwise hole gives true
    // != false: both are turned round. The others keep their order.
    rings.AddValue(WriteVertices(*ring, /*backwards=*/ring->isClockwise() != isOuter));
  }
}

static HRESULT WriteShape(const OGRGeometry& shape, IJSONObject* json) {
  const ComPtr<IJSONArrayEx> list = MakeJSONArray();
  const auto add = [&](const char16_t* member) { return json->AddValue(member, Variant(list)); };
  // Flattening removes the z from the type, so that a shape with heights gets the same case as one
  // without.
  switch (wkbFlatten(shape.getGeometryType())) {
    case wkbMultiPoint: {
      OGRLineString line;
      for (const OGRPoint* point : *shape.toMultiPoint()) line.addPoint(point);
      return json->AddValue(u"points", WriteVertices(line));
    }
    case wkbLineString: list->AddValue(WriteVertices(*shape.toLineString())); return add(u"paths");
    case wkbMultiLineString:
      for (const OGRLineString* line : *shape.toMultiLineString()) list->AddValue(WriteVertices(*line));
      return add(u"paths");
    case wkbPolygon: AddRings(*shape.toPolygon(), *list); return add(u"rings");
    case wkbMultiPolygon:
      // The rings of all polygons go into one list, without a mark where a polygon begins.
      // ReadRings finds the grouping again from their positions.
      for (const OGRPolygon* polygon : *shape.toMultiPolygon()) AddRings(*polygon, *list);
      return add(u"rings");
    default:
      // What gets here is cast to a collection. Single points have their own branch in
      // WriteGeometry and must not come this way.
      for (const OGRGeometry* part : *shape.toGeometryCollection()) {
        const ComPtr<IJSONObjectEx> written = MakeJSONObject();
        // The parts get no reference, so the system is written once, by the outermost
        // WriteGeometry, and not again in each part.
        RETURN_IF_FAILED(WriteGeometry(MakeGeometry(part, /*reference=*/nullptr), written));
        list->AddValue(Variant(written));
      }
      return add(u"geometries");
  }
}

ComPtr<ISpatialReference> SpatialReferenceOfCode(std::int32_t code) {
  // The list is read from PROJ's database at the first call and kept. The initialization of a
  // static local variable is thread-safe.
  static const std::vector<std::string> authorities = ListAuthorities();
  for (const std::string& authority : authorities)
    if (ComPtr<ISpatialReference> known = MakeSpatialReference(authority + ':' + std::to_string(code))) return known;
  return nullptr;
}

ComPtr<ISpatialReference> ParseSpatialReference(IJSONObject* json) {
  std::int32_t code = 0;
  String text;
  // A "wkid" decides alone: if its code is unknown, the result is null even if there is a "wkt"
  // too.
  if (TryGet(json, u"wkid", code)) return SpatialReferenceOfCode(code);
  return TryGet(json, u"wkt", text) ? MakeSpatialReference(ToUtf8(text)) : nullptr;
}

// Writes a code only if it leads back to the same system.
HRESULT WriteSpatialReference(ISpatialReference* reference, IJSONObject* json) {
  if (!IsValidSpatialReference(reference)) return S_OK;
  const std::int32_t code = CallGetter(reference, &ISpatialReference::get_FactoryCode);
  // The JSON holds the number without its authority, and reading tries EPSG first. If another
  // system is found for the number that way, or none, the full text is written instead.
  if (code > 0)
    if (const auto known = SpatialReferenceOfCode(code); known && IsSameSpatialReference(known, reference))
      return json->AddValue(u"wkid", Variant(code));
  BString text;
  RETURN_IF_FAILED(reference->get_WellKnownText(&text));
  return json->AddValue(u"wkt", Variant(text.Text()));
}

HRESULT ReadGeometry(IJSONObject* json, toviGeometryType type, ComPtr<IGeometry>& out) {
  if (IsGeoJson(json)) {
    // Stays null if nothing could be read, which then counts as the wrong type unless that very
    // type was requested.
    toviGeometryType readType = toviGeometryNull;
    out = ReadGeoJson(json);
    if (out) out->get_GeometryType(&readType);
    // A line in GeoJSON is read as a polyline, so a request for a path has to accept that type.
    if (readType != (type == toviGeometryPath ? toviGeometryPolyline : type)) out = nullptr;
    return out ? S_OK : E_FAIL;
  }
  ComPtr<IJSONObject> system;
  TryGet(json, u"spatialReference", system);
  const ComPtr<ISpatialReference> reference = ParseSpatialReference(system);
  // An empty "spatialReference" counts as none, and the geometry is read without a reference. One
  // that has members but leads to no known system is an error.
  const std::int32_t members = CallGetter(system, &IJSONObject::get_Count);
  if (members > 0 && !reference) return E_FAIL;  // without their reference, the coordinates would mean another place
  out = type == toviGeometryPoint      ? ReadPoint(json, reference)
        : type == toviGeometryEnvelope ? ReadEnvelope(json, reference)
                                       : MakeGeometry(ReadShape(json, type).get(), reference);
  return out ? S_OK : E_FAIL;
}

ComPtr<IGeometry> ReadAnyGeometry(IJSONObject* json) {
  if (IsGeoJson(json)) return ReadGeoJson(json);
  ComPtr<IGeometry> geometry;
  // A failed attempt leaves `geometry` null, so it is null at the end if no type fits. Paths are
  // not tried, because polylines read the same member.
  for (const toviGeometryType type : {toviGeometryPolygon, toviGeometryEnvelope, toviGeometryBag, toviGeometryPolyline,
                                      toviGeometryMultipoint, toviGeometryPoint})
    if (ReadGeometry(json, type, geometry) == S_OK) break;
  return geometry;
}

// Adds the coordinates first and the reference last. After a failure, the object may already have
// some of the members, so it should be discarded.
HRESULT WriteGeometry(IGeometry* geometry, IJSONObject* json) {
  if (const auto point = Query<IMapPoint>(geometry)) {
    double z = 0;
    RETURN_IF_FAILED(json->AddValue(u"x", Variant(CallGetter(point, &IMapPoint::get_X))));
    RETURN_IF_FAILED(json->AddValue(u"y", Variant(CallGetter(point, &IMapPoint::get_Y))));
    // A result other than S_OK means that there is no z to write, and is not treated as an error.
    if (point->get_Z(&z) == S_OK) RETURN_IF_FAILED(json->AddValue(u"z", Variant(z)));
  } else if (const auto envelope = Query<IEnvelope>(geometry)) {
    const WKSEnvelope box = CoordsOf(envelope);
    const double coords[] = {box.xmin, box.ymin, box.xmax, box.ymax};
    for (int i = 0; i < 4; ++i) RETURN_IF_FAILED(json->AddValue(sides[i], Variant(coords[i])));
  } else if (const auto shape = OgrGeometry(geometry)) {
    RETURN_IF_FAILED(WriteShape(*shape, json));
  } else {
    return E_INVALIDARG;
  }
  const ComPtr<ISpatialReference> reference = ReferenceOf(geometry);
  if (!IsValidSpatialReference(reference)) return S_OK;
  const ComPtr<IJSONObjectEx> system = MakeJSONObject();
  RETURN_IF_FAILED(WriteSpatialReference(reference, system));
  return json->AddValue(u"spatialReference", Variant(system));
}

HRESULT WritePair(IPnt* pair, IJSONObject* json) {
  const NumberPair coords = CoordsOf(pair);
  RETURN_IF_FAILED(json->AddValue(u"x", Variant(coords.x)));
  return json->AddValue(u"y", Variant(coords.y));
}

// ---- JSON texts in XML documents

static const char16_t* WriteJSONText(IUnknown* object, String& text) {
  // The index is the value of toviGeometryType, so the order must follow that enumeration. Types
  // after the envelope have no name here, and the test below keeps them from reading past the end.
  constexpr const char16_t* types[] = {nullptr, u"Point", u"Multipoint", u"Polyline", u"Polygon", u"Envelope"};
  const ComPtr<IJSONObjectEx> json = MakeJSONObject();
  const char16_t* name = nullptr;
  // Starts as a failure, so that an object that fits none of the branches gives null instead of an
  // empty JSON object.
  HRESULT result = E_NOINTERFACE;
  if (const auto geometry = Query<IGeometry>(object)) {
    const toviGeometryType type = CallGetter(geometry, &IGeometry::get_GeometryType);
    if (type <= toviGeometryEnvelope) {
      name = types[type];
      result = WriteGeometry(geometry, json);
    }
  } else if (const auto reference = Query<ISpatialReference>(object); IsValidSpatialReference(reference)) {
    name = u"SpatialReference";
    result = WriteSpatialReference(reference, json);
  } else if (const auto pair = Query<IPnt>(object)) {
    name = u"Pnt";
    result = WritePair(pair, json);
  }
  return Succeeded(result) && Succeeded(TextOf(json, text)) ? name : nullptr;
}

// S_OK with a null `out` says that the sample is of a kind that is not read here. E_FAIL says that
// the kind is right, but the text does not fit it.
static HRESULT ReadJSONText(IUnknown* sample, TextView text, ComPtr<IUnknown>& out) {
  const auto sampleGeometry = Query<IGeometry>(sample);
  const auto pair = Query<IPnt>(sample);
  out = nullptr;
  if (!sampleGeometry && !pair && !Query<ISpatialReference>(sample)) return S_OK;
  const ComPtr<IJSONObjectEx> json = ParseJSONObject(text);
  NumberPair coords;
  if (sampleGeometry) {
    ComPtr<IGeometry> geometry;
    // The type comes from the sample: the text of a polygon fails if the sample is a point.
    if (json) ReadGeometry(json, CallGetter(sampleGeometry, &IGeometry::get_GeometryType), geometry);
    out = geometry.Query<IUnknown>();
  } else if (!pair) {
    out = ParseSpatialReference(json).Query<IUnknown>();
  } else if (TryGet(json.Get(), u"x", coords.x) && TryGet(json.Get(), u"y", coords.y)) {
    // Unlike the other kinds, a pair is not created anew: the sample itself gets the numbers and
    // is returned.
    pair->SetCoords(coords.x, coords.y);
    out = sample;
  }
  return out ? S_OK : E_FAIL;
}

// These objects are constructed on loading. They tie the two functions, which are local to this
// file, to hooks that other code can call.
static const FunctionProvider writing(writeJSONText, WriteJSONText);
static const FunctionProvider reading(readJSONText, ReadJSONText);

}  // namespace tovi
