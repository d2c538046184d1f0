// Projects points, cells and heights from one spatial reference to another.
#pragma once

#include "platform/host/geometry/Grid.h"

namespace tovi {

// Whether coordinates must be projected from one reference to the other. False if one is missing.
inline bool NeedProjecting(ISpatialReference* a, ISpatialReference* b) {
  return IsValidSpatialReference(a) && IsValidSpatialReference(b) && !IsSameSpatialReference(a, b);
}

// Projects the points in place; a point that cannot be projected becomes empty. E_FAIL if there is no transformation
// between the references.
HRESULT Project(std::span<WKSPoint> points, ISpatialReference* from, ISpatialReference* to);

// Like Project, for an envelope that may lie outside the map, like a requested block beyond the globe: it then becomes
// empty. E_FAIL if there is no transformation between the references.
HRESULT ProjectVisible(WKSEnvelope& envelope, ISpatialReference* from, ISpatialReference* to);

// Like Project, for the extent of a raster. If the raster crosses the line where a map of the whole globe is cut open,
// like the date line, its extent continues beyond that line, because it would otherwise reach from one end of the map
// to the other.
HRESULT ProjectRaster(WKSEnvelope& extent, ISpatialReference* from, ISpatialReference* to);

// Converts a raster's cell size to another reference, as measured in the middle of its extent. If a pole or the edge of
// the map distorts that cell, the result is the median of several cells. E_FAIL if no cell can be projected; `cell` is
// then unchanged.
HRESULT ProjectCellSize(const WKSEnvelope& extent, ISpatialReference* from, ISpatialReference* to, NumberPair& cell);

// Returns the cell size for a raster in another reference: square cells of the same area on the ground, because
// functions that use neighbouring cells, like those for terrain, work best with these. In its own reference, the raster
// keeps its cells.
HRESULT FitCells(const Grid& raster, ISpatialReference* to, NumberPair& cell);

// Computes how many cells of `other` one cell of `grid` covers on the ground, for grids in any references. E_FAIL if
// its size is unknown.
HRESULT CompareCellAreas(const Grid& grid, const Grid& other, double& out);

// Returns the EPSG code of the UTM zone in the middle of an extent in degrees, for messages.
int EpsgCodeOfUtmZone(const WKSEnvelope& degrees);

// Returns the square world of Mercator projections, beyond which they are not valid. False for other maps.
bool GetHorizon(ISpatialReference* reference, WKSEnvelope& out);

// The scale factors of a map of the whole globe to the right and up: how much longer a distance is than on the ground.
// For Mercator, equidistant cylindrical and cylindrical equal-area projections. Computed on a sphere, which is accurate
// to half a percent.
class MapStretch {
 public:
  explicit MapStretch(ISpatialReference* map);

  NumberPair At(double y) const;  // 1 on other maps

 private:
  bool m_isMercator = false, m_isEqualArea = false;
  double m_equatorY = 0;
  double m_radius = 0;          // y is this times a function of the latitude; 0 for other maps
  double m_scaleAtEquator = 1;  // to the right
};

// Returns the width of a full turn around the globe, for geographic systems and Mercator projections: x and x plus this
// width are the same place. 0 for other maps.
double WidthOfGlobe(ISpatialReference* reference);

// Longitudes repeat: 340 is -20. Returns by how many units, in full turns, the range from `xmin` to `xmax` can be moved
// east to touch the extent. Only 0, if any, for maps that do not repeat.
std::vector<double> FullTurnShiftsOnto(const WKSEnvelope& extent, ISpatialReference* reference, double xmin,
                                       double xmax);

// Limits the common bounds of several rasters (`together`) to one full turn around the globe. If they are wider,
// because some rasters count longitudes from 0 and others from -180, they get the left and right edge of the first
// raster that shows the whole globe.
WKSEnvelope LimitToOneTurn(const WKSEnvelope& together, std::span<const WKSEnvelope> rasters,
                           ISpatialReference* reference);

// Returns the bounds of the part of `extent` that an envelope in the same reference covers. Longitudes may differ by
// full turns. Empty if they share no point.
WKSEnvelope PartOf(const WKSEnvelope& extent, ISpatialReference* reference, const WKSEnvelope& envelope);

// Returns the radius of the reference's celestial body relative to the Earth's; exactly 1 for the Earth.
double RadiusRelativeToEarth(ISpatialReference* reference);

// Returns the reference without its vertical part; the same one if it has none.
ComPtr<ISpatialReference> HorizontalPartOf(ISpatialReference* reference);
// Combines the horizontal part of `map` with the vertical part of `heights`, which must have one.
ComPtr<ISpatialReference> WithHeightsOf(ISpatialReference* map, ISpatialReference* heights);

// The zero level of a reference's heights.
enum class HeightOrigin { Unstated, Ellipsoid, Sea };
HeightOrigin HeightOriginOf(ISpatialReference* reference);
// Whether both have the same vertical system. True if one has none, because nothing can be converted then.
bool IsVCSSame(ISpatialReference* a, ISpatialReference* b);
// Returns the size of the reference's height unit in metres; 1 if it has no heights.
double SizeOfHeightUnit(ISpatialReference* reference);

// Converts the heights of points that are given in `from`. A height that cannot be converted becomes NaN. E_FAIL if
// PROJ has no exact transformation, for example because a geoid grid is not installed; also if `points` is empty.
HRESULT TransformHeights(ISpatialReference* from, ISpatialReference* to, std::span<const WKSPoint> points,
                         std::span<double> heights);

}  // namespace tovi
