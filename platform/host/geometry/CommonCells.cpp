/*
 * Decides from cell sizes, corners and areas alone, without reading pixels, whether two grids or
 * two extents match.
 */
#include "platform/host/geometry/CommonCells.h"

#include "platform/host/geometry/Projecting.h"

namespace tovi {

bool HaveCommonCells(const Grid& a, const Grid& b) {
  constexpr double tolerance = 0.01;  // in cells, for the offset and over the whole of `b`
  const auto fit = [](double cell, double other, std::int32_t count, double distance) {
    const double cells = distance / cell;
    // An error in the cell size adds up over `count` cells: 10.00005 against 10 drifts by 0.005
    // cells over 1000 columns, which passes, but by 0.05 over 10000, which fails.
    return std::fabs(other / cell - 1) * count <= tolerance && std::fabs(cells - std::round(cells)) <= tolerance;
  };
  return !NeedProjecting(a.reference, b.reference) &&
         fit(a.CellWidth(), b.CellWidth(), b.columns, b.extent.xmin - a.extent.xmin) &&
         fit(a.CellHeight(), b.CellHeight(), b.rows, b.extent.ymax - a.extent.ymax);
}

bool ShowSamePlace(const WKSEnvelope& a, const WKSEnvelope& b) {
  const auto area = [](const WKSEnvelope& box) { return box.Width() * box.Height(); };
  return area(Intersection(a, b)) > std::min(area(a), area(b)) / 2;
}

}  // namespace tovi
