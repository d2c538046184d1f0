// Pixels out of a curved grid's cells by their distance on the ground. Around a pole, longitudes have no order, and
// degrees of them no length.
#pragma once

#include "functions/multidimensional/SwathGrid.h"

namespace tovi {

// The box and what lies around it, so many degrees on the ground.
WKSEnvelope GrownOnGround(const WKSEnvelope& box, double degrees);

class CellsOnGround {
 public:
  CellsOnGround(std::span<const SwathCells> cells, const SwathMeasures& measures);

  // Each pixel between neighbours among `cells` takes the value of the nearest cell, and none where that has none.
  HRESULT GridNearest(std::span<const SwathCells> cells, const BlockPlace& place, PixelBlock& block) const;
  // The mean of the cells within twice the usual distance of neighbours, weighted by 1 / distance².
  HRESULT GridInverseDistance(const BlockPlace& place, PixelBlock& block) const;

 private:
  using Vector = std::array<double, 3>;
  static Vector ToVector(const WKSPoint& place);
  struct Near {
    std::uint32_t position;
    double square;  // of the distance
  };
  void FindNear(const WKSPoint& place, double degrees, std::vector<Near>& out) const;  // in any order
  double NearestTo(const WKSPoint& place, std::vector<Near>& near) const;              // its value

  SwathMeasures m_measures;
  PointIndex m_points;  // with longitudes from -180 to 180
  std::vector<Vector> m_vectors;
};

}  // namespace tovi
