// A surface of triangles through the values of a swath.
#pragma once

#include "functions/multidimensional/SwathGrid.h"

namespace tovi {

class SwathSurface {
 public:
  // `values` has one value for each cell; NaN if it is missing.
  HRESULT Build(const CellCoordinates& places, const std::vector<double>& values);
  // Interpolates the surface at the centres of pixels, whose coordinates are longitudes and latitudes.
  HRESULT Grid(toviInterpolationMethod method, const BlockPlace& place, PixelBlock& block) const;

 private:
  Triangulation m_trianglesOnMap;   // in longitudes and latitudes
  std::vector<WKSPoint> m_outline;  // of the swath; triangles on the map are ignored outside of it
  // If the swath surrounds a pole, each half of the globe has its own plane that touches its pole, because longitudes
  // have no order there.
  bool m_surroundsPole = false;
  Triangulation m_north, m_south;
};

}  // namespace tovi
