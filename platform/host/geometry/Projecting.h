// Points, cells and heights from one spatial reference to another.
#pragma once

#include "platform/host/geometry/Grid.h"

namespace tovi {

// Whether coordinates have to be carried from one to the other. A missing reference says nothing, so it cannot differ.
inline bool DifferInPlace(ISpatialReference* a, ISpatialReference* b) {
  return IsValidSpatialReference(a) && IsValidSpatialReference(b) && !IsSameSpatialReference(a, b);
}

// In place; a point without an image becomes empty. E_FAIL when there is no way between the references.
HRESULT Project(std::span<WKSPoint> points, ISpatialReference* from, ISpatialReference* to);

// The bounds of an envelope in another reference, like Project, for what need not lie on that map, as a block of a
// reader may lie beyond the globe: it then becomes empty. E_FAIL when there is no way between the references.
HRESULT ProjectVisible(WKSEnvelope& envelope, ISpatialReference* from, ISpatialReference* to);

// The bounds of an envelope in another reference, like Project, for a raster that is to lie there. Where it crosses the
// line at which a map of the whole globe is cut open, like the date line, it runs on beyond that line, as it would
// otherwise reach from one end of the map to the other.
HRESULT ProjectRaster(WKSEnvelope& extent, ISpatialReference* from, ISpatialReference* to);

// The size of a raster's cells in another reference: that of the cell in the middle of the raster's extent, or of a
// more usual one where a pole or the edge of the map tears that apart. E_FAIL and unchanged when no cell has any.
HRESULT ProjectCellSize(const WKSEnvelope& extent, ISpatialReference* from, ISpatialReference* to, PointPair& cell);

// The cells that suit a raster in another reference: square ones there, which cover as much ground. What looks at
// neighbours, like the functions of terrain, is best served by these. In its own reference the raster's cells stay.
HRESULT FitCells(const Grid& raster, ISpatialReference* to, PointPair& cell);

// How many cells of another grid one cell covers on the ground, for grids in any references; E_FAIL when it has no
// size.
HRESULT CompareCells(const Grid& grid, const Grid& other, double& out);

// The zone of the universal transverse Mercator projection in which the middle of an extent in degrees lies, as the
// number of its reference, for messages.
int ZoneInMetres(const WKSEnvelope& degrees);

// The valid area of a map that ends somewhere: the square world of Mercator's projection. False for others.
bool GetHorizon(ISpatialReference* reference, WKSEnvelope& out);

// How many times as long as on the ground distances are to the right and up a map of the whole globe: in Mercator's
// projection, and on cylinders with even longitudes and latitudes or areas. On a sphere, which is within half a
// percent.
class MapStretch {
 public:
  explicit MapStretch(ISpatialReference* map);

  PointPair At(double y) const;  // 1 on other maps

 private:
  bool m_isMercator = false, m_keepsAreas = false;
  double m_equator = 0, m_radius = 0;  // of the globe, in units of the map at its equator
  double m_atEquator = 1;
};

// The length of the way around the globe on a map that shows all of it from left to right, in longitudes or like
// Mercator's projection: so far apart, two numbers stand for one place. 0 for other maps.
double WayAround(ISpatialReference* reference);

// Longitudes are a circle: 340 is -20. How far east a place between `xmin` and `xmax` may be moved, in whole turns, to
// touch the extent; 0 alone, if any, where x runs around no globe.
std::vector<double> TurnsOnto(const WKSEnvelope& extent, ISpatialReference* reference, double xmin, double xmax);

// The bounds of several rasters together on such a map. Where they reach around the globe more than once, as some count
// longitudes from 0 and others from -180, the first one that shows the whole globe tells where it begins.
WKSEnvelope OnceAround(const WKSEnvelope& together, std::span<const WKSEnvelope> rasters, ISpatialReference* reference);

// The bounds of what an envelope covers of an extent in the same reference, whichever way its longitudes are counted;
// empty when they share no point.
WKSEnvelope PartOf(const WKSEnvelope& extent, ISpatialReference* reference, const WKSEnvelope& envelope);

// The radius of the body on which a reference lies, as a multiple of the Earth's: exactly 1 for references of the
// Earth.
double SizeOfBody(ISpatialReference* reference);

// The reference without heights; itself where it has none.
ComPtr<ISpatialReference> HorizontalPartOf(ISpatialReference* reference);
// The horizontal part of one reference with the heights of another, which has some.
ComPtr<ISpatialReference> WithHeightsOf(ISpatialReference* map, ISpatialReference* heights);

// From where a reference counts heights.
enum class HeightOrigin { Unstated, Ellipsoid, Sea };
HeightOrigin HeightOriginOf(ISpatialReference* reference);
// Whether heights mean the same in both. True when either does not say what its heights are: nothing can be converted.
bool IsVCSSame(ISpatialReference* a, ISpatialReference* b);
// The metres in one unit of its heights. A reference without heights counts as one in metres.
double SizeOfHeightUnit(ISpatialReference* reference);

// Converts the heights of points that are given in `from`. A height without an image becomes NaN. E_FAIL when PROJ
// knows no true way, as when a geoid grid is not installed; that is the answer for no points too.
HRESULT TransformHeights(ISpatialReference* from, ISpatialReference* to, std::span<const WKSPoint> points,
                         std::span<double> heights);

}  // namespace tovi
