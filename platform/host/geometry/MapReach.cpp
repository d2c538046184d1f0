#include "platform/host/geometry/MapReach.h"

#include <ogr_geometry.h>

#include <map>
#include <mutex>
#include <numbers>
#include <numeric>

#include "platform/host/geometry/Projecting.h"
#include "platform/host/geometry/Shape.h"

namespace tovi {

constexpr double pole = 90, halfTurn = 180;
// Just before the meridian where a map is cut open, because exactly there PROJ may choose either side of the map.
constexpr double farthestEast = halfTurn - 1e-9;

// Returns the central meridian of the map.
static double MiddleOf(ISpatialReference* map, ISpatialReference* degrees) {
  OGRErr found = OGRERR_FAILURE;
  const double stated = OgrReference(map)->GetNormProjParm(SRS_PP_CENTRAL_MERIDIAN, 0, &found);
  if (found == OGRERR_NONE) return stated;
  WKSPoint origin{0, 0};  // views from space have no such parameter; their origin is in the middle
  return Succeeded(Project({&origin, 1}, map, degrees)) && !origin.IsEmpty() ? origin.x : 0;
}

static WKSPoint MiddleInDegrees(WKSPoint a, WKSPoint b) { return {std::midpoint(a.x, b.x), std::midpoint(a.y, b.y)}; }

// Returns the middle of the shortest path on the ground (great circle).
static WKSPoint MiddleOnGround(WKSPoint a, WKSPoint b) {
  constexpr double radian = std::numbers::pi / halfTurn;
  double x = 0, y = 0, z = 0;
  for (const WKSPoint& end : {a, b}) {
    x += std::cos(end.y * radian) * std::cos(end.x * radian);
    y += std::cos(end.y * radian) * std::sin(end.x * radian);
    z += std::sin(end.y * radian);
  }
  return {std::atan2(y, x) / radian, std::atan2(z, std::hypot(x, y)) / radian};
}

// Moves the positions in `shown` to the edge of the map, by bisecting their paths to the positions in `beyond`, which
// the map does not show.
static HRESULT ApproachEdge(std::span<WKSPoint> shown, std::vector<WKSPoint> beyond,
                            WKSPoint (*middleOf)(WKSPoint, WKSPoint), ISpatialReference* degrees,
                            ISpatialReference* map) {
  constexpr int halvings = 24;
  for (int step = 0; step < halvings; ++step) {
    std::vector<WKSPoint> middles;
    for (std::size_t i = 0; i < shown.size(); ++i) middles.push_back(middleOf(shown[i], beyond[i]));
    std::vector<WKSPoint> images = middles;
    RETURN_IF_FAILED(Project(images, degrees, map));
    for (std::size_t i = 0; i < shown.size(); ++i) (images[i].IsEmpty() ? beyond[i] : shown[i]) = middles[i];
  }
  return S_OK;
}

// Moves each position by `distance`, but not beyond the first edge of the map.
static HRESULT MoveWithinMap(std::span<WKSPoint> places, NumberPair distance, ISpatialReference* degrees,
                             ISpatialReference* map) {
  constexpr std::size_t steps = 36;
  std::vector<WKSPoint> passed;
  for (const WKSPoint& place : places)
    for (std::size_t step = 0; step <= steps; ++step) {
      const double part = static_cast<double>(step) / steps;
      passed.push_back({place.x + distance.x * part, place.y + distance.y * part});
    }
  std::vector<WKSPoint> images = passed, beyond;
  RETURN_IF_FAILED(Project(images, degrees, map));
  for (std::size_t i = 0; i < places.size(); ++i) {
    const std::size_t start = i * (steps + 1);
    std::size_t last = 0;
    while (last < steps && !images[start + last + 1].IsEmpty()) ++last;
    places[i] = passed[start + last];
    beyond.push_back(passed[start + std::min(last + 1, steps)]);
  }
  return ApproachEdge(places, std::move(beyond), MiddleInDegrees, degrees, map);
}

// Azimuthal projections show the whole world except the antipode of their centre, which becomes the outline of the map.
// Returns the latitude of that point, on the meridian opposite to the central one; empty for other maps, and if it is a
// pole.
static std::optional<double> FindOpposite(double middle, ISpatialReference* degrees, ISpatialReference* map) {
  constexpr int halvings = 20;  // from one degree to ten centimetres
  const auto distance = [](const WKSPoint& a, const WKSPoint& b) { return std::hypot(a.x - b.x, a.y - b.y); };
  std::vector<WKSPoint> east, west;
  for (double y = 1 - pole; y < pole; ++y) {
    east.push_back({middle + farthestEast, y});
    west.push_back({middle - farthestEast, y});
  }
  if (Failed(Project(east, degrees, map)) || Failed(Project(west, degrees, map))) return {};
  // Near the antipode, neighbouring positions are far apart on the map.
  std::size_t widest = 0, joined = 0;
  double jump = 0;
  for (std::size_t i = 0; i + 1 < east.size(); ++i) {
    const double step = distance(east[i], east[i + 1]);
    joined += distance(east[i], west[i]) < step / 1000;  // the map is not cut open here
    if (step > jump) {
      jump = step;
      widest = i;
    }
  }
  if (joined < east.size() / 2) return {};  // cut open, so it is not azimuthal
  const auto missing = std::ranges::find_if(east, [](const WKSPoint& image) { return image.IsEmpty(); });
  if (missing != east.end()) return static_cast<double>(missing - east.begin()) + 1 - pole;  // the antipode
  double south = static_cast<double>(widest) + 1 - pole, north = south + 1;
  WKSPoint southImage = east[widest], northImage = east[widest + 1];
  for (int i = 0; i < halvings; ++i) {
    const double y = std::midpoint(south, north);
    WKSPoint image{middle + farthestEast, y};
    if (Failed(Project({&image, 1}, degrees, map))) return {};
    if (image.IsEmpty()) return y;
    const bool isSouth = distance(southImage, image) > distance(image, northImage);
    (isSouth ? north : south) = y;
    (isSouth ? northImage : southImage) = image;
  }
  return distance(southImage, northImage) > jump / 2 ? std::optional(south) : std::nullopt;
}

// Changes a side of the area so that it avoids a position on it, by a half circle through the inside of the area.
// The sides run in opposite directions: `north` is 1 for one that runs northwards, else -1.
static void GoAround(std::vector<WKSPoint>& side, WKSPoint place, double middle) {
  constexpr double radius = 0.7;  // in degrees; on an ellipsoid, the shortest paths to the antipode end this far apart
  constexpr int steps = 360;
  const double north = side.front().y < side.back().y ? 1 : -1, inwards = place.x > middle ? -1 : 1;
  std::erase_if(side, [&](const WKSPoint& point) { return std::fabs(point.y - place.y) <= radius; });
  std::vector<WKSPoint> halfCircle;
  for (int step = 0; step <= steps; ++step) {
    const double angle = std::numbers::pi * step / steps;
    halfCircle.push_back(
        {place.x + inwards * radius * std::sin(angle) / std::cos(place.y * std::numbers::pi / halfTurn),
         place.y - north * radius * std::cos(angle)});
  }
  const auto next = std::ranges::find_if(side, [&](const WKSPoint& point) { return (point.y - place.y) * north > 0; });
  side.insert(next, halfCircle.begin(), halfCircle.end());
}

ComPtr<ISpatialReference> GeographicSystemOf(ISpatialReference* map) {
  thread_local std::map<ISpatialReference*, ComPtr<ISpatialReference>> known;
  const auto [entry, isNew] = known.try_emplace(HorizontalPartOf(map).Get());
  if (isNew) {
    const std::unique_ptr<OGRSpatialReference> degrees(OgrReference(map)->CloneGeogCS());
    entry->second = MakeSpatialReference(degrees.get());
  }
  return entry->second;
}

// Traces the area from south to north, and on each parallel from the central meridian to both sides.
HRESULT MapReach::TraceArea(ISpatialReference* map) {
  constexpr std::size_t rows = 1440;
  m_map = map;
  m_degrees = GeographicSystemOf(map);
  if (!m_degrees) return E_FAIL;
  const double middle = MiddleOf(map, m_degrees);
  std::vector<WKSPoint> meridian;
  for (double y = 1 - pole; y < pole; ++y) meridian.push_back({middle, y});
  std::vector<WKSPoint> images = meridian;
  RETURN_IF_FAILED(Project(images, m_degrees, map));
  const auto first = std::ranges::find_if(images, [](const WKSPoint& image) { return !image.IsEmpty(); });
  if (first == images.end()) return E_FAIL;
  WKSPoint south = meridian[static_cast<std::size_t>(first - images.begin())], north = south;
  RETURN_IF_FAILED(MoveWithinMap({&south, 1}, {0, -pole - south.y}, m_degrees, map));
  RETURN_IF_FAILED(MoveWithinMap({&north, 1}, {0, pole - north.y}, m_degrees, map));
  m_middle = {middle, std::midpoint(south.y, north.y)};

  std::vector<WKSPoint> east;  // rows are denser towards the ends of a round map
  for (std::size_t row = 0; row <= rows; ++row)
    east.push_back(
        {middle, m_middle.y - (north.y - south.y) / 2 * std::cos(std::numbers::pi * static_cast<double>(row) / rows)});
  std::vector<WKSPoint> west(east.rbegin(), east.rend());
  RETURN_IF_FAILED(MoveWithinMap(east, {farthestEast, 0}, m_degrees, map));
  RETURN_IF_FAILED(MoveWithinMap(west, {-farthestEast, 0}, m_degrees, map));
  if (const std::optional<double> opposite = FindOpposite(middle, m_degrees, map)) {
    GoAround(east, {middle + farthestEast, *opposite}, middle);
    GoAround(west, {middle - farthestEast, *opposite}, middle);
  }
  east.insert(east.end(), west.begin(), west.end());
  m_area = UniteAreas(MakePolygon(east, m_degrees));
  return m_area ? S_OK : E_FAIL;
}

const MapReach* MapReach::Of(ISpatialReference* map) {
  static std::mutex mutex;
  static std::map<ISpatialReference*, MapReach> known;  // equal spatial references are the same object
  const ComPtr<ISpatialReference> flat = HorizontalPartOf(map);
  if (!IsProjected(flat)) return nullptr;
  const std::lock_guard lock(mutex);
  const auto [entry, isNew] = known.try_emplace(flat.Get());
  MapReach& reach = entry->second;
  if (isNew && Failed(reach.TraceArea(flat))) reach.m_area = nullptr;
  return reach.m_area ? &reach : nullptr;
}

HRESULT MapReach::ProjectToMap(std::span<WKSPoint> places) const {
  const std::vector<WKSPoint> degrees(places.begin(), places.end());
  RETURN_IF_FAILED(Project(places, m_degrees, m_map));
  std::vector<std::size_t> missing;
  std::vector<WKSPoint> outside;
  for (std::size_t i = 0; i < degrees.size(); ++i)
    if (places[i].IsEmpty()) {
      missing.push_back(i);
      outside.push_back(degrees[i]);
    }
  if (missing.empty()) return S_OK;
  std::vector<WKSPoint> shown(missing.size(), m_middle);
  RETURN_IF_FAILED(ApproachEdge(shown, std::move(outside), MiddleOnGround, m_degrees, m_map));
  RETURN_IF_FAILED(Project(shown, m_degrees, m_map));
  for (std::size_t i = 0; i < missing.size(); ++i) places[missing[i]] = shown[i];
  return S_OK;
}

}  // namespace tovi
