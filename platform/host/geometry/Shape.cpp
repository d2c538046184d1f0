#include "platform/host/geometry/Shape.h"

#include <ogr_geometry.h>

#include "platform/host/geometry/GeometryObject.h"
#include "platform/host/geometry/Projecting.h"

namespace tovi {
namespace {

struct Kind {
  toviGeometryType type;
  GUID clsid;
};
constexpr Kind multipoint{toviGeometryMultipoint, "00A5CB40-52DA-11D0-A8F2-00608C85EDE5"_guid};
constexpr Kind polyline{toviGeometryPolyline, "9335520B-5A29-4DDE-A9D4-F3AEFE2441D8"_guid};
constexpr Kind polygon{toviGeometryPolygon, "00A5CB42-52DA-11D0-A8F2-00608C85EDE5"_guid};
constexpr Kind bag{toviGeometryBag, "10B5F5C0-3781-11D2-BCC5-0000F875BCCE"_guid};

// Null for what a shape does not hold.
const Kind* KindOf(const OGRGeometry& geometry) {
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

struct Vertices {
  std::shared_ptr<const OGRGeometry> ogr;
};

bool IsSameRecord(const Vertices& a, const Vertices& b) {
  return a.ogr == b.ogr || (a.ogr->getGeometryType() == b.ogr->getGeometryType() && a.ogr->Equals(b.ogr.get()));
}

HRESULT Write(IStream* stream, const Vertices& vertices) {
  std::vector<std::uint8_t> wkb(vertices.ogr->WkbSize());
  if (vertices.ogr->exportToWkb(wkbNDR, wkb.data(), wkbVariantIso) != OGRERR_NONE) return E_FAIL;
  RETURN_IF_FAILED(Write(stream, static_cast<std::uint64_t>(wkb.size())));
  return WriteRaw(stream, wkb.data(), wkb.size());
}

HRESULT Read(IStream* stream, Vertices& vertices) {
  std::uint64_t size = 0;
  RETURN_IF_FAILED(Read(stream, size));
  if (size > BytesLeft(stream)) return E_FAIL;
  std::vector<std::uint8_t> wkb(size);
  RETURN_IF_FAILED(ReadRaw(stream, wkb.data(), size));
  OGRGeometry* made = nullptr;
  OGRGeometryFactory::createFromWkb(wkb.data(), nullptr, &made, size, wkbVariantIso);
  std::unique_ptr<OGRGeometry> read(made);
  if (!read || !KindOf(*read)) return E_FAIL;
  vertices.ogr = std::move(read);
  return S_OK;
}

class Shape final : public GeometryObject<Shape, Vertices, IGeometry> {
 public:
  using GeometryObject::GeometryObject;
  static constexpr GUID iid = "19BEE80D-13C8-4BC0-BDB4-0125948E7386"_guid;

  const std::shared_ptr<const OGRGeometry>& Ogr() const { return m_coords.ogr; }

  HRESULT Transform(ISpatialReference* target) {
    OGRCoordinateTransformation* way = ThreadTransformation(m_reference, target);
    if (!way) return E_FAIL;
    // Areas around a pole or across the date line are cut there for longitudes.
    std::shared_ptr<OGRGeometry> moved(OGRGeometryFactory::transformWithOptions(m_coords.ogr.get(), way, nullptr));
    if (!moved || !KindOf(*moved)) return E_FAIL;
    moved->assignSpatialReference(nullptr);
    m_coords.ogr = std::move(moved);
    return S_OK;
  }
  HRESULT GetClassID(GUID* out) override { return Answer(KindOf(*m_coords.ogr)->clsid, out); }
  HRESULT get_GeometryType(toviGeometryType* out) override { return Answer(KindOf(*m_coords.ogr)->type, out); }
  HRESULT get_IsEmpty(VARIANT_BOOL* out) override { return Answer(ToVariantBool(m_coords.ogr->IsEmpty()), out); }
  HRESULT get_Envelope(IEnvelope** out) override {
    WKSEnvelope box;
    if (!m_coords.ogr->IsEmpty()) {
      OGREnvelope bounds;
      m_coords.ogr->getEnvelope(&bounds);
      box = {bounds.MinX, bounds.MinY, bounds.MaxX, bounds.MaxY};
    }
    return HandOut(MakeEnvelope(box, m_reference), out);
  }
};

template <class T>
Unknown* CreateEmpty() {
  return new Shape(Vertices{std::make_shared<T>()});
}

ComPtr<IGeometry> MakeShape(std::unique_ptr<OGRGeometry> vertices, ISpatialReference* reference) {
  return Make<Shape>(Vertices{std::move(vertices)}, reference);
}

template <class Use>
void ForEachPolygon(const OGRGeometry& geometry, Use&& use) {
  const OGRwkbGeometryType type = wkbFlatten(geometry.getGeometryType());
  if (type == wkbPolygon) use(*geometry.toPolygon());
  else if (OGR_GT_IsSubClassOf(type, wkbGeometryCollection))
    for (const OGRGeometry* part : *geometry.toGeometryCollection()) ForEachPolygon(*part, use);
}

// Each polygon apart: as parts of one shape, overlapping ones would cancel out.
std::unique_ptr<OGRMultiPolygon> ValidPolygons(const OGRGeometry& geometry) {
  auto polygons = std::make_unique<OGRMultiPolygon>();
  ForEachPolygon(geometry, [&](const OGRPolygon& member) {
    const std::unique_ptr<OGRGeometry> closed(member.clone());
    closed->closeRings();
    const std::unique_ptr<OGRGeometry> valid(closed->MakeValid());
    if (valid) ForEachPolygon(*valid, [&](const OGRPolygon& part) { polygons->addGeometry(&part); });
  });
  return polygons;
}

std::unique_ptr<OGRPolygon> Rectangle(const WKSEnvelope& box) {
  auto rectangle = std::make_unique<OGRPolygon>();
  if (box.IsEmpty()) return rectangle;
  OGRLinearRing ring;
  const double x[] = {box.xmin, box.xmax, box.xmax, box.xmin, box.xmin};
  const double y[] = {box.ymin, box.ymin, box.ymax, box.ymax, box.ymin};
  ring.setPoints(5, x, y);
  rectangle->addRing(&ring);
  return rectangle;
}

}  // namespace

ComPtr<IGeometry> MakeGeometry(const OGRGeometry* source, ISpatialReference* reference) {
  if (!source) return nullptr;
  if (wkbFlatten(source->getGeometryType()) == wkbPoint) {
    const OGRPoint& point = *source->toPoint();
    const ComPtr<IMapPoint> made = MakePoint(point.IsEmpty() ? noCoordinate : point.getX(), point.getY(), reference);
    if (point.Is3D()) made->put_Z(point.getZ());
    return made;
  }
  std::unique_ptr<OGRGeometry> straight(source->getLinearGeometry());
  if (!KindOf(*straight))  // a surface of triangles or faces
    straight.reset(OGRGeometryFactory::forceToMultiPolygon(straight.release()));
  straight->assignSpatialReference(nullptr);
  return MakeShape(std::move(straight), reference);
}

std::shared_ptr<const OGRGeometry> OgrGeometry(IGeometry* geometry) {
  if (const auto shape = Query<Shape>(geometry)) return shape->Ogr();
  if (const auto envelope = Query<IEnvelope>(geometry)) return Rectangle(CoordsOf(envelope));
  const auto point = Query<IMapPoint>(geometry);
  if (!point) return nullptr;
  double x = 0, y = 0, z = 0;
  point->get_X(&x);
  point->get_Y(&y);
  const bool hasZ = point->get_Z(&z) == S_OK;
  if (std::isnan(x) || std::isnan(y)) return std::make_shared<OGRPoint>();
  return hasZ ? std::make_shared<OGRPoint>(x, y, z) : std::make_shared<OGRPoint>(x, y);
}

ComPtr<IGeometry> MakePolygon(const WKSEnvelope& box, ISpatialReference* reference) {
  std::unique_ptr<OGRPolygon> rectangle = Rectangle(box);
  const double perimeter = 2 * (box.Width() + box.Height());
  if (perimeter > 0) rectangle->segmentize(perimeter / 32);
  return MakeShape(std::move(rectangle), reference);
}

ComPtr<IGeometry> MakePolygon(std::span<const WKSPoint> points, ISpatialReference* reference) {
  OGRLinearRing ring;
  for (const WKSPoint& point : points)
    if (!point.IsEmpty()) ring.addPoint(point.x, point.y);
  auto area = std::make_unique<OGRPolygon>();
  ring.closeRings();
  if (ring.getNumPoints() > 3) area->addRing(&ring);
  return MakeShape(std::move(area), reference);
}

ComPtr<IGeometry> MakeBag(std::span<const ComPtr<IGeometry>> parts) {
  auto collection = std::make_unique<OGRGeometryCollection>();
  for (const ComPtr<IGeometry>& part : parts)
    if (const auto shape = OgrGeometry(part)) collection->addGeometry(shape.get());
  return MakeShape(std::move(collection), parts.empty() ? nullptr : ReferenceOf(parts.front()));
}

std::vector<ComPtr<IGeometry>> PartsOf(IGeometry* geometry) {
  toviGeometryType type = toviGeometryNull;
  if (geometry) geometry->get_GeometryType(&type);
  if (type != toviGeometryBag) return {geometry};
  std::vector<ComPtr<IGeometry>> parts;
  const std::shared_ptr<const OGRGeometry> shape = OgrGeometry(geometry);
  for (const OGRGeometry* part : *shape->toGeometryCollection())
    parts.push_back(MakeGeometry(part, ReferenceOf(geometry)));
  return parts;
}

ComPtr<IMapPoint> CentroidOf(IGeometry* area) {
  const std::shared_ptr<const OGRGeometry> shape = OgrGeometry(area);
  OGRPoint centre;
  if (!shape || shape->Centroid(&centre) != OGRERR_NONE || centre.IsEmpty()) return nullptr;
  return MakePoint(centre.getX(), centre.getY(), ReferenceOf(area));
}

ComPtr<IGeometry> CollectAreas(IGeometry* geometry) {
  const std::shared_ptr<const OGRGeometry> shape = OgrGeometry(geometry);
  if (const auto envelope = Query<IEnvelope>(geometry)) return MakePolygon(CoordsOf(envelope), ReferenceOf(geometry));
  std::unique_ptr<OGRMultiPolygon> areas = shape ? ValidPolygons(*shape) : nullptr;
  return areas && !areas->IsEmpty() ? MakeShape(std::move(areas), ReferenceOf(geometry)) : nullptr;
}

ComPtr<IGeometry> UniteAreas(IGeometry* geometry) {
  const std::shared_ptr<const OGRGeometry> shape = OgrGeometry(geometry);
  toviGeometryType type = toviGeometryNull;
  if (geometry) geometry->get_GeometryType(&type);
  const ComPtr<ISpatialReference> reference = ReferenceOf(geometry);
  if (type == toviGeometryEnvelope) return MakePolygon(CoordsOf(Query<IEnvelope>(geometry)), reference);
  if (type == toviGeometryPolygon && shape->IsValid()) return geometry;
  const std::unique_ptr<OGRMultiPolygon> areas = shape ? ValidPolygons(*shape) : std::make_unique<OGRMultiPolygon>();
  return areas->IsEmpty() ? nullptr
                          : MakeGeometry(std::unique_ptr<OGRGeometry>(areas->UnionCascaded()).get(), reference);
}

ComPtr<IGeometry> Unite(IGeometry* a, IGeometry* b) {
  const auto first = OgrGeometry(a), second = OgrGeometry(b);
  if (!first || !second) return nullptr;
  return MakeGeometry(std::unique_ptr<OGRGeometry>(first->Union(second.get())).get(), ReferenceOf(a));
}

ComPtr<IGeometry> CutPolygon(IGeometry* area, const WKSEnvelope& box) {
  const std::shared_ptr<const OGRGeometry> shape = OgrGeometry(area);
  if (!shape) return nullptr;
  const ComPtr<ISpatialReference> reference = ReferenceOf(area);
  auto inside = std::make_unique<OGRMultiPolygon>();
  ForEachPolygon(*shape, [&](const OGRPolygon& member) {
    OGREnvelope bounds;
    member.getEnvelope(&bounds);
    for (const double turn :
         TurnsOnto({bounds.MinX, bounds.MinY, bounds.MaxX, bounds.MaxY}, reference, box.xmin, box.xmax)) {
      const std::unique_ptr<OGRPolygon> frame = Rectangle({box.xmin + turn, box.ymin, box.xmax + turn, box.ymax});
      OGREnvelope edges;
      frame->getEnvelope(&edges);
      if (edges.Contains(bounds)) {
        inside->addGeometry(&member);
        return;
      }
      if (!edges.Intersects(bounds)) continue;
      const std::unique_ptr<OGRMultiPolygon> valid = ValidPolygons(member);
      for (const OGRPolygon* part : *valid)
        if (const std::unique_ptr<OGRGeometry> cut(part->Intersection(frame.get())); cut)
          ForEachPolygon(*cut, [&](const OGRPolygon& piece) { inside->addGeometry(&piece); });
    }
  });
  return MakeShape(std::move(inside), reference);
}

namespace {

// The areas of a result; null when it has none.
ComPtr<IGeometry> AreasOf(const OGRGeometry* result, IGeometry* like) {
  auto areas = std::make_unique<OGRMultiPolygon>();
  if (result) ForEachPolygon(*result, [&](const OGRPolygon& part) { areas->addGeometry(&part); });
  return areas->IsEmpty() ? nullptr : MakeGeometry(areas.get(), ReferenceOf(like));
}

}  // namespace

ComPtr<IGeometry> IntersectAreas(IGeometry* a, IGeometry* b) {
  const auto first = OgrGeometry(a), second = OgrGeometry(b);
  if (!first || !second) return nullptr;
  return AreasOf(std::unique_ptr<OGRGeometry>(first->Intersection(second.get())).get(), a);
}
ComPtr<IGeometry> SubtractAreas(IGeometry* from, IGeometry* what) {
  const auto first = OgrGeometry(from), second = OgrGeometry(what);
  if (!first || !second) return from;
  const std::unique_ptr<OGRGeometry> rest(first->Difference(second.get()));
  if (!rest) return from;  // no answer, so nothing is known to be taken away
  return AreasOf(rest.get(), from);
}
ComPtr<IGeometry> GrowArea(IGeometry* area, double distance) {
  constexpr int segmentsOfQuarter = 8;
  const auto shape = OgrGeometry(area);
  if (!shape) return nullptr;
  return AreasOf(std::unique_ptr<OGRGeometry>(shape->Buffer(distance, segmentsOfQuarter)).get(), area);
}
double AreaOf(IGeometry* geometry) {
  double area = 0;
  if (const auto shape = OgrGeometry(geometry))
    ForEachPolygon(*shape, [&](const OGRPolygon& part) { area += part.get_Area(); });
  return area;
}

HRESULT ProjectShape(IGeometry* source, ISpatialReference* target, ComPtr<IGeometry>& out) {
  out = nullptr;
  const std::shared_ptr<const OGRGeometry> shape = OgrGeometry(source);
  if (!shape) return E_INVALIDARG;
  const ComPtr<ISpatialReference> reference = ReferenceOf(source);
  std::unique_ptr<OGRGeometry> copy(shape->clone());
  if (!copy->IsEmpty() && IsValidSpatialReference(reference) && IsValidSpatialReference(target) &&
      !IsSameSpatialReference(reference, target)) {
    OGREnvelope bounds;
    copy->getEnvelope(&bounds);
    // An edge strays by the square of its length: after this, by less than a hundredth of a cell of any raster that
    // shows the shape in ten thousand columns.
    const double diagonal = std::hypot(bounds.MaxX - bounds.MinX, bounds.MaxY - bounds.MinY);
    if (diagonal > 0) copy->segmentize(diagonal / 1024);
  }
  const ComPtr<IGeometry> moved = MakeGeometry(copy.get(), reference);
  if (const HRESULT result = moved->Project(target); Failed(result)) {
    // Some maps show one pole infinitely far away. An area around that one goes on without end, as it does on the map.
    // At any other edge of a map the border would have to follow that.
    const auto project = [&](std::span<WKSPoint> points) -> HRESULT {
      constexpr double pole = 90;
      const std::vector<WKSPoint> own(points.begin(), points.end());
      RETURN_IF_FAILED(Project(points, reference, target));
      for (std::size_t i = 0; i < own.size(); ++i)
        if (points[i].IsEmpty() && !(IsGeographic(reference) && std::fabs(own[i].y) == pole)) return E_FAIL;
      return S_OK;
    };
    RETURN_IF_FAILED(MoveArea(moved, 0, project, target, out));
    return out ? S_OK : result;
  }
  out = moved;
  return S_OK;
}

HRESULT MoveArea(IGeometry* source, double step, const std::function<HRESULT(std::span<WKSPoint>)>& move,
                 ISpatialReference* reference, ComPtr<IGeometry>& out) {
  out = nullptr;
  const std::shared_ptr<const OGRGeometry> shape = OgrGeometry(source);
  if (!shape) return S_OK;
  const std::unique_ptr<OGRGeometry> dense(shape->clone());
  if (step > 0) dense->segmentize(step);
  std::vector<WKSPoint> points;
  ForEachPolygon(*dense, [&](const OGRPolygon& part) {
    for (const OGRLinearRing* ring : part)
      for (int i = 0; i < ring->getNumPoints(); ++i) points.push_back({ring->getX(i), ring->getY(i)});
  });
  RETURN_IF_FAILED(move(points));

  OGRMultiPolygon moved;
  auto next = points.begin();
  ForEachPolygon(*dense, [&](const OGRPolygon& part) {
    OGRPolygon area;
    bool hasOutline = false;
    for (const OGRLinearRing* ring : part) {
      OGRLinearRing border;
      for (int i = 0; i < ring->getNumPoints(); ++i, ++next)
        if (!next->IsEmpty()) border.addPoint(next->x, next->y);
      border.closeRings();
      const bool isOutline = ring == part.getExteriorRing();
      if (isOutline) hasOutline = border.getNumPoints() > 3;
      if (hasOutline && border.getNumPoints() > 3) area.addRing(&border);
    }
    if (hasOutline) moved.addGeometry(&area);
  });
  if (!moved.IsEmpty()) out = UniteAreas(MakeGeometry(&moved, reference));
  return S_OK;
}

namespace {

// GDAL moves all vertices of a shape through one of these.
class PixelsToMap final : public OGRCoordinateTransformation {
 public:
  PixelsToMap(PointPair origin, PointPair cellSize) : m_origin(origin), m_cellSize(cellSize) {}

  int Transform(int count, double* x, double* y, double*, double*, int* successes) override {
    for (int i = 0; i < count; ++i) {
      x[i] = m_origin.x + x[i] * m_cellSize.x;
      y[i] = m_origin.y - y[i] * m_cellSize.y;
      if (successes) successes[i] = TRUE;
    }
    return TRUE;
  }
  OGRCoordinateTransformation* Clone() const override { return new PixelsToMap(*this); }
  OGRCoordinateTransformation* GetInverse() const override { return nullptr; }
#if GDAL_VERSION_NUM >= 3100000
  const OGRSpatialReference* GetSourceCS() const override { return nullptr; }
  const OGRSpatialReference* GetTargetCS() const override { return nullptr; }
#else
  OGRSpatialReference* GetSourceCS() override { return nullptr; }
  OGRSpatialReference* GetTargetCS() override { return nullptr; }
#endif

 private:
  PointPair m_origin, m_cellSize;
};

}  // namespace

ComPtr<IGeometry> FromPixels(IGeometry* source, PointPair origin, PointPair cellSize, ISpatialReference* reference) {
  const std::shared_ptr<const OGRGeometry> shape = OgrGeometry(source);
  if (!shape) return nullptr;
  const std::unique_ptr<OGRGeometry> moved(shape->clone());
  PixelsToMap way(origin, cellSize);
  return moved->transform(&way) == OGRERR_NONE ? MakeGeometry(moved.get(), reference) : nullptr;
}

ComPtr<IGeometry> Shifted(IGeometry* source, PointPair way) {
  return FromPixels(source, way, {1, -1}, ReferenceOf(source));
}

const LayerClass MultipointClass{multipoint.clsid, u"Multipoint", CreateEmpty<OGRMultiPoint>};
const LayerClass PolylineClass{polyline.clsid, u"Polyline", CreateEmpty<OGRMultiLineString>};
const LayerClass PolygonClass{polygon.clsid, u"Polygon", CreateEmpty<OGRPolygon>};
const LayerClass GeometryBagClass{bag.clsid, u"GeometryBag", CreateEmpty<OGRGeometryCollection>};

}  // namespace tovi
