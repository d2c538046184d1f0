#include "functions/multidimensional/SwathGrid.h"

#include "platform/host/pixels/PixelRows.h"
#include "platform/parallel/Threads.h"

namespace tovi {

constexpr double polarLatitude = 75;  // beyond this latitude, pixels are searched on a plane that touches the pole
constexpr std::int64_t maximumSample = 1 << 18;  // about so many cells are measured

static double ShorterArc(double difference) { return difference > halfCircle ? wholeCircle - difference : difference; }

static void ExtendRange(std::pair<double, double>& range, const std::vector<double>& numbers) {
  for (const double number : numbers)  // ignores NaN, because comparisons with it are false
    range = {number < range.first ? number : range.first, number > range.second ? number : range.second};
}

// Returns the distance on the ground in degrees, by the haversine formula. NaN if a point is missing.
static double DegreesBetween(const WKSPoint& a, const WKSPoint& b) {
  const double down = std::sin((b.y - a.y) * radians / 2), across = std::sin((b.x - a.x) * radians / 2);
  const double square = down * down + std::cos(a.y * radians) * std::cos(b.y * radians) * across * across;
  return 2 * std::asin(std::fmin(std::sqrt(square), 1)) / radians;
}

static WKSPoint PlaceOf(const CellCoordinates& places, std::int32_t column, std::int32_t row) {
  return {places.Longitude(column, row), places.Latitude(column, row)};
}

// Returns a quantile of the numbers, or 0 if there are none. Reorders them.
static double Quantile(std::vector<double>& numbers, double fraction) {
  if (numbers.empty()) return 0;
  const auto at = numbers.begin() + static_cast<std::ptrdiff_t>(fraction * static_cast<double>(numbers.size() - 1));
  std::ranges::nth_element(numbers, at);
  return *at;
}

// Returns whether a row leads all around the globe: its ends are not much farther apart than neighbouring cells.
static bool IsRowClosed(const CellCoordinates& places, std::int32_t row) {
  constexpr double maximumRatio = 2;
  double turns = 0, widest = 0;
  WKSPoint first, last;
  for (std::int32_t c = 0; c < places.columns; ++c) {
    const WKSPoint at = PlaceOf(places, c, row);
    if (at.IsEmpty()) continue;
    if (first.IsEmpty()) first = last = at;
    turns += LongitudeDifference(last.x, at.x);
    widest = std::max(widest, DegreesBetween(last, at));
    last = at;
  }
  return !first.IsEmpty() && std::fabs(turns + LongitudeDifference(last.x, first.x)) > halfCircle &&
         DegreesBetween(last, first) <= maximumRatio * widest;
}

// Returns whether the left half of a row is adjacent to its right half, see SwathGeometry::foldedRow.
static bool IsRowFolded(const CellCoordinates& places, std::int32_t row) {
  constexpr std::int32_t minimumCount = 16;  // in shorter rows, both halves are always close
  constexpr double maximumRatio = 2, nearlyAll = 0.95;
  std::vector<double> steps, halves;  // distances of neighbours, and of opposite cells in both halves
  for (std::int32_t c = 0; c + 1 < places.columns; ++c) {
    const WKSPoint at = PlaceOf(places, c, row), next = PlaceOf(places, c + 1, row);
    const WKSPoint opposite = PlaceOf(places, places.columns - 1 - c, row);
    if (at.IsEmpty() || next.IsEmpty() || opposite.IsEmpty()) continue;
    steps.push_back(DegreesBetween(at, next));
    halves.push_back(DegreesBetween(at, opposite));
  }
  return std::ssize(steps) >= minimumCount && Quantile(halves, nearlyAll) <= maximumRatio * Quantile(steps, nearlyAll);
}

// Adds up the changes of longitude from cell to cell around four neighbours. The sum is a whole turn if the cells
// surround a pole, and otherwise 0. If the longitude changes by half a turn between two cells, the pole lies between
// them.
static bool IsPoleBetween(const CellCoordinates& places, std::int32_t column, std::int32_t row) {
  constexpr double nearly = 1e-6;
  const std::size_t upper = places.Index(column, row - 1), lower = places.Index(column, row);
  const std::size_t corners[] = {upper - 1, upper, lower, lower - 1};
  double turns = 0;
  int atPole = 0;  // two corners at the pole belong to a row of that latitude, where longitudes have an order
  for (std::size_t i = 0; i < 4; ++i) {
    const std::size_t from = corners[i], to = corners[(i + 1) % 4];
    const double turn = LongitudeDifference(places.longitudes[from], places.longitudes[to]);
    if (std::fabs(turn) > halfCircle - nearly) return true;
    turns += turn;
    if (std::fabs(places.latitudes[from]) > poleLatitude - nearly) ++atPole;
  }
  return std::fabs(turns) > halfCircle || atPole == 1;
}

SwathMeasuring::SwathMeasuring(std::int32_t columns, std::int32_t rows)
    : m_rows(rows),
      m_sampleInterval(static_cast<std::uint64_t>(std::int64_t{columns} * rows / maximumSample + 1)),
      m_columnLongitudes(static_cast<std::size_t>(columns), std::nan("")) {}

// Nearly even coordinates, like the rows of a Gaussian grid, get their mean difference as spacing, so that the grid
// keeps its number of rows. Other coordinates get the smallest difference. The spacing is 0 if a coordinate is
// repeated, because no regular grid has such cells.
void SwathMeasuring::AddAxisCoordinates(const CellCoordinates& places) {
  const auto measure = [&](const std::vector<double>& numbers) {
    constexpr double nearlyEven = 0.9;
    double smallest = numbers.size() > 1 ? std::numeric_limits<double>::max() : 0, sum = 0;
    for (std::size_t i = 1; i < numbers.size(); ++i) {
      const double difference = ShorterArc(std::fabs(numbers[i] - numbers[i - 1]));
      sum += difference;
      if (difference < smallest) smallest = difference;
      if (difference > m_measures.usualDistance) m_measures.usualDistance = difference;
    }
    const double mean = numbers.size() > 1 ? sum / static_cast<double>(numbers.size() - 1) : 0;
    return smallest > nearlyEven * mean ? mean : smallest;
  };
  m_measures.spacing = {measure(places.longitudes), measure(places.latitudes)};
  m_measures.isRectilinear = true;
}

void SwathMeasuring::AddCells(const CellCoordinates& part) {
  const auto add = [](std::vector<double>& all, double difference) {  // ignores neighbours at the same place
    if (difference > 0) all.push_back(difference);
  };
  const std::int32_t end = m_nextRow + part.rows < m_rows ? part.rows - 1 : part.rows;  // the next part adds the last
  for (std::int32_t r = 0; r < end; ++r) {
    double rowLatitude = std::nan("");
    for (std::int32_t c = 0; c < part.columns; ++c) {
      const WKSPoint at = PlaceOf(part, c, r);
      if (at.IsEmpty()) continue;
      double& columnLongitude = m_columnLongitudes[static_cast<std::size_t>(c)];
      if (std::isnan(columnLongitude)) columnLongitude = at.x;
      if (std::isnan(rowLatitude)) rowLatitude = at.y;
      m_largestDeviation = {std::max(m_largestDeviation.x, std::fabs(LongitudeDifference(columnLongitude, at.x))),
                            std::max(m_largestDeviation.y, std::fabs(at.y - rowLatitude))};
      if (at.x >= 0 && at.x < halfCircle) m_firstEast = std::min(m_firstEast, at.x);
      else m_lastWest = std::max(m_lastWest, at.x < 0 ? at.x + wholeCircle : at.x);
      if (r + 1 < part.rows && c + 1 < part.columns && std::fabs(at.y) > polarLatitude &&
          IsPoleBetween(part, c + 1, r + 1))
        ExtendRange(m_latitudeRange, {std::copysign(poleLatitude, at.y)});

      // Selects the measured cells by a hash of their number, because the distances in every n-th column or row may not
      // be typical.
      const auto number = static_cast<std::uint64_t>(std::int64_t{m_nextRow + r} * part.columns + c);
      if ((number * 0x9E3779B97F4A7C15 >> 32) % m_sampleInterval != 0) continue;
      if (c + 1 < part.columns) {
        const WKSPoint next = PlaceOf(part, c + 1, r);
        add(m_distancesAcross, DegreesBetween(at, next));
        add(m_longitudeSteps, std::fabs(LongitudeDifference(at.x, next.x)));
      }
      if (r + 1 < part.rows) {
        const WKSPoint next = PlaceOf(part, c, r + 1);
        add(m_distancesDown, DegreesBetween(at, next));
        add(m_latitudeSteps, std::fabs(next.y - at.y));
      }
    }
    m_rowLatitudes.push_back(rowLatitude);
  }
}

void SwathMeasuring::Add(const CellCoordinates& part) {
  ExtendRange(m_longitudeRange, part.longitudes);
  ExtendRange(m_latitudeRange, part.latitudes);
  if (const std::int32_t middle = m_rows / 2 - m_nextRow; middle >= 0 && middle < part.rows)
    m_measures.isClosedAroundGlobe = IsRowClosed(part, middle);
  m_hasAxisCoordinates = part.hasAxisCoordinates;
  for (const std::int32_t row : {0, part.rows - 1}) {
    const bool isOutermost = m_nextRow + row == 0 || m_nextRow + row == m_rows - 1;
    if (m_hasAxisCoordinates || !isOutermost || !IsRowFolded(part, row)) continue;
    m_measures.foldedRow = m_nextRow + row;
    const double y = part.Latitude(part.columns / 4, row);
    if (std::fabs(y) > polarLatitude)
      ExtendRange(m_latitudeRange, {std::copysign(poleLatitude, y)});  // the pole lies on the fold
  }
  if (m_hasAxisCoordinates) AddAxisCoordinates(part);
  else AddCells(part);
  m_nextRow += part.rows - 1;  // the next part begins with the last row of this one
}

SwathGeometry SwathMeasuring::Result() {
  SwathGeometry measures = m_measures;
  auto [left, right] = m_longitudeRange;
  const auto [bottom, top] = m_latitudeRange;
  if (!m_hasAxisCoordinates) {
    constexpr double median = 0.5, usual = 0.95;  // quantiles
    constexpr double jump = 4;                    // times the usual distance: such cells are not neighbours
    constexpr double straight = 0.01, muchNarrower = 0.9;
    const double across = Quantile(m_distancesAcross, median), down = Quantile(m_distancesDown, median);
    const NumberPair steps{Quantile(m_longitudeSteps, median), Quantile(m_latitudeSteps, median)};
    measures.isRectilinear =
        m_rows > 2 && m_largestDeviation.x < straight * steps.x && m_largestDeviation.y < straight * steps.y;
    // Square cells, about as many as the swath has.
    const double side = across > 0 && down > 0 ? std::sqrt(across * down) : std::max(across, down);
    measures.spacing = measures.isRectilinear ? steps : NumberPair{side, side};
    measures.usualDistance = std::max(Quantile(m_distancesAcross, usual), Quantile(m_distancesDown, usual));
    measures.maximumDistance = jump * measures.usualDistance;
    if (m_firstEast <= m_lastWest && m_lastWest - m_firstEast < muchNarrower * (right - left)) {
      left = m_firstEast;
      right = m_lastWest;
    }
  }
  measures.extent = left <= right && bottom <= top ? WKSEnvelope{left, bottom, right, top} : WKSEnvelope();
  return measures;
}

CellCoordinates SwathMeasuring::AxisCoordinates() const {
  CellCoordinates axes{static_cast<std::int32_t>(m_columnLongitudes.size()), m_rows, /*hasAxisCoordinates=*/true,
                       m_columnLongitudes, m_rowLatitudes};
  UnwrapLongitudes(axes.longitudes);
  return axes;
}

bool SurroundsPole(const CellCoordinates& places) {
  if (IsRowClosed(places, places.rows / 2)) return true;
  if (places.hasAxisCoordinates) return false;
  for (std::int32_t r = 1; r < places.rows; ++r)
    for (std::int32_t c = 1; c < places.columns; ++c)
      if (IsPoleBetween(places, c, r)) return true;
  return false;
}

// ---- points

std::vector<ScatteredPoint> PointsIn(const WKSEnvelope& box, std::span<const SwathPart> parts,
                                     const WKSEnvelope& extent, double margin, bool hasGaps) {
  std::vector<ScatteredPoint> points;
  const auto add = [&](const ScatteredPoint& point) {
    if (point.x >= box.xmin && point.x <= box.xmax) points.push_back(point);
  };
  const auto repeat = [&](const ScatteredPoint& point) {
    if (point.x > extent.xmin - margin && point.x < extent.xmax + margin) add(point);
  };
  for (const SwathPart& part : parts)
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

std::vector<ScatteredPoint> PointsOf(const CellCoordinates& places, const std::vector<double>& values) {
  std::vector<ScatteredPoint> points;
  for (std::int32_t r = 0; r < places.rows; ++r)
    for (std::int32_t c = 0; c < places.columns; ++c) {
      const ScatteredPoint point{places.Longitude(c, r), places.Latitude(c, r), values[places.Index(c, r)]};
      if (std::isfinite(point.x + point.y) && !std::isnan(point.z)) points.push_back(point);
    }
  return points;
}

// Shifts the longitudes by whole turns, so that they begin behind the widest gap, which is outside the swath.
std::vector<ScatteredPoint> MakeLongitudesContinuous(std::vector<ScatteredPoint> points) {
  constexpr int bins = 720;
  constexpr double binsOfDegree = bins / wholeCircle;
  std::array<bool, bins> isUsed{};
  const auto binOf = [](double x) { return (static_cast<int>(std::floor(x * binsOfDegree)) % bins + bins) % bins; };
  for (const ScatteredPoint& point : points) isUsed[static_cast<std::size_t>(binOf(point.x))] = true;
  int begin = -1, widest = 0, gap = 0;
  for (int i = 0; i < 2 * bins; ++i) {  // twice around, because a gap may include the first bin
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
  if (begin < 0) return points;  // the swath leads all around the globe
  const double first = begin / binsOfDegree;
  for (ScatteredPoint& point : points) point.x -= wholeCircle * std::floor((point.x - first) / wholeCircle);
  return points;
}

// ---- blocks

namespace {

// Four neighbouring cells in two rows.
struct Corners {
  std::array<ScatteredPoint, 4> at;

  // Makes the longitudes continuous if the cells lie on both sides of the date line. Returns false if a cell has no
  // place or no value.
  bool MakeContinuous() {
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

  // Finds the position of a point between the corners, by solving x = x0 + u·ex + v·fx + u·v·gx, and the same for y.
  // Returns false if the point is outside.
  bool Find(double x, double y, double& across, double& down) const {
    constexpr double onEdge = 1e-9;  // a point on an edge belongs to the cells on both sides, so that none is left out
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

// Rows of a block that are searched on the same plane. This is the map or, near a pole, a plane that touches the pole,
// because cells around a pole have no order on the map.
struct PixelsOfPlane {
  BlockPlace place;
  std::int32_t width, top, bottom;
  double pole = 0;                        // latitude of the pole; 0 for the map
  std::vector<WKSPoint> directions = {};  // from the pole to each column
  std::vector<double> distances = {};     // from the pole to each row

  void Find(const Corners& onMap, const WKSEnvelope& extent,
            FunctionRef<void(const PositionBetweenCells&, const std::array<double, 4>& values)> onPixel) const {
    if (pole == 0) return FindOn(onMap, extent, onPixel);
    const double side = std::copysign(1, pole);
    if (std::max(extent.ymin * side, extent.ymax * side) < polarLatitude - widestCell) return;
    Corners corners = onMap;
    double nearest = std::numeric_limits<double>::infinity(), farthest = 0;
    for (ScatteredPoint& corner : corners.at) {
      const double fromPole = poleLatitude - side * corner.y;
      const WKSPoint onPlane = ToPolarPlane({corner.x, corner.y}, fromPole);
      nearest = std::min(nearest, fromPole);
      farthest = std::max(farthest, fromPole);
      corner.x = onPlane.x;
      corner.y = onPlane.y;
    }
    // An edge can pass nearer to the pole than both of its corners.
    const bool isAround = extent.Width() > halfCircle / 2;
    nearest = isAround ? 0 : nearest * std::cos(extent.Width() * radians / 2);
    const double inner = side * (poleLatitude - nearest), outer = side * (poleLatitude - farthest);
    FindOn(corners,
           {isAround ? -halfCircle : extent.xmin, std::min(inner, outer), isAround ? halfCircle : extent.xmax,
            std::max(inner, outer)},
           onPixel);
  }

 private:
  static constexpr double widestCell = 30;  // in degrees

  // `extent` is on the map, and `corners` are on the plane.
  void FindOn(const Corners& corners, const WKSEnvelope& extent,
              FunctionRef<void(const PositionBetweenCells&, const std::array<double, 4>& values)> onPixel) const {
    constexpr double margin = 1e-3;  // in pixels, so that every block tests the pixels on an edge
    const double cellWidth = place.grid.CellWidth(), cellHeight = place.grid.CellHeight();
    const WKSPoint first = place.Centre(0, top);
    const auto limit = [](double pixel, std::int32_t count) {
      return static_cast<std::int32_t>(std::clamp(pixel, 0.0, static_cast<double>(count)));
    };
    const std::int32_t upper = limit(std::floor((first.y - extent.ymax) / cellHeight - margin), bottom - top);
    const std::int32_t lower = limit(std::ceil((first.y - extent.ymin) / cellHeight) + 1, bottom - top);
    if (upper == lower) return;
    for (const double turn : {0.0, wholeCircle, -wholeCircle}) {
      const std::int32_t left = limit(std::floor((extent.xmin + turn - first.x) / cellWidth - margin), width);
      const std::int32_t right = limit(std::ceil((extent.xmax + turn - first.x) / cellWidth) + 1, width);
      for (std::int32_t r = top + upper; r < top + lower; ++r)
        for (std::int32_t c = left; c < right; ++c) {
          PositionBetweenCells found{c, r, 0, 0};
          const WKSPoint at = PlaceOfPixel(c, r, turn);
          if (corners.Find(at.x, at.y, found.across, found.down))
            onPixel(found, {corners.at[0].z, corners.at[1].z, corners.at[2].z, corners.at[3].z});
        }
    }
  }
  WKSPoint PlaceOfPixel(std::int32_t column, std::int32_t row, double turn) const {
    if (pole == 0) return {place.Centre(column, row).x - turn, place.Centre(column, row).y};
    const WKSPoint& direction = directions[static_cast<std::size_t>(column)];
    const double distance = distances[static_cast<std::size_t>(row - top)];
    return {direction.x * distance, direction.y * distance};
  }
};

std::vector<PixelsOfPlane> PlanesOf(const BlockPlace& place, std::int32_t width, std::int32_t top, std::int32_t bottom,
                                    bool hasPoles) {
  const auto rowsAbove = [&](double latitude) {
    std::int32_t row = top;
    while (row < bottom && place.Centre(0, row).y > latitude) ++row;
    return row;
  };
  const std::int32_t north = hasPoles ? rowsAbove(polarLatitude) : top,
                     south = hasPoles ? rowsAbove(-polarLatitude) : bottom;
  std::vector<PixelsOfPlane> planes;
  const auto add = [&](std::int32_t first, std::int32_t end, double pole) {
    if (first >= end) return;
    PixelsOfPlane& plane = planes.emplace_back(PixelsOfPlane{place, width, first, end, pole});
    if (pole == 0) return;
    for (std::int32_t c = 0; c < width; ++c)  // at 90 degrees from the pole, the distance on the plane is 1
      plane.directions.push_back(ToPolarPlane({place.Centre(c, 0).x, 0}, poleLatitude));
    for (std::int32_t r = first; r < end; ++r) {
      const double y = place.Centre(0, r).y;
      plane.distances.push_back(std::fabs(y) > poleLatitude ? std::nan("")
                                                            : ToPolarPlane({0, 0}, std::fabs(pole - y)).x);
    }
  };
  add(top, north, poleLatitude);
  add(north, south, 0);
  add(south, bottom, -poleLatitude);
  return planes;
}

}  // namespace

HRESULT FindBetweenCells(std::span<const SwathPart> parts, const SwathGeometry& measures, const BlockPlace& place,
                         std::int32_t width, std::int32_t top, std::int32_t bottom,
                         FunctionRef<void(const PositionBetweenCells&, const std::array<double, 4>& values)> onPixel) {
  const std::vector<PixelsOfPlane> planes = PlanesOf(place, width, top, bottom, !measures.isRectilinear);
  for (const SwathPart& part : parts) {
    const CellCoordinates& places = *part.places;
    const SwathWindow& window = part.window;
    if (IsCancelled()) return E_CANCELLED;
    const auto cell = [&](std::int32_t column, std::int32_t row) {
      return ScatteredPoint{places.Longitude(column, row), places.Latitude(column, row), part.Value(column, row)};
    };
    const auto add = [&](Corners corners) {
      if (!corners.MakeContinuous()) return;
      const WKSEnvelope extent = corners.Extent();
      const double longitudeScale = std::cos(std::max(std::fabs(extent.ymin), std::fabs(extent.ymax)) * radians);
      if (!(extent.Height() <= measures.maximumDistance && extent.Width() * longitudeScale <= measures.maximumDistance))
        return;
      for (const PixelsOfPlane& plane : planes) plane.Find(corners, extent, onPixel);
    };
    const std::int32_t end = measures.isClosedAroundGlobe ? places.columns : places.columns - 1;
    const std::int32_t last = places.columns - 1, folded = measures.foldedRow - window.firstRow;
    for (std::int32_t r = window.top; r < window.bottom; ++r)
      for (const auto& [left, right] : window.columns)
        for (std::int32_t c = left; c < std::min(right, end); ++c) {
          const std::int32_t next = c < last ? c + 1 : 0;
          if (r + 1 < places.rows) add({{cell(c, r), cell(next, r), cell(c, r + 1), cell(next, r + 1)}});
          if (r == folded && 2 * c < last) add({{cell(c, r), cell(next, r), cell(last - c, r), cell(last - next, r)}});
        }
  }
  return S_OK;
}

void StoreRows(const std::vector<double>& values, std::int32_t top, PixelBlock& block) {
  BitMask mask = block.Mask(0);
  const std::int64_t first = std::int64_t{top} * block.Width();
  for (std::size_t i = 0; i < values.size(); ++i)
    if (!std::isnan(values[i])) mask.SetValid(first + static_cast<std::int64_t>(i));
  StorePixels(values.data(), block, 0, first, static_cast<std::int64_t>(values.size()), Store::RoundClamp);
}

HRESULT GridSwathCells(std::span<const SwathPart> parts, const SwathGeometry& measures, const BlockPlace& place,
                       PixelBlock& block) {
  const std::int32_t width = block.Width();
  return ParallelRows(block, [&](std::int32_t top, std::int32_t bottom) -> HRESULT {
    const auto count = static_cast<std::size_t>(bottom - top) * static_cast<std::size_t>(width);
    std::vector<double> found(count);
    LoadPixelsOrNaN(block, /*band=*/0, std::int64_t{top} * width, static_cast<std::int64_t>(count), found.data());
    RETURN_IF_FAILED(
        FindBetweenCells(parts, measures, place, width, top, bottom, [&](const auto& at, const auto& values) {
          const double value = at.Blend(values[0], values[1], values[2], values[3]);
          const std::int64_t pixel = std::int64_t{at.row - top} * width + at.column;
          if (!std::isnan(value)) found[static_cast<std::size_t>(pixel)] = value;
        }));
    StoreRows(found, top, block);
    return S_OK;
  });
}

}  // namespace tovi
