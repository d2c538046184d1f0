// A surface of triangles through the values of a swath.
#pragma once

#include "functions/multidimensional/SwathGrid.h"

namespace tovi {

class SwathSurface {
 public:
  HRESULT Build(const CellPlaces& places, const std::vector<double>& values);
  // The surface at the centres of pixels, which have longitudes and latitudes.
  HRESULT Grid(toviInterpolationMethod method, const BlockPlace& place, PixelBlock& block) const;

 private:
  Triangulation m_map;              // of longitudes and latitudes
  std::vector<WKSPoint> m_outline;  // of the cells, beyond which the triangles on the map tell nothing
  // Around a pole longitudes have no order. Each half of the globe then has a plane of its own, which touches its pole.
  bool m_surroundsPole = false;
  Triangulation m_north, m_south;
};

}  // namespace tovi
