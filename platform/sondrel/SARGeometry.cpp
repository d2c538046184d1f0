/*
 * Converts pixels of a radar image to places on the ground and back by way of a Sight, the time
 * and range at which the satellite passed a point. Towards the ground, SightOf makes the Sight,
 * FindStand gets the satellite's position and viewing directions, and FindGround seeks the point
 * at that range and height. Back again, the orbit search gives the Sight and PixelOf the pixel.
 * Create has to succeed first, since it fills the state that the other methods read.
 */
#include "platform/sondrel/SARGeometry.h"

#include <algorithm>
#include <numbers>

#include "platform/sondrel/SARUtilCoordSys.h"

namespace tovi {
namespace {

using namespace SARUtilCoordSys;

// Horner's scheme, from the highest power down: {1, 2, 3} at x = 2 gives 3, then 8, then 17. No
// coefficients give 0.
double Evaluate(const std::vector<double>& coefficients, double x) {
  double sum = 0;
  for (std::size_t i = coefficients.size(); i-- > 0;) sum = coefficients[i] + x * sum;
  return sum;
}

// The distance of the ellipsoid from the centre of the earth, in the direction of a point.
double RadiusUnder(const Vector3& point) {
  // With z = 0 the root below is 1; on the axis it is the ratio of the half axes, which gives the
  // polar radius.
  const double squareOfRatio = 1 - squaredEccentricity;  // of the half axes
  const double ofAxis = point.z * point.z, ofEquator = point.x * point.x + point.y * point.y;
  return equatorialRadius * std::sqrt((ofEquator + ofAxis) / (ofEquator + ofAxis / squareOfRatio));
}

}  // namespace

HRESULT SARGeometry::Create(SARImage image, Orbit orbit, SARGeometry& out) {
  // The sum is finite only if all its terms are. The line interval may be negative but not 0,
  // because PixelOf divides by it.
  const bool hasPixels = image.columns > 0 && image.rows > 0 && image.lineInterval != 0 && image.columnSpacing > 0 &&
                         image.nearRange > 0 &&
                         std::isfinite(image.lineInterval + image.columnSpacing + image.nearRange);
  const bool hasBursts = !image.bursts.empty();
  if (!hasPixels || orbit.IsEmpty() || (hasBursts && image.linesPerBurst <= 0)) return E_FAIL;
  out.m_image = std::move(image);
  out.m_orbit = std::move(orbit);
  out.m_middleTime = out.SightOf(0, out.m_image.rows / 2).time;
  return S_OK;
}

// Needs a list that is sorted by time and not empty. The nearest entry wins, the later one on a
// tie: between times 0 and 10, 4 takes the first and 5 the second.
const SARImage::RangeConversion& SARGeometry::ConversionAt(double time) const {
  const std::vector<SARImage::RangeConversion>& all = m_image.conversions;
  const auto next = std::ranges::lower_bound(all, time, {}, &SARImage::RangeConversion::time);
  if (next == all.begin()) return *next;
  const auto previous = std::prev(next);
  return next == all.end() || time - previous->time < next->time - time ? *previous : *next;
}

SARGeometry::Sight SARGeometry::SightOf(double column, double row) const {
  double start = 0;
  if (!m_image.bursts.empty()) {
    const double lines = m_image.linesPerBurst, last = static_cast<double>(m_image.bursts.size() - 1);
    const double burst = std::clamp(std::floor(row / lines), 0.0, last);
    if (std::isnan(burst)) return {};
    start = m_image.bursts[static_cast<std::size_t>(burst)].start;
    row -= burst * lines;
  }
  const double time = start + row * m_image.lineInterval;
  const double distance = (m_image.startsFar ? m_image.columns - 1 - column : column) * m_image.columnSpacing;
  if (m_image.conversions.empty()) return {time, m_image.nearRange + distance};
  const SARImage::RangeConversion& conversion = ConversionAt(time);
  return {time, Evaluate(conversion.toSlant, distance - conversion.groundOrigin)};
}

WKSPoint SARGeometry::PixelOf(const Sight& sight) const {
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
  return {m_image.startsFar ? m_image.columns - 1 - column : column, row};
}

SARGeometry::Sight SARGeometry::SightOf(const Vector3& point) const {
  const auto [time, range, aside] = m_orbit.FindPassing(point, m_middleTime);
  return Sees(aside) ? Sight{time, range} : Sight{};
}

bool SARGeometry::FindStand(double time, Stand& out) const {
  StateVector state;
  if (!m_orbit.At(time, state)) return false;
  // For a satellite above the x axis flying along z, right is y and down is -x. Both are square to
  // the velocity, so turning between them keeps the line of sight square to the path.
  const Vector3 right = Cross(state.velocity, state.position), down = Cross(state.velocity, right);
  out = {time, state.position, 1 / Length(down) * down, (m_image.looksLeft ? -1 : 1) / Length(right) * right,
         RadiusUnder(state.position)};
  return true;
}

// The points of this range lie on a circle around the satellite, square to its path. Newton's method turns the line of
// sight until it ends on the ellipsoid, beginning from where it would meet a sphere.
bool SARGeometry::FindGround(const Stand& stand, double range, double height, Vector3& point) {
  constexpr int mostSteps = 20;
  constexpr double lastStep = 10;  // metres; what is left after it is less than a millimetre
  constexpr double polarRadius = 6356752.314245179;
  const double a = equatorialRadius + height, b = polarRadius + height, radius = stand.radius + height;
  const double forEquator = 1 / (a * a), forAxis = 1 / (b * b);
  const Vector3& satellite = stand.satellite;
  double cosine =
      (Dot(satellite, satellite) + range * range - radius * radius) / (-2 * range * Dot(satellite, stand.down));
  // Here the range does not meet the sphere: 7000 km from the centre, over a radius of 6370, a
  // range of 600 gives 1.05. The negated test turns NaN away too.
  if (!(std::fabs(cosine) < 1)) return false;
  double sine = std::sqrt(1 - cosine * cosine);
  for (int i = 0; i < mostSteps; ++i) {
    const Vector3 look = cosine * stand.down + sine * stand.aside;
    const Vector3 turned = cosine * stand.aside - sine * stand.down;
    point = satellite + range * look;
    const Vector3 normal{forEquator * point.x, forEquator * point.y, forAxis * point.z};
    // Dot(point, normal) is 1 on the ellipsoid and changes by twice Dot(turned, normal) for each
    // metre along the circle, so the quotient is the Newton step.
    const double step = (1 - Dot(point, normal)) / (2 * Dot(turned, normal));  // metres along the circle
    const double turn = step / range, c = cosine - turn * sine, s = sine + turn * cosine;
    const double shortening = 1 / std::sqrt(1 + turn * turn);
    cosine = shortening * c;
    sine = shortening * s;
    // NaN fails this test too, and the search then runs out of steps. Otherwise the last turn is
    // already in cosine and sine, from which the point is computed afresh.
    if (!(std::fabs(step) < lastStep)) continue;
    point = satellite + range * (cosine * stand.down + sine * stand.aside);
    return sine > 0 && Dot(look, normal) < 0;  // else the earth is between
  }
  return false;
}

bool SARGeometry::FindGround(const Sight& sight, double height, Vector3& point) const {
  Stand stand;
  return FindStand(sight.time, stand) && FindGround(stand, sight.range, height, point);
}

void SARGeometry::ToGround(std::span<WKSPoint> points, std::span<const double> heights) const {
  Stand stand;  // the same for a whole row
  for (std::size_t i = 0; i < points.size(); ++i) {
    const Sight sight = SightOf(points[i].x, -points[i].y);
    Vector3 ground;
    // The stand's time begins as NaN, which equals nothing, so the first point has to fetch one. A
    // failed FindStand leaves the old stand whole.
    const bool isFound = (sight.time == stand.time || FindStand(sight.time, stand)) &&
                         FindGround(stand, sight.range, heights[i], ground);
    points[i] = isFound ? ToLongitudeLatitude(ground) : WKSPoint();
  }
}

void SARGeometry::ToImage(std::span<WKSPoint> points, std::span<const double> heights) const {
  Orbit::Group group;
  for (std::size_t begin = 0; begin < points.size(); begin += Orbit::groupSize) {
    const std::size_t count = std::min(Orbit::groupSize, points.size() - begin);
    for (std::size_t i = 0; i < Orbit::groupSize; ++i) {
      // The search takes full groups, so the last is filled up with its last point: if groups held
      // 8, the second of 10 points would be 8, then 9 seven times.
      const std::size_t place = begin + std::min(i, count - 1);
      const Vector3 point = ToEarthFixed(points[place].x, points[place].y, heights[place]);
      group.x[i] = point.x;
      group.y[i] = point.y;
      group.z[i] = point.z;
    }
    m_orbit.FindPassings(group, m_middleTime);
    for (std::size_t i = 0; i < count; ++i) {
      const WKSPoint pixel = PixelOf(Sees(group.aside[i]) ? Sight{group.time[i], group.range[i]} : Sight{});
      points[begin + i] = {pixel.x, -pixel.y};
    }
  }
}

Vector3 ToEarthFixed(double longitude, double latitude, double height) {
  // Stays empty when an argument is not finite, as the conversion then leaves its outs untouched.
  Vector3 point{noCoordinate, noCoordinate, noCoordinate};
  FromGeodeticToGeocentric(squaredEccentricity, equatorialRadius, height, latitude, longitude, point.x, point.y,
                           point.z);
  return point;
}

// Bowring, "Transformation from spatial to geographical coordinates", 1976: his first step is good to a millionth of a
// metre near the ground.
WKSPoint ToLongitudeLatitude(const Vector3& point) {
  constexpr double degrees = 180 / std::numbers::pi;
  static const double ratio = std::sqrt(1 - squaredEccentricity), polarRadius = equatorialRadius * ratio;
  const double fromAxis = std::sqrt(point.x * point.x + point.y * point.y);
  // Sine and cosine are found without a tangent, so the poles work: there fromAxis and cosine are
  // 0, and the latitude becomes 90 or -90 degrees.
  const double c = ratio * fromAxis, s = point.z, length = std::sqrt(c * c + s * s);
  const double cosine = c / length, sine = s / length;  // of the reduced latitude
  const double secondEccentricity = squaredEccentricity / (1 - squaredEccentricity);
  const double latitude = std::atan2(point.z + secondEccentricity * polarRadius * sine * sine * sine,
                                     fromAxis - squaredEccentricity * equatorialRadius * cosine * cosine * cosine);
  return {std::atan2(point.y, point.x) * degrees, latitude * degrees};
}

}  // namespace tovi
