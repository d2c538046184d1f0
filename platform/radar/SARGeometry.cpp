#include "platform/radar/SARGeometry.h"

#include <numbers>

#include "platform/radar/SARUtilCoordSys.h"

namespace tovi {

using namespace SARUtilCoordSys;

static double Evaluate(const std::vector<double>& coefficients, double x) {
  double sum = 0;
  for (std::size_t i = coefficients.size(); i-- > 0;) sum = coefficients[i] + x * sum;
  return sum;
}

// Returns the distance of the ellipsoid from the centre of the earth, in the direction of a point.
static double RadiusUnder(const Vector3& point) {
  const double squareOfRatio = 1 - squaredEccentricity;  // of the semi-axes
  const double ofAxis = point.z * point.z, ofEquator = point.x * point.x + point.y * point.y;
  return equatorialRadius * std::sqrt((ofEquator + ofAxis) / (ofEquator + ofAxis / squareOfRatio));
}

HRESULT SARGeometry::Create(SARImage image, Orbit orbit, SARGeometry& out) {
  const bool hasPixels = image.columns > 0 && image.rows > 0 && image.lineInterval != 0 && image.columnSpacing > 0 &&
                         image.nearRange > 0 &&
                         std::isfinite(image.lineInterval + image.columnSpacing + image.nearRange);
  const bool hasBursts = !image.bursts.empty();
  if (!hasPixels || orbit.IsEmpty() || (hasBursts && image.linesPerBurst <= 0)) return E_FAIL;
  out.m_image = std::move(image);
  out.m_orbit = std::move(orbit);
  out.m_middleTime = out.LineOfSightTo(/*column=*/0, out.m_image.rows / 2).time;
  // Patches are so small a part of the range that a cubic is exact to a millionth of their size.
  constexpr double patchesOfRange = 2000;
  out.m_patchHeight = out.m_image.nearRange / patchesOfRange;
  out.m_patchColumns = std::exp2(std::floor(std::log2(out.m_patchHeight / out.m_image.columnSpacing)));
  return S_OK;
}

const SARImage::RangeConversion& SARGeometry::ConversionAt(double time) const {
  const std::vector<SARImage::RangeConversion>& all = m_image.conversions;
  const auto next = std::ranges::lower_bound(all, time, {}, &SARImage::RangeConversion::time);
  if (next == all.begin()) return *next;
  const auto previous = std::prev(next);
  return next == all.end() || time - previous->time < next->time - time ? *previous : *next;
}

SARGeometry::LineOfSight SARGeometry::LineOfSightTo(double column, double row) const {
  double start = 0;
  if (!m_image.bursts.empty()) {
    const double lines = m_image.linesPerBurst, last = static_cast<double>(m_image.bursts.size() - 1);
    const double burst = std::clamp(std::floor(row / lines), 0.0, last);
    if (std::isnan(burst)) return {};
    start = m_image.bursts[static_cast<std::size_t>(burst)].start;
    row -= burst * lines;
  }
  const double time = start + row * m_image.lineInterval;
  const double distance =
      (m_image.isFirstColumnFarthest ? m_image.columns - 1 - column : column) * m_image.columnSpacing;
  if (m_image.conversions.empty()) return {time, m_image.nearRange + distance};
  const SARImage::RangeConversion& conversion = ConversionAt(time);
  return {time, Evaluate(conversion.toSlant, distance - conversion.groundOrigin)};
}

WKSPoint SARGeometry::PixelOf(const LineOfSight& sight) const {
  double row = sight.time / m_image.lineInterval;
  if (!m_image.bursts.empty()) {
    const auto isOver = [&](const SARImage::Burst& burst) { return burst.end < sight.time; };
    const auto last = std::prev(m_image.bursts.end());
    const auto burst = std::find_if_not(m_image.bursts.begin(), last, isOver);
    row = static_cast<double>(burst - m_image.bursts.begin()) * m_image.linesPerBurst +
          (sight.time - burst->start) / m_image.lineInterval;
  }
  double distance = sight.range - m_image.nearRange;
  if (!m_image.conversions.empty()) {
    const SARImage::RangeConversion& conversion = ConversionAt(sight.time);
    distance = Evaluate(conversion.toGround, sight.range - conversion.slantOrigin);
  }
  const double column = distance / m_image.columnSpacing;
  return {m_image.isFirstColumnFarthest ? m_image.columns - 1 - column : column, row};
}

SARGeometry::LineOfSight SARGeometry::LineOfSightTo(const Vector3& point) const {
  const auto [time, range, sideways] = m_orbit.FindClosestApproach(point, m_middleTime);
  return IsOnVisibleSide(sideways) ? LineOfSight{time, range} : LineOfSight{};
}

bool SARGeometry::FindSatellitePosition(double time, SatellitePosition& out) const {
  StateVector state;
  if (!m_orbit.At(time, state)) return false;
  const Vector3 right = Cross(state.velocity, state.position), down = Cross(state.velocity, right);
  out = {time, state.position, 1 / Length(down) * down, (m_image.looksLeft ? -1 : 1) / Length(right) * right,
         RadiusUnder(state.position)};
  return true;
}

// Points at this distance form a circle around the satellite, perpendicular to its path. Newton's method rotates the
// line of sight until it ends on the ellipsoid. It begins with the intersection with a sphere.
bool SARGeometry::FindGround(const SatellitePosition& position, double range, double height, Vector3& point) {
  constexpr int maximumSteps = 20;
  constexpr double lastStep = 10;  // in metres; after such a step, the error is less than a millimetre
  constexpr double polarRadius = 6356752.314245179;
  const double a = equatorialRadius + height, b = polarRadius + height, radius = position.radius + height;
  const double forEquator = 1 / (a * a), forAxis = 1 / (b * b);
  const Vector3& satellite = position.satellite;
  double cosine =
      (Dot(satellite, satellite) + range * range - radius * radius) / (-2 * range * Dot(satellite, position.down));
  if (!(std::fabs(cosine) < 1)) return false;
  double sine = std::sqrt(1 - cosine * cosine);
  for (int i = 0; i < maximumSteps; ++i) {
    const Vector3 look = cosine * position.down + sine * position.sideways;
    const Vector3 perpendicular = cosine * position.sideways - sine * position.down;
    point = satellite + range * look;
    const Vector3 normal{forEquator * point.x, forEquator * point.y, forAxis * point.z};
    const double step = (1 - Dot(point, normal)) / (2 * Dot(perpendicular, normal));  // metres along the circle
    const double turn = step / range, c = cosine - turn * sine, s = sine + turn * cosine;
    const double scale = 1 / std::sqrt(1 + turn * turn);
    cosine = scale * c;
    sine = scale * s;
    if (!(std::fabs(step) < lastStep)) continue;
    point = satellite + range * (cosine * position.down + sine * position.sideways);
    return sine > 0 && Dot(look, normal) < 0;  // false if the earth is between them
  }
  return false;
}

bool SARGeometry::FindGround(const LineOfSight& sight, double height, Vector3& point) const {
  SatellitePosition position;
  return FindSatellitePosition(sight.time, position) && FindGround(position, sight.range, height, point);
}

// Interpolates the ground coordinates of a row, for some columns and heights. They change so smoothly that cubics
// through four exact values in each direction are as good as computing each one.
class SARGeometry::Patch {
 public:
  bool IsFor(double row, double column, double height) const {
    return row == m_row && column == m_column && height == m_height;
  }

  // `column` and `height` are counted in patches. `position` is that of the satellite for the row.
  void Compute(const SARGeometry& geometry, const SatellitePosition& position, double row, double column,
               double height) {
    m_row = row;
    m_column = column;
    m_height = height;
    m_isSmooth = true;
    std::array<Places, nodes> exact;
    for (std::size_t i = 0; i < nodes && m_isSmooth; ++i) {
      const LineOfSight sight =
          geometry.LineOfSightTo((column + static_cast<double>(i) - 1) * geometry.m_patchColumns, row);
      for (std::size_t j = 0; j < nodes && m_isSmooth; ++j) {
        Vector3 ground;
        m_isSmooth =
            FindGround(position, sight.range, (height + static_cast<double>(j) - 1) * geometry.m_patchHeight, ground);
        WKSPoint& place = exact[i][j] = ToLongitudeLatitude(ground);
        // Longitudes jump near a pole and at the date line.
        m_isSmooth = m_isSmooth && std::fabs(place.y) < 89 && std::fabs(place.x - exact[0][0].x) < 180;
      }
    }
    if (!m_isSmooth) return;
    for (Places& places : exact) places = PowersOf(places);
    for (std::size_t j = 0; j < nodes; ++j) {
      const Places powers = PowersOf({exact[0][j], exact[1][j], exact[2][j], exact[3][j]});
      for (std::size_t i = 0; i < nodes; ++i) m_powers[i][j] = powers[i];
    }
  }

  bool IsSmooth() const { return m_isSmooth; }
  WKSPoint At(double across, double up) const {
    WKSPoint sum{0, 0};
    for (std::size_t i = nodes; i-- > 0;) {
      const Places& p = m_powers[i];
      sum.x = sum.x * across + (p[0].x + up * (p[1].x + up * (p[2].x + up * p[3].x)));
      sum.y = sum.y * across + (p[0].y + up * (p[1].y + up * (p[2].y + up * p[3].y)));
    }
    return sum;
  }

 private:
  static constexpr std::size_t nodes = 4;
  using Places = std::array<WKSPoint, nodes>;

  // Returns the coefficients of the cubic that has these values at -1, 0, 1 and 2.
  static Places PowersOf(const Places& f) {
    const auto solve = [&](double WKSPoint::*c, std::size_t power) {
      const double a = f[0].*c, b = f[1].*c, d = f[2].*c, e = f[3].*c;
      switch (power) {
        case 0: return b;
        case 1: return d - b / 2 - a / 3 - e / 6;
        case 2: return (a + d) / 2 - b;
        default: return (b - d) / 2 + (e - a) / 6;
      }
    };
    Places powers;
    for (std::size_t i = 0; i < nodes; ++i) powers[i] = {solve(&WKSPoint::x, i), solve(&WKSPoint::y, i)};
    return powers;
  }

  double m_row = noCoordinate, m_column = 0, m_height = 0;
  bool m_isSmooth = false;
  std::array<Places, nodes> m_powers;  // coefficients for the powers of `across`, then for those of `up`
};

void SARGeometry::ToGround(std::span<WKSPoint> points, std::span<const double> heights) const {
  constexpr double minimumColumns = 16;  // columns of a patch, because making one takes as long as so many exact points
  const bool usesPatches = m_patchColumns >= minimumColumns;
  SatellitePosition position;  // the same for a whole row
  double rowOfPosition = noCoordinate;
  bool isInOrbit = false;
  std::array<Patch, 2> patches;  // two, because the ground may rise and fall from one to the next
  for (std::size_t i = 0; i < points.size(); ++i) {
    WKSPoint& point = points[i];
    const double row = -point.y;
    if (row != rowOfPosition) isInOrbit = FindSatellitePosition(LineOfSightTo(point.x, row).time, position);
    rowOfPosition = row;
    const double across = point.x / m_patchColumns, up = heights[i] / m_patchHeight;
    if (usesPatches && isInOrbit && std::isfinite(across + up)) {
      const double column = std::floor(across), height = std::floor(up);
      Patch& patch = patches[std::floor(height / 2) * 2 == height ? 0 : 1];  // even or odd
      if (!patch.IsFor(row, column, height)) patch.Compute(*this, position, row, column, height);
      if (patch.IsSmooth()) {
        point = patch.At(across - column, up - height);
        continue;
      }
    }
    Vector3 ground;
    const bool isFound = isInOrbit && FindGround(position, LineOfSightTo(point.x, row).range, heights[i], ground);
    point = isFound ? ToLongitudeLatitude(ground) : WKSPoint();
  }
}

void SARGeometry::ToImage(std::span<WKSPoint> points, std::span<const double> heights) const {
  Orbit::Group group;
  for (std::size_t begin = 0; begin < points.size(); begin += Orbit::groupSize) {
    const std::size_t count = std::min(Orbit::groupSize, points.size() - begin);
    for (std::size_t i = 0; i < Orbit::groupSize; ++i) {
      const std::size_t place = begin + std::min(i, count - 1);
      const Vector3 point = ToEarthFixed(points[place].x, points[place].y, heights[place]);
      group.x[i] = point.x;
      group.y[i] = point.y;
      group.z[i] = point.z;
    }
    m_orbit.FindClosestApproaches(group, m_middleTime);
    for (std::size_t i = 0; i < count; ++i) {
      const WKSPoint pixel =
          PixelOf(IsOnVisibleSide(group.sideways[i]) ? LineOfSight{group.time[i], group.range[i]} : LineOfSight{});
      points[begin + i] = {pixel.x, -pixel.y};
    }
  }
}

Vector3 ToEarthFixed(double longitude, double latitude, double height) {
  Vector3 point{noCoordinate, noCoordinate, noCoordinate};
  FromGeodeticToGeocentric(squaredEccentricity, equatorialRadius, height, latitude, longitude, point.x, point.y,
                           point.z);
  return point;
}

// Bowring, "Transformation from spatial to geographical coordinates", 1976. Near the ground, the first iteration is
// exact to a millionth of a metre.
WKSPoint ToLongitudeLatitude(const Vector3& point) {
  constexpr double degrees = 180 / std::numbers::pi;
  static const double ratio = std::sqrt(1 - squaredEccentricity), polarRadius = equatorialRadius * ratio;
  const double fromAxis = std::sqrt(point.x * point.x + point.y * point.y);
  const double c = ratio * fromAxis, s = point.z, length = std::sqrt(c * c + s * s);
  const double cosine = c / length, sine = s / length;  // of the reduced latitude
  const double secondEccentricity = squaredEccentricity / (1 - squaredEccentricity);
  const double latitude = std::atan2(point.z + secondEccentricity * polarRadius * sine * sine * sine,
                                     fromAxis - squaredEccentricity * equatorialRadius * cosine * cosine * cosine);
  return {std::atan2(point.y, point.x) * degrees, latitude * degrees};
}

}  // namespace tovi
