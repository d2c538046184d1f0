// Grids a swath by distances on the ground, because near a pole, longitudes have no order, and a degree of longitude
// has hardly any length.
#pragma once

#include "functions/multidimensional/SwathGrid.h"

namespace tovi {

// Returns the box with a margin of so many degrees on the ground.
WKSEnvelope ExpandOnGround(const WKSEnvelope& box, double degrees);

class CellsOnGround {
 public:
  CellsOnGround(std::span<const SwathPart> parts, const SwathGeometry& measures);

  // Gives each pixel between neighbouring cells the value of the nearest cell, or NoData if that cell has none.
  // `parts` are those of the constructor.
  HRESULT GridNearest(std::span<const SwathPart> parts, const BlockPlace& place, PixelBlock& block) const;
  // Averages the cells within twice the usual distance of neighbours, weighted by 1 / distance².
  HRESULT GridInverseDistance(const BlockPlace& place, PixelBlock& block) const;

 private:
  using Vector = std::array<double, 3>;
  static Vector ToVector(const WKSPoint& place);
  struct NearCell {
    std::uint32_t position;
    double squaredDistance;  // of the straight line through a globe of radius 1
  };
  void FindNear(const WKSPoint& place, double degrees, std::vector<NearCell>& out) const;  // in any order
  // Returns the value of the nearest cell. `nearCells` is only memory that is used again for the next place.
  double NearestTo(const WKSPoint& place, std::vector<NearCell>& nearCells) const;

  SwathGeometry m_measures;
  PointIndex m_points;  // with longitudes from -180 to 180
  std::vector<Vector> m_vectors;
};

}  // namespace tovi
