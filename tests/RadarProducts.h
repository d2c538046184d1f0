// A radar image whose geometry can be worked out by hand.
#pragma once

#include <map>

#include "platform/sondrel/SARGeometry.h"
#include "tests/Support.h"

namespace tovi::test {

// A satellite on a circle over the meridian 0, northwards from the equator at time 0.
inline constexpr double orbitRadius = 7.07e6, orbitTurn = 1.06e-3;  // metres, radians a second

inline StateVector CircularState(double time) {
  const double c = std::cos(orbitTurn * time), s = std::sin(orbitTurn * time), speed = orbitRadius * orbitTurn;
  return {time, {orbitRadius * c, 0, orbitRadius * s}, {-speed * s, 0, speed * c}};
}

inline SARGeometry::Sight CircularSight(const Vector3& p) {
  const double fromAxis = std::sqrt(p.x * p.x + p.z * p.z) - orbitRadius;
  return {std::atan2(p.z, p.x) / orbitTurn, std::sqrt(fromAxis * fromAxis + p.y * p.y)};
}

// Keys behind "SAR_Product_". The first line belongs to time 0, and in column 0 the ground is 800 km away; lines are
// 2 ms apart, columns 10 m. The satellite looks east.
std::map<std::string, std::string> CircularProduct(double higher = 0);  // so many metres above the usual orbit
// An image of that many pixels that has the keys, as a virtual raster. `pixels` is the rest of its text; the usual one
// has no values.
std::string RadarProductText(const std::map<std::string, std::string>& keys, int columns, int rows,
                             const std::string& pixels);
ComPtr<Raster> OpenRadarProduct(const std::map<std::string, std::string>& keys, int columns = 20000, int rows = 10000,
                                const std::string& pixels = "<VRTRasterBand dataType='Float32' band='1'/>");

}  // namespace tovi::test
