/*
 * Interpolates a value for a pixel from the four surrounding points of a coarse grid.
 * NewTiePointGrid checks the sizes and steps once, and GetPixelValueAt relies on that instead of
 * checking indices. Rows and columns go through the same search, Axis::Locate.
 */
#include "platform/radar/TiePointGrid.h"

#include <algorithm>
#include <cmath>

namespace tovi {

std::optional<TiePointGrid> TiePointGrid::NewTiePointGrid(double columnOffset, double rowOffset, double columnStep,
                                                          double rowStep, std::uint64_t gridHeight,
                                                          std::uint64_t gridWidth, std::uint64_t rows,
                                                          std::uint64_t columns, std::string name, std::string unit,
                                                          std::vector<double> values) {
  const std::uint64_t size = values.size();
  // Divides instead of multiplying, because gridWidth * gridHeight could overflow. The test of
  // gridWidth comes first and prevents a division by zero.
  const bool isComplete = gridWidth >= 2 && gridHeight >= 2 && size / gridWidth == gridHeight && size % gridWidth == 0;
  constexpr std::uint64_t maximumPixels = INT64_MAX;
  const bool hasPixels = rows > 0 && columns > 0 && rows <= maximumPixels && columns <= maximumPixels;
  // Written as a negation so that a NaN step is refused too.
  if (!isComplete || !hasPixels || !(columnStep > 0 && rowStep > 0)) return std::nullopt;
  TiePointGrid grid;
  grid.m_across = {columnOffset, columnStep, static_cast<std::int64_t>(gridWidth), static_cast<std::int64_t>(columns)};
  grid.m_down = {rowOffset, rowStep, static_cast<std::int64_t>(gridHeight), static_cast<std::int64_t>(rows)};
  grid.m_name = std::move(name);
  grid.m_unit = std::move(unit);
  grid.m_values = std::move(values);
  return grid;
}

// With offset 0.5, step 10 and 4 points, pixel 12 has its centre at 12.5 and place 1.2: point 1,
// fraction 0.2. Pixel 37 is clamped to place 3, which becomes point 2 with fraction 1, so that a
// next point always exists.
std::int64_t TiePointGrid::Axis::Locate(std::int64_t pixel, double& fraction) const {
  const double centre = static_cast<double>(std::clamp<std::int64_t>(pixel, 0, pixels - 1)) + 0.5;
  const double place = std::clamp((centre - offset) / step, 0.0, static_cast<double>(points - 1));
  const std::int64_t before = std::min(static_cast<std::int64_t>(place), points - 2);
  fraction = place - static_cast<double>(before);
  return before;
}

double TiePointGrid::GetPixelValueAt(std::int64_t row, std::int64_t column) const {
  double s = 0, t = 0;
  const std::int64_t y = m_down.Locate(row, t), x = m_across.Locate(column, s);
  const double* first = &m_values[static_cast<std::size_t>(y * m_across.points + x)];
  const double* second = first + m_across.points;
  return std::lerp(std::lerp(first[0], first[1], s), std::lerp(second[0], second[1], s), t);
}

}  // namespace tovi
