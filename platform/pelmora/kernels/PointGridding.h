// Pixels out of scattered points.
#pragma once

#include "platform/host/geometry/Grid.h"
#include "platform/host/pixels/PixelBlock.h"
#include "platform/pelmora/kernels/Triangulation.h"

namespace tovi {

enum toviInterpolationMethod : std::int32_t {
  toviInterpolateNearest = 0,          // the value of the nearest point
  toviInterpolateLinear = 2,           // on a surface of triangles
  toviInterpolateNaturalNeighbor = 3,  // the same points, weighted by the borders that the pixel would have with them
  toviInterpolateInverseDistance = 4,  // the mean of the points, weighted by 1 / distance²
  toviInterpolateCellMean = 5,         // of the points in the pixel
  toviInterpolateCellMedian = 8,
};
constexpr bool UsesSurface(toviInterpolationMethod method) {
  return method == toviInterpolateLinear || method == toviInterpolateNaturalNeighbor;
}

// Points that are found by their place.
class PointIndex {
 public:
  PointIndex() = default;
  explicit PointIndex(std::vector<ScatteredPoint> points);  // all with a finite place

  // Gives all points at one place their mean, so that their order does not matter to who takes one of them.
  void ShareValues();

  const std::vector<ScatteredPoint>& Points() const { return m_points; }
  // The positions of all points in a box, and of some around it, ascending.
  void Find(const WKSEnvelope& box, std::vector<std::uint32_t>& out) const;
  // Adds the same in any order.
  void Collect(const WKSEnvelope& box, std::vector<std::uint32_t>& out) const;
  double SideOfBin() const { return m_side; }  // has a few points on average

 private:
  std::int64_t ColumnOf(double x) const;
  std::int64_t RowOf(double y) const;

  std::vector<ScatteredPoint> m_points;
  WKSEnvelope m_extent;
  std::int64_t m_columns = 0, m_rows = 0;  // of bins
  double m_side = 1;                       // of a bin
  std::vector<std::uint32_t> m_first;      // where the points of a bin begin; one more for the end
  std::vector<std::uint32_t> m_order;      // the points, bin by bin
};

// The pixels of a block that begins at (column, row) of the grid, whose coordinates the points have.
struct BlockPlace {
  const Grid& grid;
  std::int64_t column, row;

  // The centre of a pixel, counted from the block's corner. It comes from the whole grid, and so is the same in every
  // block.
  WKSPoint Centre(std::int32_t ofColumn, std::int32_t ofRow) const {
    return {grid.extent.xmin + (static_cast<double>(column + ofColumn) + 0.5) * grid.CellWidth(),
            grid.extent.ymax - (static_cast<double>(row + ofRow) + 0.5) * grid.CellHeight()};
  }

  // The pixel that a point lies in, counted from the block's corner in whole numbers that may be beyond the block, and
  // where it lies there, from 0 at the left and the top to 1. A pixel has its left and upper edge.
  struct Cell {
    double column, row, x, y;
    bool IsIn(std::int32_t width, std::int32_t height) const {
      return column >= 0 && column < width && row >= 0 && row < height;
    }
  };
  Cell CellOf(const ScatteredPoint& point) const {
    const double x = (point.x - grid.extent.xmin) / grid.CellWidth(), wholeX = std::floor(x);
    const double y = (grid.extent.ymax - point.y) / grid.CellHeight(), wholeY = std::floor(y);
    return {wholeX - static_cast<double>(column), wholeY - static_cast<double>(row), x - wholeX, y - wholeY};
  }
};

// The pixels go into the first band: rounded and limited to its type, and invalid where no point or surface is.
//
// By a method without a surface. Only points nearer than the radius count, but for the methods of whole cells. Which
// points a pixel takes, and in which order, does not depend on the block.
HRESULT GridPoints(const PointIndex& points, toviInterpolationMethod method, double radius, const BlockPlace& place,
                   PixelBlock& block);

// The values of a surface at the centres of pixels. Where it lies on another plane than the map, `toPlane` leads there.
using ToPlane = std::function<WKSPoint(const WKSPoint& onMap)>;
HRESULT GridSurface(const Triangulation& surface, toviInterpolationMethod method, const BlockPlace& place,
                    PixelBlock& block, const ToPlane& toPlane = {});

}  // namespace tovi
