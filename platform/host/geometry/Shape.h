// Geometries with vertices (multipoints, lines and polygons), and bags of geometries, based on OGR and GEOS. All edges
// are straight. Vertices never change, so copies share them.
#pragma once

#include "platform/host/geometry/Geometry.h"
#include "platform/parallel/FunctionRef.h"

class OGRGeometry;
class OGRGeometryCollection;

namespace tovi {

// Takes ownership of a geometry that OGR has created. Throws if OGR ran out of memory, because it then returns null or
// leaves out vertices.
std::unique_ptr<OGRGeometry> TakeOwnership(OGRGeometry* made);

// Converts a geometry from OGR; arcs become short straight edges. Null for null.
ComPtr<IGeometry> MakeGeometry(const OGRGeometry* source, ISpatialReference* reference);
// Converts any geometry to OGR, an envelope to its rectangle. Null for null.
std::shared_ptr<const OGRGeometry> OgrGeometry(IGeometry* geometry);

WKSEnvelope BoundsOf(const OGRGeometry* geometry);  // empty for null and for an empty geometry

// The shapes of a large layer, most of which callers do not need.
class ShapeSource {
 public:
  virtual ~ShapeSource() = default;
  virtual WKSEnvelope Extent() const = 0;  // of all shapes
  // Reads the shapes whose bounds touch the box, and perhaps others, in bags of limited size. A shape with very many
  // vertices gets a bag of its own and a constant number, so that callers can cache what they compute from it; the
  // number of other bags is -1.
  using Use = FunctionRef<HRESULT(const OGRGeometryCollection& bag, std::int64_t number)>;
  virtual HRESULT Read(const WKSEnvelope& box, Use use) const = 0;
};
// Returns a bag that reads its shapes when all of them are first needed.
ComPtr<IGeometry> MakeBag(std::shared_ptr<const ShapeSource> source, ISpatialReference* reference);
// Whether a geometry is such a bag, or the areas collected from one, so that ReadParts can read a part of it.
bool IsReadInParts(IGeometry* geometry);
// Reads the shapes at `place`, in bags that are valid only during the call. Numbers are those of ShapeSource::Read.
HRESULT ReadParts(IGeometry* geometry, const WKSEnvelope& place,
                  FunctionRef<HRESULT(IGeometry* bag, std::int64_t number)> use);

// Returns the rectangle with additional vertices, so that it keeps its form when only vertices are projected.
ComPtr<IGeometry> MakePolygon(const WKSEnvelope& box, ISpatialReference* reference);
// Returns the area inside a ring, without empty points.
ComPtr<IGeometry> MakePolygon(std::span<const WKSPoint> ring, ISpatialReference* reference);

// Returns all areas of a bag, a polygon or an envelope as one polygon. Each part is valid, but they may overlap, which
// PolygonRasterizer allows. Null if there are none.
ComPtr<IGeometry> CollectAreas(IGeometry* geometry);
// Unites all areas of a bag, a polygon or an envelope to a valid polygon. A valid polygon is returned as it is. Null if
// there are none.
ComPtr<IGeometry> UniteAreas(IGeometry* geometry);
// Unites two geometries, which must have the same reference: to an area if both are areas, to a bag if they are of
// different kinds. Null if that fails.
ComPtr<IGeometry> UniteShapes(IGeometry* a, IGeometry* b);
// Puts several geometries into one bag, with the reference of the first.
ComPtr<IGeometry> MakeBag(std::span<const ComPtr<IGeometry>> parts);
// Returns the geometries in a bag, with its reference. Any other geometry is its own only part.
std::vector<ComPtr<IGeometry>> PartsOf(IGeometry* geometry);
// Returns the centroid of an area; null for an empty one.
ComPtr<IMapPoint> CentroidOf(IGeometry* area);
// Returns a new shape with the part inside a polygon or an envelope of the same reference; longitudes may differ by
// full turns. The result may be empty, and its parts overlap if those of the shape do.
ComPtr<IGeometry> CutShape(IGeometry* shape, IGeometry* area);

// Operations on areas, including envelopes. Both must have the same reference, which the result gets. Null if nothing
// is left.
ComPtr<IGeometry> IntersectAreas(IGeometry* a, IGeometry* b);
ComPtr<IGeometry> SubtractAreas(IGeometry* from, IGeometry* what);
ComPtr<IGeometry> GrowArea(IGeometry* area, double distance);  // in the units of its coordinates
double AreaOf(IGeometry* geometry);                            // planar, without the area of holes; 0 for null

// Projects a copy to another reference. Long edges get more vertices, so that they follow the straight edges of the
// source. Parts outside the range of the map are cut off, and a shape is split at the line where the map is cut open. A
// shape that the map does not show becomes empty. E_FAIL if there is no transformation between the references.
HRESULT ProjectShape(IGeometry* source, ISpatialReference* target, ComPtr<IGeometry>& out);
// Projects shapes for a raster. Clips them to the raster's surroundings first, because parts that are far away may have
// no valid form on the raster's map.
class ShapeProjector {
 public:
  ShapeProjector(const WKSEnvelope& extent, ISpatialReference* reference);
  HRESULT Place(IGeometry* shape, ComPtr<IGeometry>& out);  // projects the shape to the raster's reference

 private:
  WKSEnvelope m_extent;
  ComPtr<ISpatialReference> m_reference, m_lastShapeReference;  // of the raster, and of the last shape
  ComPtr<IEnvelope> m_surroundings;                             // of the raster, in the reference of the last shape
};
// Moves the border of an area. `move` changes all its points in place, in one call. Points that become empty are left
// out, and edges longer than `step` get more points first. The result is valid; null if no area is left.
HRESULT MoveArea(IGeometry* source, double step, const std::function<HRESULT(std::span<WKSPoint>)>& move,
                 ISpatialReference* reference, ComPtr<IGeometry>& out);
// Returns a copy that is moved east and north by `offset`; null for null.
ComPtr<IGeometry> MoveShape(IGeometry* source, NumberPair offset);
// Converts a shape from columns and rows to map coordinates. `origin` is the upper left corner of the first pixel. Null
// for null.
ComPtr<IGeometry> ShapeFromPixels(IGeometry* source, NumberPair origin, NumberPair cellSize,
                                  ISpatialReference* reference);

}  // namespace tovi
