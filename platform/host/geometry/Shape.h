// Geometries with vertices, multipoints, lines and areas, and bags of geometries, over OGR and GEOS. All edges are
// straight. What a shape holds never changes, so copies share it.
#pragma once

#include "platform/host/geometry/Geometry.h"
#include "platform/parallel/FunctionRef.h"

class OGRGeometry;
class OGRGeometryCollection;

namespace tovi {

// What OGR has made anew, like a copy. It answers null, or leaves vertices out, where there is no memory: that throws.
std::unique_ptr<OGRGeometry> Made(OGRGeometry* made);

// The geometry that OGR read or computed; arcs become short straight edges. Null for null.
ComPtr<IGeometry> MakeGeometry(const OGRGeometry* source, ISpatialReference* reference);
// Any geometry for OGR to compute with, an envelope as its rectangle; null for null.
std::shared_ptr<const OGRGeometry> OgrGeometry(IGeometry* geometry);

// The shapes of a layer that has more of them than most of its users need.
class ShapeSource {
 public:
  virtual ~ShapeSource() = default;
  virtual WKSEnvelope Extent() const = 0;  // of all
  // Reads the shapes whose bounds touch the box, and perhaps others, in bags of a limited size. One of very many
  // vertices comes alone, with a number that it keeps, so that users can remember what they make of it; for others that
  // is -1.
  using Use = FunctionRef<HRESULT(const OGRGeometryCollection& bag, std::int64_t number)>;
  virtual HRESULT Read(const WKSEnvelope& box, Use use) const = 0;
};
// A bag like any other, whose shapes are read for the first who needs them all.
ComPtr<IGeometry> MakeBag(std::shared_ptr<const ShapeSource> source, ISpatialReference* reference);
// Whether a geometry is such a bag, or the areas collected from one: those of a place can be had without the others.
bool IsReadInParts(IGeometry* geometry);
// In bags that live for a call, with the numbers above.
HRESULT ReadParts(IGeometry* geometry, const WKSEnvelope& place,
                  FunctionRef<HRESULT(IGeometry* bag, std::int64_t number)> use);

// The rectangle with so many vertices that it keeps its form when others project them.
ComPtr<IGeometry> MakePolygon(const WKSEnvelope& box, ISpatialReference* reference);
// An area inside a ring; empty points are left out.
ComPtr<IGeometry> MakePolygon(std::span<const WKSPoint> ring, ISpatialReference* reference);

// A polygon of all areas that a bag, a polygon or an envelope holds. Each is valid, but they may overlap, which
// PolygonRasterizer allows. Null when there are none.
ComPtr<IGeometry> CollectAreas(IGeometry* geometry);
// One valid area of all areas that a bag, a polygon or an envelope holds; null when there are none. A valid polygon is
// its own answer.
ComPtr<IGeometry> UniteAreas(IGeometry* geometry);
// All points of both, which must have one reference: an area when both are areas, a bag when they are of different
// kinds. Null when they cannot be united.
ComPtr<IGeometry> Unite(IGeometry* a, IGeometry* b);
// One bag of several geometries, and the geometries in a bag; any other geometry is its own only part. References are
// those of the first, and of the bag.
ComPtr<IGeometry> MakeBag(std::span<const ComPtr<IGeometry>> parts);
std::vector<ComPtr<IGeometry>> PartsOf(IGeometry* geometry);
// The middle of an area, weighted by its surface; null for an empty one.
ComPtr<IMapPoint> CentroidOf(IGeometry* area);
// A new shape: the part inside a polygon or an envelope of the same reference, whose longitudes may be counted another
// way. It may be empty, and its parts overlap where those of the shape do.
ComPtr<IGeometry> CutShape(IGeometry* shape, IGeometry* area);

// Areas computed from areas; an envelope is one too. The result has the reference of the first, in whose coordinates
// the other must be. Null when nothing is left.
ComPtr<IGeometry> IntersectAreas(IGeometry* a, IGeometry* b);
ComPtr<IGeometry> SubtractAreas(IGeometry* from, IGeometry* what);
ComPtr<IGeometry> GrowArea(IGeometry* area, double distance);  // in the units of its coordinates
double AreaOf(IGeometry* geometry);                            // planar, without holes; 0 for null

// A copy in another reference whose edges run where the straight ones of the source do: long edges get more vertices.
// What lies beyond the edge of a map is cut off, and what crosses the line at which it was cut open comes in two parts;
// a shape of which the map shows nothing becomes empty. E_FAIL when there is no way between the references.
HRESULT ProjectShape(IGeometry* source, ISpatialReference* target, ComPtr<IGeometry>& out);
// Projects shapes for a raster. Only what lies on its extent and around that counts, and what is far away may have no
// sound form on the raster's map.
class ShapePlacer {
 public:
  ShapePlacer(const WKSEnvelope& extent, ISpatialReference* reference);
  HRESULT Place(IGeometry* shape, ComPtr<IGeometry>& out);

 private:
  WKSEnvelope m_extent;
  ComPtr<ISpatialReference> m_reference, m_own;
  ComPtr<IEnvelope> m_near;  // in the reference of the last shape
};
// A valid area whose border runs where `move` puts the points of the source's: all at once, in place. Points that it
// leaves empty are left out, and edges longer than `step` get more points first. Null when no area is left.
HRESULT MoveArea(IGeometry* source, double step, const std::function<HRESULT(std::span<WKSPoint>)>& move,
                 ISpatialReference* reference, ComPtr<IGeometry>& out);
// The same shape, so much further east and north; null for none.
ComPtr<IGeometry> Shifted(IGeometry* source, PointPair way);
// The same shape on the map, from columns and rows counted from `origin`, the upper left corner of the first pixel.
// Null for none.
ComPtr<IGeometry> FromPixels(IGeometry* source, PointPair origin, PointPair cellSize, ISpatialReference* reference);

}  // namespace tovi
