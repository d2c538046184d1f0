// Finds the cells of a grid whose centres lie in an area. The rings of a polygon combine by the even-odd rule, so inner
// rings are holes; several polygons are united. A centre on a left or lower border is inside, and on a right or upper
// one outside, so that adjacent areas share no cell.
#pragma once

#include "platform/host/geometry/Projecting.h"

namespace tovi {

// Prepared once for any number of grids and windows. Thread-safe.
class PolygonRasterizer {
 public:
  // `area` is a polygon, an envelope, or a bag of them, in the coordinates of the grids. Longitudes may differ by full
  // turns.
  explicit PolygonRasterizer(IGeometry* area);

  // Calls use(row, first column, end column) for each run of covered cells in a window of the grid, which begins at
  // (column, row). Rows and columns are counted from the window's upper left corner. Whether a cell is covered does not
  // depend on the window. A cell may be reported twice.
  template <class Use>
  void ForEachRun(const Grid& grid, std::int64_t column, std::int64_t row, std::int32_t width, std::int32_t height,
                  Use&& use) const {
    const double left = grid.extent.xmin + static_cast<double>(column) * grid.CellWidth();
    const WKSEnvelope window{left, m_low, left + width * grid.CellWidth(), m_high};
    for (const double shift : FullTurnShiftsOnto(window, grid.reference, m_left, m_right))
      ForEachRun(grid, shift, column, row, width, height, use);
  }

 private:
  struct Edge {
    double low, high;  // y of its ends
    double x, slope;   // x at the lower end, and its change per unit of y
    std::size_t polygon;
  };
  struct Crossing {
    std::size_t polygon;
    double x;
    auto operator<=>(const Crossing&) const = default;
  };

  template <class Use>
  void ForEachRun(const Grid& grid, double shift, std::int64_t column, std::int64_t row, std::int32_t width,
                  std::int32_t height, Use& use) const {
    const double cellWidth = grid.CellWidth(), cellHeight = grid.CellHeight(), origin = grid.extent.xmin - shift;
    const auto columnOf = [&](double x) {  // the first column whose centre is not left of x
      const double first = std::ceil((x - origin) / cellWidth - 0.5) - static_cast<double>(column);
      return static_cast<std::int32_t>(std::clamp(first, 0.0, static_cast<double>(width)));
    };
    std::vector<Crossing> crossings;
    const auto rowOf = [&](double y, double added) {  // the row at y plus `added`, limited to the window
      const double near = std::floor((grid.extent.ymax - y) / cellHeight) + added - static_cast<double>(row);
      return static_cast<std::int32_t>(near > 0 ? std::min<double>(near, height) : 0);
    };
    const std::int32_t endRow = rowOf(m_low, /*added=*/1);
    for (std::int32_t r = rowOf(m_high, /*added=*/0); r < endRow; ++r) {
      FindCrossings(grid.extent.ymax - (static_cast<double>(row + r) + 0.5) * cellHeight, crossings);
      for (std::size_t i = 0; i + 1 < crossings.size(); i += 2)
        if (const std::int32_t first = columnOf(crossings[i].x), end = columnOf(crossings[i + 1].x); first < end)
          use(r, first, end);
    }
  }

  // Finds where borders cross a horizontal line, sorted by polygon, then from left to right.
  void FindCrossings(double y, std::vector<Crossing>& crossings) const;
  std::size_t StripOf(double y) const { return static_cast<std::size_t>((y - m_low) / m_stripHeight); }

  // Edges are grouped by horizontal strips, so that a row tests few more than it crosses.
  std::vector<Edge> m_edges;
  std::vector<std::size_t> m_stripStarts;  // in m_edges, and the end of the last strip
  double m_low = 0, m_high = 0, m_stripHeight = 1;
  double m_left = 0, m_right = 0;  // bounds of the area, like m_low and m_high
};

}  // namespace tovi
