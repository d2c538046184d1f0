/*
 * Places swath cells on a globe of radius 1 and gives each pixel a value from the cells near it.
 * An index of longitudes and latitudes first proposes the cells in a box, then the straight lines
 * between unit vectors decide which are near enough, so meridians that converge at a pole do no
 * harm. Both ways of gridding share this search: one takes the nearest cell, the other a weighted
 * mean. Indexed points and vectors must stay in the same order, because one position addresses
 * both.
 */
#include "functions/multidimensional/SwathGround.h"

#include "platform/parallel/Threads.h"

namespace tovi {

// Returns how many degrees of longitude a path of this length can span if it begins at this latitude.
static double LongitudesWithin(double degrees, double latitude) {
  // A path that reaches the pole can end on any meridian, hence half a circle to either side. The
  // negated comparison sends NaN here, too. Elsewhere the span grows with latitude: 1 degree on
  // the ground covers about 2 degrees of longitude at latitude 60.
  if (!(std::fabs(latitude) + degrees < poleLatitude)) return halfCircle;
  return std::asin(std::sin(degrees * radians) / std::cos(latitude * radians)) / radians;
}

// Returns the squared length of the straight line between points on a globe of radius 1 that are so many degrees apart.
static double SquaredLineOf(double degrees) {
  // Beyond 180 degrees the sine would shrink again, so longer arcs count as 180. For 60 degrees,
  // the line is 2 * sin(30°) = 1.
  const double line = 2 * std::sin(std::min(degrees, halfCircle) * radians / 2);
  return line * line;
}

WKSEnvelope ExpandOnGround(const WKSEnvelope& box, double degrees) {
  // The latitude farther from the equator needs the wider margin, so it determines the margin of
  // the whole box. The result can exceed 180 or 90 degrees.
  const double longitudes = LongitudesWithin(degrees, std::max(std::fabs(box.ymin), std::fabs(box.ymax)));
  return {box.xmin - longitudes, box.ymin - degrees, box.xmax + longitudes, box.ymax + degrees};
}

CellsOnGround::Vector CellsOnGround::ToVector(const WKSPoint& place) {
  const double x = place.x * radians, y = place.y * radians;
  return {std::cos(y) * std::cos(x), std::cos(y) * std::sin(x), std::sin(y)};
}

CellsOnGround::CellsOnGround(std::span<const SwathPart> parts, const SwathGeometry& measures) : m_measures(measures) {
  std::vector<ScatteredPoint> points;
  for (const SwathPart& part : parts)
    for (std::int32_t r = part.window.top; r < part.window.bottom; ++r)
      for (const auto& [left, right] : part.window.columns)
        for (std::int32_t c = left; c < right; ++c) {
          const WKSPoint at{LongitudeDifference(0, part.places->Longitude(c, r)), part.places->Latitude(c, r)};
          if (at.IsEmpty()) continue;
          // A cell without a value stays in as NaN, so that it can still be the nearest one.
          points.push_back({at.x, at.y, part.Value(c, r)});
          m_vectors.push_back(ToVector(at));
        }
  m_points = PointIndex(std::move(points));
}

void CellsOnGround::FindNear(const WKSPoint& place, double degrees, std::vector<NearCell>& out) const {
  const Vector centre = ToVector(place);
  const double maximum = SquaredLineOf(degrees), x = LongitudeDifference(0, place.x);  // x: from -180 to 180
  const WKSEnvelope around = ExpandOnGround({x, place.y, x, place.y}, degrees);
  thread_local std::vector<std::uint32_t> found;  // keeps its memory for the next pixel
  found.clear();
  out.clear();
  // The box may cross the date line, but the index ends there, so the box is also tried one turn
  // to the east and to the west. With 177 to 181, the first pass searches 177 to 180 and the last
  // one -180 to -179.
  for (const double turn : {0.0, wholeCircle, -wholeCircle}) {
    const WKSEnvelope box{std::max(around.xmin + turn, -halfCircle), around.ymin,
                          std::min(around.xmax + turn, halfCircle), around.ymax};
    if (box.xmin <= box.xmax) m_points.Collect(box, found);
  }
  for (const std::uint32_t position : found) {
    const Vector& other = m_vectors[position];
    const double dx = other[0] - centre[0], dy = other[1] - centre[1], dz = other[2] - centre[2];
    // Corners of the box can be farther away than `degrees`, so the distance decides. A cell
    // exactly at the limit is left out.
    if (const double squaredDistance = dx * dx + dy * dy + dz * dz; squaredDistance < maximum)
      out.push_back({position, squaredDistance});
  }
}

// If several cells are equally near, the first one in the swath is used. The search radius doubles until it contains a
// cell.
double CellsOnGround::NearestTo(const WKSPoint& place, std::vector<NearCell>& nearCells) const {
  // Squared distances that differ by less than this factor count as equal. Otherwise rounding
  // would choose between cells that are equally near.
  constexpr double sameDistance = 1 + 1e-9;
  for (double radius = m_measures.spacing.x; radius < 2 * halfCircle; radius *= 2) {
    FindNear(place, radius, nearCells);
    if (nearCells.empty()) continue;
    // Whatever is nearer than a cell inside the radius is inside it as well, so the first radius
    // that finds anything also contains the nearest cell.
    const double limit = std::ranges::min(nearCells, {}, &NearCell::squaredDistance).squaredDistance * sameDistance;
    std::uint32_t first = std::numeric_limits<std::uint32_t>::max();
    for (const auto& [position, squaredDistance] : nearCells)
      if (squaredDistance <= limit) first = std::min(first, position);
    return m_points.Points()[first].z;
  }
  return std::nan("");
}

HRESULT CellsOnGround::GridNearest(std::span<const SwathPart> parts, const BlockPlace& place, PixelBlock& block) const {
  std::vector<SwathPart> numbers(parts.begin(), parts.end());  // cells without a value are neighbours, too
  for (SwathPart& part : numbers) part.values = nullptr;
  const std::int32_t width = block.Width();
  block.Clear();
  return ParallelRows(block, [&](std::int32_t top, std::int32_t bottom) -> HRESULT {
    const auto count = static_cast<std::size_t>(bottom - top) * static_cast<std::size_t>(width);
    // Counted from `top`, as these marks belong to this range of rows alone.
    std::vector<bool> isBetween(count);
    RETURN_IF_FAILED(FindBetweenCells(numbers, m_measures, place, width, top, bottom, [&](const auto& at, const auto&) {
      isBetween[static_cast<std::size_t>(std::int64_t{at.row - top} * width + at.column)] = true;
    }));
    std::vector<double> values(count, std::nan(""));
    std::vector<NearCell> nearCells;
    for (std::size_t i = 0; i < count; ++i) {
      const auto column = static_cast<std::int32_t>(i % static_cast<std::size_t>(width));
      const auto row = top + static_cast<std::int32_t>(i / static_cast<std::size_t>(width));
      if (column == 0 && IsCancelled()) return E_CANCELLED;
      // The value comes from the constructor's parts, not from `numbers`. If it is NaN, the pixel
      // remains without a value; the next nearest cell is not tried.
      if (isBetween[i]) values[i] = NearestTo(place.Centre(column, row), nearCells);
    }
    StoreRows(values, top, block);
    return S_OK;
  });
}

HRESULT CellsOnGround::GridInverseDistance(const BlockPlace& place, PixelBlock& block) const {
  const std::int32_t width = block.Width();
  block.Clear();
  return ParallelRows(block, [&](std::int32_t top, std::int32_t bottom) -> HRESULT {
    std::vector<double> values;
    std::vector<NearCell> nearCells;
    for (std::int32_t row = top; row < bottom; ++row) {
      if (IsCancelled()) return E_CANCELLED;
      for (std::int32_t column = 0; column < width; ++column) {
        constexpr double closest = 0x1p-100;  // a nearer cell is at the pixel's centre, and the pixel takes its value
        double sum = 0, weights = 0, atCentre = std::nan("");
        FindNear(place.Centre(column, row), 2 * m_measures.usualDistance, nearCells);
        // The sum depends on the order, which must be the same in all blocks.
        std::ranges::sort(nearCells, {}, &NearCell::position);
        for (const auto& [position, squaredDistance] : nearCells) {
          const double value = m_points.Points()[position].z;
          if (std::isnan(value)) continue;
          if (squaredDistance < closest && std::isnan(atCentre)) atCentre = value;
          // At distance 0 these terms are not finite, but then `atCentre` replaces the quotient.
          sum += value / squaredDistance;
          weights += 1 / squaredDistance;
        }
        // Values 10 and 20 with squared distances in the ratio 1 to 4 give (10 + 5) / (1 + 0.25) =
        // 12. Without cells in reach, 0 / 0 yields NaN, which means no value.
        values.push_back(std::isnan(atCentre) ? sum / weights : atCentre);
      }
    }
    StoreRows(values, top, block);
    return S_OK;
  });
}

}  // namespace tovi
