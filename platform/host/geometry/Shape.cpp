/*
 * Keeps multipoints, lines, polygons and bags as OGR geometries behind IGeometry, and projects,
 * cuts, repairs and combines them. OgrGeometry unwraps an object and MakeGeometry copies a result
 * back into one, so most operations run between these two. A large layer stays in its ShapeSource
 * until something asks for its vertices. ProjectShape adds vertices to the edges, projects a copy
 * and checks the image; if it is torn or inside out, PutOnMap cuts the shape in degrees at the
 * limits of the map instead. ShapeProjector saves work by first cutting shapes to the surroundings
 * of the wanted extent.
 */
#include "platform/host/geometry/Shape.h"

#include <cpl_error.h>
#include <ogr_geometry.h>

#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/geometry/GeometryObject.h"
#include "platform/host/geometry/MapReach.h"
#include "platform/host/geometry/Projecting.h"
#include "platform/parallel/Lazy.h"

namespace tovi {
namespace {

// Ties the type that a shape reports to the class id under which it is registered at the end.
struct Kind {
  toviGeometryType type;
  GUID clsid;
};
constexpr Kind multipoint{toviGeometryMultipoint, "00A5CB40-52DA-11D0-A8F2-00608C85EDE5"_guid};
constexpr Kind polyline{toviGeometryPolyline, "9335520B-5A29-4DDE-A9D4-F3AEFE2441D8"_guid};
constexpr Kind polygon{toviGeometryPolygon, "00A5CB42-52DA-11D0-A8F2-00608C85EDE5"_guid};
constexpr Kind bag{toviGeometryBag, "10B5F5C0-3781-11D2-BCC5-0000F875BCCE"_guid};

// Null for types that a shape cannot hold.
const Kind* KindOf(const OGRGeometry& geometry) {
  // Flattening drops Z and M, so shapes with heights get the same kind. Single and multiple lines
  // or polygons share one kind as well.
  switch (wkbFlatten(geometry.getGeometryType())) {
    case wkbMultiPoint: return &multipoint;
    case wkbLineString:
    case wkbMultiLineString: return &polyline;
    case wkbPolygon:
    case wkbMultiPolygon: return &polygon;
    case wkbGeometryCollection: return &bag;
    default: return nullptr;
  }
}

// Descends into nested collections, including multipolygons and the like. An empty collection
// yields nothing, and the parts still belong to `geometry`.
template <class Use>
void ForEachSimplePart(const OGRGeometry& geometry, Use&& use) {
  if (!OGR_GT_IsSubClassOf(wkbFlatten(geometry.getGeometryType()), wkbGeometryCollection)) return use(geometry);
  for (const OGRGeometry* part : *geometry.toGeometryCollection()) ForEachSimplePart(*part, use);
}

// Skips points and lines, so callers can pass mixed results of GEOS.
template <class Use>
void ForEachPolygon(const OGRGeometry& geometry, Use&& use) {
  ForEachSimplePart(geometry, [&](const OGRGeometry& part) {
    if (wkbFlatten(part.getGeometryType()) == wkbPolygon) use(*part.toPolygon());
  });
}

// Repairs each polygon by itself: as parts of one shape, overlapping ones would cancel out.
std::unique_ptr<OGRMultiPolygon> ValidPolygons(const OGRGeometry& geometry) {
  const GdalUse gdal;
  auto polygons = std::make_unique<OGRMultiPolygon>();
  ForEachPolygon(geometry, [&](const OGRPolygon& member) {
    const std::unique_ptr<OGRGeometry> closed = TakeOwnership(member.clone());
    // GEOS accepts only closed rings, so this must come before the repair.
    closed->closeRings();
    const std::unique_ptr<OGRGeometry> valid(closed->MakeValid());
    // A repair can return several polygons, or lines beside them: a ring shaped like an 8 becomes
    // two polygons. Lines and points are dropped, and so is a polygon that cannot be repaired.
    if (valid) ForEachPolygon(*valid, [&](const OGRPolygon& part) { polygons->addGeometry(&part); });
  });
  return polygons;
}

// Reads the shapes of a layer, or the areas collected from them, at first use.
class LayerVertices {
 public:
  explicit LayerVertices(std::shared_ptr<const ShapeSource> source, bool collectsAreas = false)
      : source(std::move(source)), collectsAreas(collectsAreas) {}

  const std::shared_ptr<const OGRGeometry>& All() const {
    const std::shared_ptr<const OGRGeometry>* all = nullptr;
    const HRESULT result = m_all.Get(all, [&](std::shared_ptr<const OGRGeometry>& built) {
      // The type must match KindOfAll, which reports a polygon or a bag before anything is read.
      const std::shared_ptr<OGRGeometryCollection> whole(collectsAreas ? new OGRMultiPolygon
                                                                       : new OGRGeometryCollection);
      built = whole;
      return source->Read(source->Extent(), [&](const OGRGeometryCollection& bag, std::int64_t) {
        // The bag is borrowed from the source for this call; addGeometry copies each shape out of
        // it.
        const std::unique_ptr<OGRMultiPolygon> areas = collectsAreas ? ValidPolygons(bag) : nullptr;
        for (const OGRGeometry* shape : areas ? *areas : bag) whole->addGeometry(shape);
        return S_OK;
      });
    });
    // Throws because a reference is returned, which leaves no room for an HRESULT.
    if (Failed(result)) throw ResultError(result);
    return *all;
  }

  // Public so that the extent can be asked for, and the layer read in parts, without loading the
  // whole.
  const std::shared_ptr<const ShapeSource> source;
  const bool collectsAreas;

 private:
  Lazy<std::shared_ptr<const OGRGeometry>> m_all;
};

// Has either `ogr` or `layer`. The geometries are const and shared, so copying this copies no
// coordinates.
struct Vertices {
  std::shared_ptr<const OGRGeometry> ogr;
  std::shared_ptr<const LayerVertices> layer = nullptr;  // instead of `ogr`, for a large layer

  const std::shared_ptr<const OGRGeometry>& All() const { return layer ? layer->All() : ogr; }
  const Kind& KindOfAll() const {
    if (layer) return layer->collectsAreas ? polygon : bag;
    // Dereferenced without a check: whoever stores an `ogr` must make sure that KindOf knows its
    // type, as Read, Transform and MakeGeometry do.
    return *KindOf(*ogr);
  }
};

// GeometryObject compares, writes and reads its coordinates with the following functions.
bool IsSameRecord(const Vertices& a, const Vertices& b) {
  // Equal pointers settle it without loading a layer.
  if (a.ogr == b.ogr && a.layer == b.layer) return true;
  const OGRGeometry &first = *a.All(), &second = *b.All();
  // The full type includes Z and M, so a shape with heights differs from a flat one.
  return first.getGeometryType() == second.getGeometryType() && first.Equals(&second);
}

// Writes the size and then the geometry as little-endian ISO WKB. A layer is loaded whole for this
// and comes back from Read as an ordinary shape.
HRESULT Write(IStream* stream, const Vertices& vertices) {
  const OGRGeometry& shape = *vertices.All();
  std::vector<std::uint8_t> wkb(shape.WkbSize());
  if (shape.exportToWkb(wkbNDR, wkb.data(), wkbVariantIso) != OGRERR_NONE) return E_FAIL;
  RETURN_IF_FAILED(Write(stream, static_cast<std::uint64_t>(wkb.size())));
  return WriteRaw(stream, wkb.data(), wkb.size());
}

HRESULT Read(IStream* stream, Vertices& vertices) {
  std::uint64_t size = 0;
  RETURN_IF_FAILED(Read(stream, size));
  // Checked before the allocation, so that a damaged size cannot demand more memory than the
  // stream has bytes.
  if (size > BytesLeft(stream)) return E_FAIL;
  std::vector<std::uint8_t> wkb(size);
  RETURN_IF_FAILED(ReadRaw(stream, wkb.data(), size));
  OGRGeometry* made = nullptr;
  OGRGeometryFactory::createFromWkb(wkb.data(), nullptr, &made, size, wkbVariantIso);
  std::unique_ptr<OGRGeometry> read(made);
  // `made` stays null if the bytes are no geometry. Points are refused too, because they have no
  // Kind. `vertices` changes only after this check.
  if (!read || !KindOf(*read)) return E_FAIL;
  vertices = {std::move(read)};
  return S_OK;
}

class Shape final : public GeometryObject<Shape, Vertices, IGeometry> {
 public:
  using GeometryObject::GeometryObject;
  static constexpr GUID iid = "19BEE80D-13C8-4BC0-BDB4-0125948E7386"_guid;

  const std::shared_ptr<const OGRGeometry>& Ogr() const { return m_coords.All(); }
  const std::shared_ptr<const LayerVertices>& Layer() const { return m_coords.layer; }

  // Replaces the coordinates by projected ones, and a layer by an ordinary shape. From a projected
  // map to a foreign geographic system it takes two steps, by way of the map's own degrees.
  HRESULT Transform(ISpatialReference* target) {
    const GdalUse gdal;
    // GDAL cuts areas around a pole correctly only in the geographic system of their own map.
    if (IsProjected(m_reference) && IsGeographic(target))
      if (const ComPtr<ISpatialReference> degrees = GeographicSystemOf(m_reference); degrees != target) {
        RETURN_IF_FAILED(Project(degrees));
        // The first step may have been enough, if the two systems are equal but not the same
        // object.
        if (IsSameSpatialReference(degrees, target)) return S_OK;
      }
    OGRCoordinateTransformation* transformation = ThreadTransformation(m_reference, target);
    if (!transformation) return E_FAIL;
    // If the target is geographic, GDAL cuts areas that contain a pole or cross the date line along that line.
    std::shared_ptr<OGRGeometry> moved(OGRGeometryFactory::transformWithOptions(Ogr().get(), transformation, nullptr));
    // Checked before `m_coords` is replaced, so a failed transformation leaves the coordinates as
    // they were before it.
    if (!moved || !KindOf(*moved)) return E_FAIL;
    // The reference is kept in `m_reference`, not in the OGR geometry.
    moved->assignSpatialReference(nullptr);
    m_coords = {std::move(moved)};
    return S_OK;
  }
  HRESULT GetClassID(GUID* out) override { return SetOut(m_coords.KindOfAll().clsid, out); }
  HRESULT get_GeometryType(toviGeometryType* out) override { return SetOut(m_coords.KindOfAll().type, out); }
  HRESULT get_IsEmpty(VARIANT_BOOL* out) override {
    // A layer counts as not empty, because finding out would mean reading it.
    return SetOut(ToVariantBool(!Layer() && m_coords.ogr->IsEmpty()), out);
  }
  HRESULT get_Envelope(IEnvelope** out) override {
    // For a layer, the extent comes from the source, again without reading shapes.
    const WKSEnvelope box = Layer() ? Layer()->source->Extent() : BoundsOf(m_coords.ogr.get());
    return CopyToOut(MakeEnvelope(box, m_reference), out);
  }
};

template <class T>
Unknown* CreateEmpty() {
  return new Shape(Vertices{std::make_shared<T>()});
}

// The type of `vertices` must be one that KindOf knows; see KindOfAll.
ComPtr<IGeometry> MakeShape(std::unique_ptr<OGRGeometry> vertices, ISpatialReference* reference) {
  return Make<Shape>(Vertices{std::move(vertices)}, reference);
}

std::unique_ptr<OGRPolygon> Rectangle(const WKSEnvelope& box) {
  auto rectangle = std::make_unique<OGRPolygon>();
  // An empty box gives a polygon without rings, not null, so the result still has a kind.
  if (box.IsEmpty()) return rectangle;
  OGRLinearRing ring;
  // Counterclockwise from the lower left corner, which is repeated to close the ring.
  const double x[] = {box.xmin, box.xmax, box.xmax, box.xmin, box.xmin};
  const double y[] = {box.ymin, box.ymin, box.ymax, box.ymax, box.ymin};
  ring.setPoints(5, x, y);
  rectangle->addRing(&ring);
  return rectangle;
}

}  // namespace

// Turns a failed or incomplete copy by OGR into bad_alloc. The pointer is owned before the check,
// so nothing leaks when this throws.
std::unique_ptr<OGRGeometry> TakeOwnership(OGRGeometry* made) {
  std::unique_ptr<OGRGeometry> owned(made);
  // The error is looked at even if there is a result, because a geometry can be returned although
  // memory ran out for part of it.
  if (!made || CPLGetLastErrorNo() == CPLE_OutOfMemory) {
    CPLErrorReset();
    throw std::bad_alloc();
  }
  return owned;
}

// Copies `source`, which stays with the caller. Null gives null, so the result of a failed GEOS
// operation can be passed in directly.
ComPtr<IGeometry> MakeGeometry(const OGRGeometry* source, ISpatialReference* reference) {
  if (!source) return nullptr;
  if (wkbFlatten(source->getGeometryType()) == wkbPoint) {
    const OGRPoint& point = *source->toPoint();
    const ComPtr<IMapPoint> made = MakePoint(point.IsEmpty() ? noCoordinate : point.getX(), point.getY(), reference);
    if (point.Is3D()) made->put_Z(point.getZ());
    return made;
  }
  // Makes the copy and also replaces curves by short straight lines, since KindOf has no curved
  // types.
  std::unique_ptr<OGRGeometry> straight = TakeOwnership(source->getLinearGeometry());
  if (!KindOf(*straight))  // a TIN or a polyhedral surface
    straight.reset(OGRGeometryFactory::forceToMultiPolygon(straight.release()));
  straight->assignSpatialReference(nullptr);
  return MakeShape(std::move(straight), reference);
}

// Shares the vertices of a Shape, which loads a layer whole, but builds new ones for envelopes and
// points. Null for other objects.
std::shared_ptr<const OGRGeometry> OgrGeometry(IGeometry* geometry) {
  if (const auto shape = Query<Shape>(geometry)) return shape->Ogr();
  if (const auto envelope = Query<IEnvelope>(geometry)) return Rectangle(CoordsOf(envelope));
  const auto point = Query<IMapPoint>(geometry);
  if (!point) return nullptr;
  const double x = CallGetter(point, &IMapPoint::get_X), y = CallGetter(point, &IMapPoint::get_Y);
  double z = 0;
  // Needs exactly S_OK: another success code also means that there is no height.
  const bool hasZ = point->get_Z(&z) == S_OK;
  if (std::isnan(x) || std::isnan(y)) return std::make_shared<OGRPoint>();
  return hasZ ? std::make_shared<OGRPoint>(x, y, z) : std::make_shared<OGRPoint>(x, y);
}

// Answers null and empty geometries itself, so callers need not check before asking for bounds.
WKSEnvelope BoundsOf(const OGRGeometry* geometry) {
  if (!geometry || geometry->IsEmpty()) return {};
  OGREnvelope bounds;
  geometry->getEnvelope(&bounds);
  return {bounds.MinX, bounds.MinY, bounds.MaxX, bounds.MaxY};
}

ComPtr<IGeometry> MakePolygon(const WKSEnvelope& box, ISpatialReference* reference) {
  std::unique_ptr<OGRPolygon> rectangle = Rectangle(box);
  const double perimeter = 2 * (box.Width() + box.Height());
  // The extra vertices let the sides bend when the polygon is projected. A box of 360 by 180 has a
  // perimeter of 1080, so its edges are at most 33.75 long: 11 on each long side and 6 on each
  // short one.
  if (perimeter > 0) rectangle->segmentize(perimeter / 32);  // into at least 32 edges
  return MakeShape(std::move(rectangle), reference);
}

// Skips empty points. Fewer than three usable points give an empty polygon, not null.
ComPtr<IGeometry> MakePolygon(std::span<const WKSPoint> points, ISpatialReference* reference) {
  OGRLinearRing ring;
  for (const WKSPoint& point : points)
    if (!point.IsEmpty()) ring.addPoint(point.x, point.y);
  auto area = std::make_unique<OGRPolygon>();
  ring.closeRings();
  if (ring.getNumPoints() > 3) area->addRing(&ring);  // a triangle has 4, because it ends where it begins
  return MakeShape(std::move(area), reference);
}

// The parts are copied but not projected, so they must share a reference; the bag takes that of
// the first one. Parts without an OGR form are left out.
ComPtr<IGeometry> MakeBag(std::span<const ComPtr<IGeometry>> parts) {
  auto collection = std::make_unique<OGRGeometryCollection>();
  for (const ComPtr<IGeometry>& part : parts)
    if (const auto shape = OgrGeometry(part)) collection->addGeometry(shape.get());
  return MakeShape(std::move(collection), parts.empty() ? nullptr : ReferenceOf(parts.front()));
}

// Reads nothing yet. The bag can be used in pieces through ReadParts or whole through OgrGeometry.
ComPtr<IGeometry> MakeBag(std::shared_ptr<const ShapeSource> source, ISpatialReference* reference) {
  return Make<Shape>(Vertices{/*ogr=*/nullptr, std::make_shared<LayerVertices>(std::move(source))}, reference);
}

// To be asked before ReadParts, which uses the layer without checking that there is one.
bool IsReadInParts(IGeometry* geometry) {
  const auto shape = Query<Shape>(geometry);
  return shape && shape->Layer();
}

HRESULT ReadParts(IGeometry* geometry, const WKSEnvelope& place,
                  FunctionRef<HRESULT(IGeometry* bag, std::int64_t number)> use) {
  const ShapeSource& source = *Query<Shape>(geometry)->Layer()->source;
  const ComPtr<ISpatialReference> reference = ReferenceOf(geometry);
  const auto useBag = [&](const OGRGeometryCollection& shapes, std::int64_t number) {
    // Points to the shapes without owning them, so `use` must not keep the bag after it returns.
    const std::shared_ptr<const OGRGeometry> notOwned(std::shared_ptr<const void>(), &shapes);
    return use(Make<Shape>(Vertices{notOwned}, reference), number);
  };
  // Reads once for each full turn that brings the place onto the layer: with longitudes from 0 to
  // 360, a place from -20 to -10 is read at 340 to 350. A wide place may touch the layer at
  // several turns, and a shape can then come more than once.
  for (const double shift : FullTurnShiftsOnto(source.Extent(), reference, place.xmin, place.xmax))
    RETURN_IF_FAILED(source.Read({place.xmin + shift, place.ymin, place.xmax + shift, place.ymax}, useBag));
  return S_OK;
}

std::vector<ComPtr<IGeometry>> PartsOf(IGeometry* geometry) {
  // Other geometries count as one part, even a polygon with several areas. Bags within a bag are
  // not opened either.
  if (CallGetter(geometry, &IGeometry::get_GeometryType) != toviGeometryBag) return {geometry};
  std::vector<ComPtr<IGeometry>> parts;
  const std::shared_ptr<const OGRGeometry> shape = OgrGeometry(geometry);
  for (const OGRGeometry* part : *shape->toGeometryCollection())
    parts.push_back(MakeGeometry(part, ReferenceOf(geometry)));
  return parts;
}

// Null if there is no centroid. It is the centre of mass, so for a curved area like a C it may lie
// outside.
ComPtr<IMapPoint> CentroidOf(IGeometry* area) {
  const std::shared_ptr<const OGRGeometry> shape = OgrGeometry(area);
  OGRPoint centre;
  if (!shape || shape->Centroid(&centre) != OGRERR_NONE || centre.IsEmpty()) return nullptr;
  return MakePoint(centre.getX(), centre.getY(), ReferenceOf(area));
}

ComPtr<IGeometry> CollectAreas(IGeometry* geometry) {
  // Must come before OgrGeometry, which would load the layer. The new object shares the source and
  // repairs the polygons when they are first needed.
  if (IsReadInParts(geometry))
    return Make<Shape>(Vertices{nullptr, std::make_shared<LayerVertices>(Query<Shape>(geometry)->Layer()->source,
                                                                         /*collectsAreas=*/true)},
                       ReferenceOf(geometry));
  const std::shared_ptr<const OGRGeometry> shape = OgrGeometry(geometry);
  if (const auto envelope = Query<IEnvelope>(geometry)) return MakePolygon(CoordsOf(envelope), ReferenceOf(geometry));
  std::unique_ptr<OGRMultiPolygon> areas = shape ? ValidPolygons(*shape) : nullptr;
  // Overlapping areas stay separate here; UniteAreas merges them. Null if there are none.
  return areas && !areas->IsEmpty() ? MakeShape(std::move(areas), ReferenceOf(geometry)) : nullptr;
}

ComPtr<IGeometry> UniteAreas(IGeometry* geometry) {
  const GdalUse gdal;
  const std::shared_ptr<const OGRGeometry> shape = OgrGeometry(geometry);
  const toviGeometryType type = CallGetter(geometry, &IGeometry::get_GeometryType);
  const ComPtr<ISpatialReference> reference = ReferenceOf(geometry);
  if (type == toviGeometryEnvelope) return MakePolygon(CoordsOf(Query<IEnvelope>(geometry)), reference);
  // Returns the same object, not a copy, because a valid polygon has no overlaps to merge.
  if (type == toviGeometryPolygon && shape->IsValid()) return geometry;
  const std::unique_ptr<OGRMultiPolygon> areas = shape ? ValidPolygons(*shape) : std::make_unique<OGRMultiPolygon>();
  return areas->IsEmpty() ? nullptr
                          : MakeGeometry(std::unique_ptr<OGRGeometry>(areas->UnionCascaded()).get(), reference);
}

// Coordinates are used as they stand, so both shapes must be in one reference. Null if either has
// no OGR form or GEOS fails.
ComPtr<IGeometry> UniteShapes(IGeometry* a, IGeometry* b) {
  const GdalUse gdal;
  const auto first = OgrGeometry(a), second = OgrGeometry(b);
  if (!first || !second) return nullptr;
  return MakeGeometry(std::unique_ptr<OGRGeometry>(first->Union(second.get())).get(), ReferenceOf(a));
}

// Returns the polygons of a result, in the reference of `like`; null if it has none.
static ComPtr<IGeometry> AreasOf(const OGRGeometry* result, IGeometry* like) {
  // Areas that merely touch intersect in a point or a line. These are dropped here, so the result
  // is null for them.
  auto areas = std::make_unique<OGRMultiPolygon>();
  if (result) ForEachPolygon(*result, [&](const OGRPolygon& part) { areas->addGeometry(&part); });
  return areas->IsEmpty() ? nullptr : MakeGeometry(areas.get(), ReferenceOf(like));
}

ComPtr<IGeometry> IntersectAreas(IGeometry* a, IGeometry* b) {
  const GdalUse gdal;
  const auto first = OgrGeometry(a), second = OgrGeometry(b);
  if (!first || !second) return nullptr;
  return AreasOf(std::unique_ptr<OGRGeometry>(first->Intersection(second.get())).get(), a);
}
// Null means that nothing is left, while `from` itself means that nothing could be removed. Both
// must be in one reference.
ComPtr<IGeometry> SubtractAreas(IGeometry* from, IGeometry* what) {
  const GdalUse gdal;
  const auto first = OgrGeometry(from), second = OgrGeometry(what);
  if (!first || !second) return from;
  const std::unique_ptr<OGRGeometry> rest(first->Difference(second.get()));
  if (!rest) return from;  // GEOS failed, so nothing is removed
  return AreasOf(rest.get(), from);
}
// `distance` is in units of the area's reference. A negative one shrinks the area, possibly to
// nothing, which gives null.
ComPtr<IGeometry> GrowArea(IGeometry* area, double distance) {
  const GdalUse gdal;
  // Each edge of a rounded corner spans 90 / 8 = 11.25 degrees, so it runs at most half a percent
  // of the distance inside the true arc.
  constexpr int segmentsOfQuarter = 8;
  const auto shape = OgrGeometry(area);
  if (!shape) return nullptr;
  return AreasOf(std::unique_ptr<OGRGeometry>(shape->Buffer(distance, segmentsOfQuarter)).get(), area);
}
// A plain area in squared units of the reference, square degrees for a geographic one. Holes are
// subtracted, and overlapping polygons count twice.
double AreaOf(IGeometry* geometry) {
  double area = 0;
  if (const auto shape = OgrGeometry(geometry))
    ForEachPolygon(*shape, [&](const OGRPolygon& part) { area += part.get_Area(); });
  return area;
}

namespace {

using PointFunction = std::function<HRESULT(std::span<WKSPoint>)>;

// Lets GDAL move all vertices of a shape with a function.
class PointMover final : public OGRCoordinateTransformation {
 public:
  explicit PointMover(PointFunction move) : m_move(std::move(move)) {}

  // Ignores heights, which therefore stay as they are. A point that `move` made empty counts as
  // failed, and so does every point if `move` itself fails.
  int Transform(int count, double* x, double* y, double*, double*, int* successes) override {
    std::vector<WKSPoint> points;
    for (int i = 0; i < count; ++i) points.push_back({x[i], y[i]});
    const bool moved = Succeeded(m_move(points));
    bool all = moved;
    for (int i = 0; i < count; ++i) {
      const WKSPoint& point = points[static_cast<std::size_t>(i)];
      const bool isPlaced = moved && !point.IsEmpty();
      x[i] = point.x;
      y[i] = point.y;
      // Callers may pass no array for the single results.
      if (successes) successes[i] = isPlaced;
      all = all && isPlaced;
    }
    return all;
  }
  OGRCoordinateTransformation* Clone() const override { return new PointMover(*this); }
  OGRCoordinateTransformation* GetInverse() const override { return nullptr; }
#if GDAL_VERSION_NUM >= 3100000
  const OGRSpatialReference* GetSourceCS() const override { return nullptr; }
  const OGRSpatialReference* GetTargetCS() const override { return nullptr; }
#else
  OGRSpatialReference* GetSourceCS() override { return nullptr; }
  OGRSpatialReference* GetTargetCS() override { return nullptr; }
#endif

 private:
  PointFunction m_move;
};

// Null if a vertex cannot be moved.
std::unique_ptr<OGRGeometry> MoveVertices(const OGRGeometry& source, PointFunction move) {
  // Works on a copy, because OGR transforms in place and could leave a shape half moved on
  // failure.
  std::unique_ptr<OGRGeometry> moved = TakeOwnership(source.clone());
  PointMover mover(std::move(move));
  return moved->transform(&mover) == OGRERR_NONE ? std::move(moved) : nullptr;
}

// The longest edge of a shape to be projected, relative to its diagonal. The error grows with the square of the length:
// with this one, it is less than a hundredth of a cell in any raster that shows the shape in ten thousand columns.
constexpr double longestEdge = 1.0 / 1024;

double DiagonalOf(const OGRGeometry& shape) {
  const WKSEnvelope bounds = BoundsOf(&shape);
  return std::hypot(bounds.Width(), bounds.Height());
}

// Returns a copy with vertices added along its edges, because a straight edge may become a curve
// in the projection while GDAL moves only vertices.
std::unique_ptr<OGRGeometry> WithShortEdges(const OGRGeometry& shape, ISpatialReference* reference) {
  // Edges bend less in a smaller part of the world, so they can be longer. An edge deviates by its length² / (8 × the
  // earth's radius); `bend`, in metres, limits this to two billionths of the diagonal.
  constexpr double metresPerDegree = 2e7 / 180, bend = 0.1, longestOfSmall = 1.0 / 16;
  std::unique_ptr<OGRGeometry> dense = TakeOwnership(shape.clone());
  const double diagonal = shape.IsEmpty() ? 0 : DiagonalOf(shape);
  // Points and empty shapes have no edges to split; the negated comparison also catches NaN.
  if (!(diagonal > 0)) return dense;
  double metres = metresPerDegree;
  if (!IsGeographic(reference)) reference->get_MetersPerUnit(&metres);
  // A shape of 1000 m gets sqrt(0.1 / 1000) = 0.01, so edges of 10 m, which deviate by about 2
  // micrometres. The limits take effect above some 105 km, with 1/1024, and below 25.6 m, with
  // 1/16.
  dense->segmentize(diagonal * std::clamp(std::sqrt(bend / (diagonal * metres)), longestEdge, longestOfSmall));
  return dense;
}

// Whether an edge that was short before the projection is now longer than an eighth of the shape's diagonal.
bool IsTorn(const OGRGeometry& projected) {
  struct Visitor final : OGRDefaultConstGeometryVisitor {
    using OGRDefaultConstGeometryVisitor::visit;
    // Rings of polygons arrive here too, because the visitor passes them on as line strings.
    void visit(const OGRLineString* line) override {
      for (int i = 1; i < line->getNumPoints(); ++i)
        longest = std::fmax(longest, std::hypot(line->getX(i) - line->getX(i - 1), line->getY(i) - line->getY(i - 1)));
    }
    double longest = 0;
  };
  // 128 / 1024 is the eighth of the diagonal. It is twice the 1/16 that WithShortEdges allows for
  // small shapes, so these do not look torn by themselves.
  constexpr double usualStretch = 128;
  if (projected.IsEmpty()) return false;
  Visitor edges;
  projected.accept(&edges);
  return edges.longest > usualStretch * longestEdge * DiagonalOf(projected);
}

// Whether the projected border of an area encloses the outside, because the area contains the antipode of the map's
// centre. If the border encloses nothing, it ran around the whole world.
bool IsInsideOut(const OGRGeometry& shape, const OGRGeometry& projected) {
  // Measures how much of its bounds each polygon fills, so that shapes can be compared across
  // units. Holes are ignored, and 0 stands for a polygon without area.
  const auto fillings = [](const OGRGeometry& areas) {
    std::vector<double> parts;  // areas relative to their bounds, negative for clockwise outlines
    ForEachPolygon(areas, [&](const OGRPolygon& part) {
      const OGRLinearRing* const outline = part.getExteriorRing();
      const WKSEnvelope bounds = BoundsOf(&part);
      const double area = outline ? outline->get_Area() : 0, box = bounds.Width() * bounds.Height();
      parts.push_back(area > 0 && box > 0 ? (outline->isClockwise() ? -area : area) / box : 0);
    });
    return parts;
  };
  constexpr double smallestRatio = 1e-6;
  const std::vector<double> before = fillings(shape), after = fillings(projected);
  // Polygons are compared in pairs, which relies on the projection keeping their order. A fill of
  // 1 that becomes -0.5 has turned over, and one that becomes 0 encloses nothing. The negated
  // comparison also catches NaN, and polygons that had no area before are skipped.
  for (std::size_t i = 0; i < std::min(before.size(), after.size()); ++i)
    if (before[i] != 0 && !(after[i] / before[i] > smallestRatio)) return true;
  return false;
}

// 180° and -180° are the same meridian, but their projected positions differ by rounding. A raster could have cells in
// the gap between neighbours that meet there, so vertices are rounded to micrometres.
ComPtr<IGeometry> WithoutGaps(const OGRGeometry& projected, ISpatialReference* target) {
  // A power of two, so that dividing by it adds no rounding error of its own, and equal rounded
  // values stay exactly equal.
  constexpr double steps = 0x1p20;  // per metre
  const auto round = [](std::span<WKSPoint> points) {
    for (WKSPoint& point : points) point = {std::round(point.x * steps) / steps, std::round(point.y * steps) / steps};
    return S_OK;
  };
  return MakeGeometry(MoveVertices(projected, round).get(), target);
}

// Cuts the shape where the map ends or is cut open.
HRESULT PutOnMap(IGeometry* source, const MapReach& map, ISpatialReference* target, ComPtr<IGeometry>& out) {
  ComPtr<IGeometry> placed;
  RETURN_IF_FAILED(ProjectShape(source, map.Degrees(), placed));
  // The cut must come before the edges are split, because it adds long straight edges along the
  // limits of the map, which may be curves after the projection.
  const std::unique_ptr<OGRGeometry> shown = WithShortEdges(*OgrGeometry(CutShape(placed, map.Area())), map.Degrees());
  const auto show = [&](std::span<WKSPoint> points) { return map.ProjectToMap(points); };
  // Null if a single vertex has no place on the map, which makes the whole call fail.
  out = MakeGeometry(MoveVertices(*shown, show).get(), target);
  return out ? S_OK : E_FAIL;
}

}  // namespace

// Leaves `source` unchanged. `out` stays null on failure; a lone point that has no place on the
// map succeeds and becomes an empty point.
HRESULT ProjectShape(IGeometry* source, ISpatialReference* target, ComPtr<IGeometry>& out) {
  const GdalUse gdal;
  out = nullptr;
  const std::shared_ptr<const OGRGeometry> shape = OgrGeometry(source);
  if (!shape) return E_INVALIDARG;
  const ComPtr<ISpatialReference> reference = ReferenceOf(source);
  const bool projects = NeedProjecting(reference, target);
  // Splits edges only if coordinates will change. MakeGeometry copies in either case, so the
  // projection below does not touch the source.
  const ComPtr<IGeometry> moved = MakeGeometry((projects ? WithShortEdges(*shape, reference) : shape).get(), reference);
  const HRESULT result = moved->Project(target);
  // Without a transformation, cutting cannot help. With one, the failure concerns certain
  // vertices, and the steps below may avoid it.
  if (Failed(result) && !ThreadTransformation(reference, target)) return result;
  if (Failed(result) && wkbFlatten(shape->getGeometryType()) == wkbPoint) {
    out = MakePoint(noCoordinate, noCoordinate, target);
    return S_OK;
  }
  const std::shared_ptr<const OGRGeometry> image = OgrGeometry(moved);
  // The order matters: after a failure, `image` still holds unprojected vertices and must not be
  // examined. If the target has no MapReach, a suspicious image is kept and a failure is returned.
  if (Failed(result) || (projects && (IsTorn(*image) || IsInsideOut(*shape, *image))))
    if (const MapReach* const map = MapReach::Of(target)) return PutOnMap(source, *map, target, out);
  // Rounding is left out for degrees, where the same step would be about a tenth of a metre on the
  // ground.
  if (Succeeded(result)) out = projects && !IsGeographic(target) ? WithoutGaps(*image, target) : moved;
  return result;
}

// Moves the vertices of all polygons with one call of `move`, then rebuilds the rings without the
// points that became empty. S_OK with a null `out` means that no area is left.
HRESULT MoveArea(IGeometry* source, double step, const std::function<HRESULT(std::span<WKSPoint>)>& move,
                 ISpatialReference* reference, ComPtr<IGeometry>& out) {
  out = nullptr;
  const std::shared_ptr<const OGRGeometry> shape = OgrGeometry(source);
  if (!shape) return S_OK;
  const std::unique_ptr<OGRGeometry> dense = TakeOwnership(shape->clone());
  // Splits long edges first, so that they can bend with the movement; a step of 0 keeps them.
  if (step > 0) dense->segmentize(step);
  std::vector<WKSPoint> points;
  ForEachPolygon(*dense, [&](const OGRPolygon& part) {
    for (const OGRLinearRing* ring : part)
      for (int i = 0; i < ring->getNumPoints(); ++i) points.push_back({ring->getX(i), ring->getY(i)});
  });
  // `move` gets every vertex in one span and must leave each at its index, because the loop below
  // assigns them to rings by position.
  RETURN_IF_FAILED(move(points));

  OGRMultiPolygon moved;
  // Runs through the points in the order in which they were collected, so both passes must visit
  // polygons and rings alike.
  auto next = points.begin();
  ForEachPolygon(*dense, [&](const OGRPolygon& part) {
    OGRPolygon area;
    bool hasOutline = false;
    for (const OGRLinearRing* ring : part) {
      OGRLinearRing border;
      // Advances for empty points too; otherwise later vertices would end up in the wrong ring.
      for (int i = 0; i < ring->getNumPoints(); ++i, ++next)
        if (!next->IsEmpty()) border.addPoint(next->x, next->y);
      border.closeRings();
      const bool isOutline = ring == part.getExteriorRing();
      // The outline comes first in OGR. If fewer than three of its points remain, the holes are
      // skipped as well, since the first of them would otherwise become the outline.
      if (isOutline) hasOutline = border.getNumPoints() > 3;
      if (hasOutline && border.getNumPoints() > 3) area.addRing(&border);
    }
    if (hasOutline) moved.addGeometry(&area);
  });
  // Moving can make polygons overlap or cross themselves, so they are repaired and merged.
  if (!moved.IsEmpty()) out = UniteAreas(MakeGeometry(&moved, reference));
  return S_OK;
}

ComPtr<IGeometry> ShapeFromPixels(IGeometry* source, NumberPair origin, NumberPair cellSize,
                                  ISpatialReference* reference) {
  const std::shared_ptr<const OGRGeometry> shape = OgrGeometry(source);
  const auto toMap = [=](std::span<WKSPoint> points) -> HRESULT {
    // Rows count downwards from the upper edge: with origin (500, 1000) and cells of 30, column 3
    // and row 2 become x = 590 and y = 940.
    for (WKSPoint& point : points) point = {origin.x + point.x * cellSize.x, origin.y - point.y * cellSize.y};
    return S_OK;
  };
  return shape ? MakeGeometry(MoveVertices(*shape, toMap).get(), reference) : nullptr;
}

ComPtr<IGeometry> MoveShape(IGeometry* source, NumberPair offset) {
  constexpr NumberPair keepsSize{1, -1};  // ShapeFromPixels counts rows downwards
  // With a cell height of -1, y becomes offset.y - y * -1 = offset.y + y, so both coordinates just
  // gain the offset.
  return ShapeFromPixels(source, offset, keepsSize, ReferenceOf(source));
}

// Adds the pieces of a part that lie inside an area, after moving it by full turns. Adds none if the two only touch.
static void AddPieces(const OGRGeometry& part, const OGRGeometry& area, bool isBox, ISpatialReference* reference,
                      OGRGeometryCollection& out) {
  const WKSEnvelope edges = BoundsOf(&area), bounds = BoundsOf(&part);
  std::vector<std::unique_ptr<OGRGeometry>> placed;
  // Tries each full turn that brings the part to the area: a part at -20 to -10 is moved by 360
  // for an area that counts longitudes from 0 to 360.
  for (const double turn : FullTurnShiftsOnto(edges, reference, bounds.xmin, bounds.xmax)) {
    const auto shift = [&](std::span<WKSPoint> points) -> HRESULT {
      for (WKSPoint& point : points) point.x += turn;
      return S_OK;
    };
    const WKSEnvelope moved{bounds.xmin + turn, bounds.ymin, bounds.xmax + turn, bounds.ymax};
    if (edges.Disjoint(moved)) continue;
    placed.push_back(MoveVertices(part, shift));
    // Bounds inside a box prove that the part is inside too. For another area they prove nothing,
    // so it has to be cut.
    if (!isBox || !edges.Contains(moved)) continue;
    out.addGeometry(placed.back().get());  // the whole part lies inside
    return;
  }
  for (const std::unique_ptr<OGRGeometry>& copy : placed) {
    // GEOS may fail to intersect a shape that crosses itself, so each copy is repaired first.
    const std::unique_ptr<OGRGeometry> valid(copy->MakeValid());
    const std::unique_ptr<OGRGeometry> cut(valid ? valid->Intersection(&area) : nullptr);
    if (!cut) continue;
    ForEachSimplePart(*cut, [&](const OGRGeometry& piece) {
      // A polygon that only touches the area leaves a line or a point, which has fewer dimensions
      // and is not added.
      if (piece.getDimension() == part.getDimension()) out.addGeometry(&piece);
    });
  }
}

// Returns a new object, possibly without parts, and never changes the source. Both arguments must
// have an OGR form, and the area must be in the reference of the source, because nothing is
// projected here.
ComPtr<IGeometry> CutShape(IGeometry* source, IGeometry* area) {
  const GdalUse gdal;
  const std::shared_ptr<const OGRGeometry> shape = OgrGeometry(source), frame = OgrGeometry(area);
  const bool isBox = Query<IEnvelope>(area) != nullptr;
  // Saves the intersection if it would change nothing. The copy keeps its type, while a cut
  // polygon comes back as a multipolygon.
  if (shape->IsEmpty() || (isBox && BoundsOf(frame.get()).Contains(BoundsOf(shape.get())))) {
    ComPtr<IGeometry> copy;
    CloneAs(source, &copy);
    return copy;
  }

  const OGRwkbGeometryType type = wkbFlatten(shape->getGeometryType());
  const bool isCollection = OGR_GT_IsSubClassOf(type, wkbGeometryCollection);
  const std::unique_ptr<OGRGeometry> inside =
      TakeOwnership(OGRGeometryFactory::createGeometry(isCollection ? type : OGR_GT_GetCollection(type)));
  const ComPtr<ISpatialReference> reference = ReferenceOf(source);
  ForEachSimplePart(*shape, [&](const OGRGeometry& part) {
    if (!part.IsEmpty()) AddPieces(part, *frame, isBox, reference, *inside->toGeometryCollection());
  });
  return MakeGeometry(inside.get(), reference);
}

ShapeProjector::ShapeProjector(const WKSEnvelope& extent, ISpatialReference* reference)
    : m_extent(extent), m_reference(reference) {}

// Cuts the shape to the surroundings of the extent before projecting it, which spares distant
// vertices and places that the map may be unable to show.
HRESULT ShapeProjector::Place(IGeometry* shape, ComPtr<IGeometry>& out) {
  const ComPtr<ISpatialReference> shapeReference = ReferenceOf(shape);
  if (!NeedProjecting(shapeReference, m_reference)) return ProjectShape(shape, m_reference, out);
  // The surroundings are kept for the next shape. References are compared as objects, so shapes
  // that share one should be placed one after another.
  if (shapeReference != m_lastShapeReference) {
    // The margin keeps the borders made by the cut away from the extent.
    constexpr double growth = 1.5;
    WKSEnvelope box = m_extent;
    // Remembered before the attempt, so that a failed projection of the extent is not repeated for
    // each shape; these are then projected whole.
    m_lastShapeReference = shapeReference;
    m_surroundings = nullptr;
    if (Succeeded(Project(box, m_reference, shapeReference))) {
      m_surroundings = MakeEnvelope(box, shapeReference);
      m_surroundings->Expand(growth, growth, /*asRatio=*/VARIANT_TRUE);
    }
  }
  return ProjectShape(m_surroundings ? CutShape(shape, m_surroundings) : ComPtr<IGeometry>(shape), m_reference, out);
}

// These make empty objects by class id, without a reference. The ids must stay those that
// GetClassID reports.
const ClassRegistration MultipointClass{multipoint.clsid, u"Multipoint", CreateEmpty<OGRMultiPoint>};
const ClassRegistration PolylineClass{polyline.clsid, u"Polyline", CreateEmpty<OGRMultiLineString>};
const ClassRegistration PolygonClass{polygon.clsid, u"Polygon", CreateEmpty<OGRPolygon>};
const ClassRegistration GeometryBagClass{bag.clsid, u"GeometryBag", CreateEmpty<OGRGeometryCollection>};

}  // namespace tovi
