#include "functions/multidimensional/SwathGrid.h"

#include <algorithm>

#include "platform/host/pixels/PixelRows.h"
#include "platform/parallel/Threads.h"

namespace tovi {
namespace {

double AroundGlobe(double difference) { return difference > halfCircle ? wholeCircle - difference : difference; }

void Widen(std::pair<double, double>& range, const std::vector<double>& numbers) {
  for (const double number : numbers)  // comparisons pass over NaN
    range = {number < range.first ? number : range.first, number > range.second ? number : range.second};
}

}  // namespace

void SwathMeasuring::Differences::Add(double difference) {
  if (!(difference > 0)) return;
  smallest = std::min(smallest, difference);
  largest = std::max(largest, difference);
}

// A repeated coordinate leaves no even grid. Gaussian grids are nearly even, and keep as many rows.
void SwathMeasuring::AddVectors(const CellPlaces& places) {
  const auto measure = [&](const std::vector<double>& numbers) {
    constexpr double nearlyEven = 0.9;
    double smallest = numbers.size() > 1 ? std::numeric_limits<double>::max() : 0, sum = 0;
    for (std::size_t i = 1; i < numbers.size(); ++i) {
      const double difference = AroundGlobe(std::fabs(numbers[i] - numbers[i - 1]));
      sum += difference;
      if (difference < smallest) smallest = difference;
      if (difference > m_ofVectors.widest) m_ofVectors.widest = difference;
    }
    const double mean = numbers.size() > 1 ? sum / static_cast<double>(numbers.size() - 1) : 0;
    return smallest > nearlyEven * mean ? mean : smallest;
  };
  m_ofVectors.spacing = {measure(places.longitudes), measure(places.latitudes)};
}

// Neighbours in a row differ in latitude only by how the grid is turned, so neighbours in a column count as well.
void SwathMeasuring::AddCells(const CellPlaces& part) {
  const auto larger = [](double a, double b) {  // NaN when a neighbour has no place
    a = AroundGlobe(std::fabs(a));
    b = AroundGlobe(std::fabs(b));
    return std::isnan(b) || b > a ? b : a;
  };
  if (m_isFirst)
    m_isRectilinear =
        part.rows >= 3 && part.Longitude(0, 0) == part.Longitude(0, 1) && part.Longitude(0, 0) == part.Longitude(0, 2);
  if (m_isRectilinear) {
    for (std::int32_t c = 1; m_isFirst && c < part.columns; ++c)
      m_across.Add(AroundGlobe(std::fabs(part.Longitude(c, 0) - part.Longitude(c - 1, 0))));
    for (std::int32_t r = 1; r < part.rows; ++r) m_down.Add(std::fabs(part.Latitude(0, r) - part.Latitude(0, r - 1)));
  } else {
    const std::int32_t across = part.columns > 1, down = m_hasRows;  // 0 where there are no neighbours
    for (std::int32_t r = 0; r + down < part.rows; ++r)
      for (std::int32_t c = 0; c + across < part.columns; ++c) {
        const double x = part.Longitude(c, r), y = part.Latitude(c, r);
        m_across.Add(larger(part.Longitude(c + across, r) - x, part.Longitude(c, r + down) - x));
        m_down.Add(larger(part.Latitude(c + across, r) - y, part.Latitude(c, r + down) - y));
      }
  }
}

void SwathMeasuring::Add(const CellPlaces& part) {
  Widen(m_longitudes, part.longitudes);
  Widen(m_latitudes, part.latitudes);
  m_hasVectors = part.hasVectors;
  if (m_hasVectors) AddVectors(part);
  else AddCells(part);
  m_isFirst = false;
}

SwathMeasures SwathMeasuring::Result() const {
  SwathMeasures measures = m_ofVectors;
  if (!m_hasVectors) {
    measures.spacing = {m_across.Typical(), m_down.Typical()};
    measures.widest = std::max(measures.spacing.x, measures.spacing.y);
  }
  const auto [left, right] = m_longitudes;
  const auto [bottom, top] = m_latitudes;
  measures.extent = left <= right && bottom <= top ? WKSEnvelope{left, bottom, right, top} : WKSEnvelope();
  return measures;
}

namespace {

// Whether a row leads all around the globe, with its ends not much farther apart than neighbours.
bool IsRowClosed(const CellPlaces& places, std::int32_t row) {
  constexpr double farthest = 2;
  double turns = 0, widest = 0;
  for (std::int32_t c = 1; c < places.columns; ++c) {
    const double turn = TurnBetween(places.Longitude(c - 1, row), places.Longitude(c, row));
    turns += turn;
    widest = std::max(widest, std::fabs(turn));
  }
  const double last = TurnBetween(places.Longitude(places.columns - 1, row), places.Longitude(0, row));
  return std::fabs(turns + last) > halfCircle && std::fabs(last) <= farthest * widest;
}

// On the way around four neighbours the longitude turns once where they surround a pole, and else not at all. Half a
// turn on one side leads over the pole.
bool IsPoleBetween(const CellPlaces& places, std::int32_t column, std::int32_t row) {
  constexpr double nearly = 1e-6;
  const std::size_t upper = places.Index(column, row - 1), lower = places.Index(column, row);
  const std::size_t corners[] = {upper - 1, upper, lower, lower - 1};
  double turns = 0;
  int atPole = 0;  // two belong to a row of one latitude, where longitudes have an order
  for (std::size_t i = 0; i < 4; ++i) {
    const std::size_t from = corners[i], to = corners[(i + 1) % 4];
    const double turn = TurnBetween(places.longitudes[from], places.longitudes[to]);
    if (std::fabs(turn) > halfCircle - nearly) return true;
    turns += turn;
    if (std::fabs(places.latitudes[from]) > highest - nearly) ++atPole;
  }
  return std::fabs(turns) > halfCircle || atPole == 1;
}

}  // namespace

bool SurroundsPole(const CellPlaces& places) {
  if (IsRowClosed(places, places.rows / 2)) return true;
  if (places.hasVectors) return false;
  for (std::int32_t r = 1; r < places.rows; ++r)
    for (std::int32_t c = 1; c < places.columns; ++c)
      if (IsPoleBetween(places, c, r)) return true;
  return false;
}

// ---- points

std::vector<ScatteredPoint> PointsIn(const WKSEnvelope& box, std::span<const SwathCells> cells,
                                     const WKSEnvelope& extent, double margin, bool hasGaps) {
  std::vector<ScatteredPoint> points;
  const auto add = [&](const ScatteredPoint& point) {
    if (point.x >= box.xmin && point.x <= box.xmax) points.push_back(point);
  };
  const auto repeat = [&](const ScatteredPoint& point) {
    if (point.x > extent.xmin - margin && point.x < extent.xmax + margin) add(point);
  };
  for (const SwathCells& part : cells)
    for (std::int32_t r = part.window.top; r < part.window.bottom; ++r)
      for (const auto& [left, right] : part.window.columns)
        for (std::int32_t c = left; c < right; ++c) {
          const double x = part.places->Longitude(c, r), y = part.places->Latitude(c, r);
          if (!(y >= box.ymin && y <= box.ymax) || !std::isfinite(x)) continue;
          const double z = part.Value(c, r);
          if (std::isnan(z) && !hasGaps) continue;
          add({x, y, z});
          repeat({x - wholeCircle, y, z});
          repeat({x + wholeCircle, y, z});
        }
  return points;
}

std::vector<ScatteredPoint> PointsOf(const CellPlaces& places, const std::vector<double>& values) {
  std::vector<ScatteredPoint> points;
  for (std::int32_t r = 0; r < places.rows; ++r)
    for (std::int32_t c = 0; c < places.columns; ++c) {
      const ScatteredPoint point{places.Longitude(c, r), places.Latitude(c, r), values[places.Index(c, r)]};
      if (std::isfinite(point.x + point.y) && !std::isnan(point.z)) points.push_back(point);
    }
  return points;
}

// The widest gap between longitudes is outside the swath: there they begin.
std::vector<ScatteredPoint> InOnePiece(std::vector<ScatteredPoint> points) {
  constexpr int bins = 720;
  constexpr double binsOfDegree = bins / wholeCircle;
  std::array<bool, bins> isUsed{};
  const auto binOf = [](double x) { return (static_cast<int>(std::floor(x * binsOfDegree)) % bins + bins) % bins; };
  for (const ScatteredPoint& point : points) isUsed[static_cast<std::size_t>(binOf(point.x))] = true;
  int begin = -1, widest = 0, gap = 0;
  for (int i = 0; i < 2 * bins; ++i) {
    if (!isUsed[static_cast<std::size_t>(i % bins)]) {
      ++gap;
      continue;
    }
    if (gap > widest && gap < bins) {
      widest = gap;
      begin = i % bins;
    }
    gap = 0;
  }
  if (begin < 0) return points;  // all around the globe
  const double first = begin / binsOfDegree;
  for (ScatteredPoint& point : points) point.x -= wholeCircle * std::floor((point.x - first) / wholeCircle);
  return points;
}

// ---- blocks

namespace {

// Four neighbouring cells of two rows.
struct Corners {
  std::array<ScatteredPoint, 4> at;

  // Brings them together where they lie on both sides of a meridian. False without four values.
  bool Join() {
    for (ScatteredPoint& corner : at) {
      if (!std::isfinite(corner.x + corner.y) || std::isnan(corner.z)) return false;
      if (corner.x - at[0].x > halfCircle) corner.x -= wholeCircle;
      if (at[0].x - corner.x > halfCircle) corner.x += wholeCircle;
    }
    return true;
  }
  WKSEnvelope Extent() const {
    const auto [left, right] = std::ranges::minmax(at, {}, &ScatteredPoint::x);
    const auto [bottom, top] = std::ranges::minmax(at, {}, &ScatteredPoint::y);
    return {left.x, bottom.y, right.x, top.y};
  }

  // Where the place lies between the corners: x = x0 + u·ex + v·fx + u·v·gx, and y alike. False outside of them.
  bool Find(double x, double y, double& across, double& down) const {
    constexpr double onEdge = 1e-9;  // a place on the edge belongs to both sides, so that none is left out
    const auto& [p0, p1, p2, p3] = at;
    const double hx = x - p0.x, hy = y - p0.y, ex = p1.x - p0.x, ey = p1.y - p0.y, fx = p2.x - p0.x, fy = p2.y - p0.y;
    const double gx = p0.x - p1.x - p2.x + p3.x, gy = p0.y - p1.y - p2.y + p3.y;
    const double a = gx * fy - gy * fx, b = ex * fy - ey * fx + hx * gy - hy * gx, c = hx * ey - hy * ex;
    const double root = std::sqrt(b * b - 4 * a * c);  // a·v² + b·v + c = 0
    const double q = -0.5 * (b + std::copysign(root, b));
    for (const double v : {c / q, q / a}) {
      const double dx = ex + v * gx, dy = ey + v * gy;
      const double u = std::fabs(dx) > std::fabs(dy) ? (hx - v * fx) / dx : (hy - v * fy) / dy;
      across = u;
      down = v;
      if (u >= -onEdge && u <= 1 + onEdge && v >= -onEdge && v <= 1 + onEdge) return true;
    }
    return false;
  }
};

}  // namespace

HRESULT FindBetweenCells(std::span<const SwathCells> cells, const BlockPlace& place, std::int32_t width,
                         std::int32_t top, std::int32_t bottom,
                         FunctionRef<void(const PlaceBetweenCells&, const std::array<double, 4>& values)> take) {
  const double cellWidth = place.grid.CellWidth(), cellHeight = place.grid.CellHeight();
  const WKSPoint first = place.Centre(0, top);
  const auto limit = [](double pixel, std::int32_t count) {
    return static_cast<std::int32_t>(std::clamp(pixel, 0.0, static_cast<double>(count)));
  };
  const auto draw = [&](const Corners& corners, const WKSEnvelope& extent, double turn) {
    constexpr double aside = 1e-3;  // pixels; those on an edge are tried whatever the block begins with
    const std::int32_t left = limit(std::floor((extent.xmin + turn - first.x) / cellWidth - aside), width);
    const std::int32_t right = limit(std::ceil((extent.xmax + turn - first.x) / cellWidth) + 1, width);
    const std::int32_t upper = limit(std::floor((first.y - extent.ymax) / cellHeight - aside), bottom - top);
    const std::int32_t lower = limit(std::ceil((first.y - extent.ymin) / cellHeight) + 1, bottom - top);
    for (std::int32_t r = top + upper; r < top + lower; ++r)
      for (std::int32_t c = left; c < right; ++c) {
        const WKSPoint centre = place.Centre(c, r);
        PlaceBetweenCells found{c, r, 0, 0};
        if (corners.Find(centre.x - turn, centre.y, found.across, found.down))
          take(found, {corners.at[0].z, corners.at[1].z, corners.at[2].z, corners.at[3].z});
      }
  };
  const double north = first.y + cellHeight, south = place.Centre(0, bottom - 1).y - cellHeight;
  for (const SwathCells& part : cells) {
    const CellPlaces& places = *part.places;
    const SwathWindow& window = part.window;
    if (IsCancelled()) return E_CANCELLED;
    const auto cell = [&](std::int32_t column, std::int32_t row) {
      return ScatteredPoint{places.Longitude(column, row), places.Latitude(column, row), part.Value(column, row)};
    };
    for (std::int32_t r = window.top; r < std::min(window.bottom, places.rows - 1); ++r)
      for (const auto& [left, right] : window.columns)
        for (std::int32_t c = left; c < std::min(right, places.columns - 1); ++c) {
          Corners corners{{cell(c, r), cell(c + 1, r), cell(c, r + 1), cell(c + 1, r + 1)}};
          if (!corners.Join()) continue;
          const WKSEnvelope extent = corners.Extent();
          if (!(extent.ymin <= north && extent.ymax >= south)) continue;
          for (const double turn : {0.0, wholeCircle, -wholeCircle}) draw(corners, extent, turn);
        }
  }
  return S_OK;
}

HRESULT GridSwathCells(std::span<const SwathCells> cells, const BlockPlace& place, PixelBlock& block) {
  block.Clear();
  const std::int32_t width = block.Width();
  return ParallelRows(block.Height(), [&](std::int32_t top, std::int32_t bottom) -> HRESULT {
    const auto count = static_cast<std::size_t>(bottom - top) * static_cast<std::size_t>(width);
    std::vector<double> found(count, std::nan(""));
    RETURN_IF_FAILED(FindBetweenCells(cells, place, width, top, bottom, [&](const auto& at, const auto& values) {
      const double value = at.Blend(values[0], values[1], values[2], values[3]);
      const std::int64_t pixel = std::int64_t{at.row - top} * width + at.column;
      if (!std::isnan(value)) found[static_cast<std::size_t>(pixel)] = value;
    }));
    BitMask mask = block.Mask(0);
    const std::int64_t first = std::int64_t{top} * width;
    for (std::size_t i = 0; i < count; ++i)
      if (!std::isnan(found[i])) mask.SetValid(first + static_cast<std::int64_t>(i));
    StorePixels(found.data(), block, 0, first, static_cast<std::int64_t>(count), Store::RoundClamp);
    return S_OK;
  });
}

}  // namespace tovi
