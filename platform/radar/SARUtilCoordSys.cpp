/*
 * Converts geodetic places to Cartesian coordinates by a closed formula, and ellipsoidal heights
 * to heights above the geoid through a transformation between two spatial references.
 */
#include "platform/radar/SARUtilCoordSys.h"

#include <numbers>

#include "platform/host/geometry/Projecting.h"

namespace tovi::SARUtilCoordSys {

bool FromGeodeticToGeocentric(double e2, double a, double height, double latitude, double longitude, double& x,
                              double& y, double& z) noexcept {
  constexpr double radians = std::numbers::pi / 180;
  const double sine = std::sin(latitude * radians), cosine = std::cos(latitude * radians);
  // `normal` is the distance from the surface to the axis along the vertical. At latitude 0 it
  // equals `a`, so height 0 and longitude 0 give x = a.
  const double normal = a / std::sqrt(1 - e2 * sine * sine), fromAxis = (normal + height) * cosine;
  // One test covers all inputs, since `fromAxis` already carries the latitude, the height and the
  // ellipsoid. It comes before the first output is written.
  if (!std::isfinite(fromAxis + longitude)) return false;
  x = fromAxis * std::cos(longitude * radians);
  y = fromAxis * std::sin(longitude * radians);
  z = (normal * (1 - e2) + height) * sine;
  return true;
}

bool GetOrthometricHeights(const double* latitudes, const double* longitudes, const double* heights, std::int64_t count,
                           double* out) {
  // Built at the first call and then shared by later ones.
  static const ComPtr<ISpatialReference> egm96 = MakeSpatialReference("EPSG:4326+5773");
  static const ComPtr<ISpatialReference> ellipsoid = MakeSpatialReference("EPSG:4979");
  if (count < 0 || (count > 0 && !(latitudes && longitudes && heights && out))) return false;
  const auto size = static_cast<std::size_t>(count);
  std::vector<WKSPoint> places;
  // Points take x first, so longitude precedes latitude.
  for (std::size_t i = 0; i < size; ++i) places.push_back({longitudes[i], latitudes[i]});
  std::vector<double> found(heights, heights + size);
  if (Failed(TransformHeights(ellipsoid, egm96, places, found))) return false;
  std::ranges::copy(found, out);
  // Heights are copied out before this test, so `out` is filled even if a single NaN makes the
  // result false.
  return std::ranges::none_of(found, [](double height) { return std::isnan(height); });
}

}  // namespace tovi::SARUtilCoordSys
