// Distances along the surface of the earth, by PROJ (Karney 2013, "Algorithms for geodesics").
#pragma once

#include "platform/host/geometry/Geometry.h"

namespace tovi {

// Measures between points of one reference, on its ellipsoid. Serves any number of threads.
class GeodesicDistance {
 public:
  explicit GeodesicDistance(ISpatialReference* reference);

  // Metres from each point of `from` to its partner in `to`; NaN where one is empty or has no place on the earth.
  // E_FAIL for a reference without an ellipsoid.
  HRESULT Measure(std::vector<WKSPoint> from, std::vector<WKSPoint> to, std::span<double> out) const;

 private:
  ComPtr<ISpatialReference> m_reference, m_geographic;  // the second is that which the first is based on
  double m_radius = 0, m_flattening = 0, m_degreesPerUnit = 1;
};

}  // namespace tovi
