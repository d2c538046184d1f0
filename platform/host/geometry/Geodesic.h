// Distances along the surface of the earth, by PROJ (Karney 2013, "Algorithms for geodesics").
#pragma once

#include "platform/host/geometry/Geometry.h"

namespace tovi {

// Measures distances between points in one spatial reference, on its ellipsoid. Thread-safe.
class GeodesicDistance {
 public:
  explicit GeodesicDistance(ISpatialReference* reference);

  // Writes the distance in metres from each point of `from` to the point at the same index in `to`; NaN if one of them
  // is empty or has no longitude and latitude. E_FAIL for a reference without an ellipsoid.
  HRESULT Measure(std::vector<WKSPoint> from, std::vector<WKSPoint> to, std::span<double> out) const;

 private:
  ComPtr<ISpatialReference> m_reference, m_geographicReference;  // the second has the ellipsoid of the first
  double m_radius = 0, m_flattening = 0, m_degreesPerUnit = 1;
};

}  // namespace tovi
