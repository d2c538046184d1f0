// A radar image whose geometry can be checked by hand.
#pragma once

#include <map>

#include "platform/radar/SARGeometry.h"
#include "tests/Support.h"

namespace tovi::test {

// A satellite on a circular orbit above the prime meridian, which flies north and crosses the equator at time 0.
inline constexpr double orbitRadius = 7.07e6, orbitTurn = 1.06e-3;  // metres, radians per second

inline StateVector CircularState(double time) {
  const double c = std::cos(orbitTurn * time), s = std::sin(orbitTurn * time), speed = orbitRadius * orbitTurn;
  return {time, {orbitRadius * c, 0, orbitRadius * s}, {-speed * s, 0, speed * c}};
}

// Returns when this satellite is nearest to the point, and the distance then.
inline SARGeometry::LineOfSight CircularSight(const Vector3& p) {
  const double fromAxis = std::sqrt(p.x * p.x + p.z * p.z) - orbitRadius;
  return {std::atan2(p.z, p.x) / orbitTurn, std::sqrt(fromAxis * fromAxis + p.y * p.y)};
}

// Returns metadata keys without their prefix "SAR_Product_". Line 0 is at time 0, and the ground of column 0 is 800 km
// away; lines are 2 ms apart, columns 10 m. The satellite looks east.
std::map<std::string, std::string> CircularProduct(double higher = 0);  // metres above the usual orbit
// Returns a virtual raster of this size with the keys as metadata. `pixels` is the rest of its XML; the default has no
// values.
std::string RadarProductText(const std::map<std::string, std::string>& keys, int columns, int rows,
                             const std::string& pixels);
ComPtr<Raster> OpenRadarProduct(const std::map<std::string, std::string>& keys, int columns = 20000, int rows = 10000,
                                const std::string& pixels = "<VRTRasterBand dataType='Float32' band='1'/>");

}  // namespace tovi::test
