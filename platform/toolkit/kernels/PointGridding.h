// Interpolates scattered points into pixels.
#pragma once

#include "platform/host/geometry/Grid.h"
#include "platform/host/pixels/PixelBlock.h"
#include "platform/toolkit/kernels/Triangulation.h"

namespace tovi {

enum toviInterpolationMethod : std::int32_t {
  toviInterpolateNearest = 0,  // the value of the nearest point
  toviInterpolateLinear = 2,   // on a triangulated surface
  // The same surface, weighted by the borders that the pixel would have with its natural neighbours.
  toviInterpolateNaturalNeighbor = 3,
  toviInterpolateInverseDistance = 4,  // the mean of the points, weighted by 1 / distance²
  toviInterpolateCellMean = 5,         // of the points in the pixel
  toviInterpolateCellMedian = 8,
};
constexpr bool UsesSurface(toviInterpolationMethod method) {
  return method == toviInterpolateLinear || method == toviInterpolateNaturalNeighbor;
}

// Finds points by their location.
class PointIndex {
 public:
  PointIndex() = default;
  explicit PointIndex(std::vector<ScatteredPoint> points);  // coordinates must be finite

  // Assigns the mean value to all points at the same location, so that the result does not depend on their order if
  // only one is used.
  void AverageByLocation();

  const std::vector<ScatteredPoint>& Points() const { return m_points; }
  // Returns the indices of all points in a box, and of some around it, in ascending order.
  void Find(const WKSEnvelope& box, std::vector<std::uint32_t>& out) const;
  // Appends the same indices in any order.
  void Collect(const WKSEnvelope& box, std::vector<std::uint32_t>& out) const;
  double SideOfBin() const { return m_binSide; }  // points are grouped in square bins, with about four in each

 private:
  std::int64_t ColumnOf(double x) const;
  std::int64_t RowOf(double y) const;

  std::vector<ScatteredPoint> m_points;
  WKSEnvelope m_extent;
  std::int64_t m_binColumns = 0, m_binRows = 0;
  double m_binSide = 1;
  std::vector<std::uint32_t> m_firstOfBin;  // indices in m_pointsByBin, and its end
  std::vector<std::uint32_t> m_pointsByBin;
};

// The pixels of a block that begins at (column, row) of the grid. Points are in the grid's coordinates.
struct BlockPlace {
  const Grid& grid;
  std::int64_t column, row;

  // Returns the centre of a pixel, given by its column and row in the block. It is computed from the whole grid, so
  // that it is the same in every block.
  WKSPoint Centre(std::int32_t ofColumn, std::int32_t ofRow) const {
    return {grid.extent.xmin + (static_cast<double>(column + ofColumn) + 0.5) * grid.CellWidth(),
            grid.extent.ymax - (static_cast<double>(row + ofRow) + 0.5) * grid.CellHeight()};
  }

  // The pixel that contains a point: its column and row in the block, as integers that may be outside the block, and
  // the position in the pixel, from 0 at the left and upper edge to 1. A pixel includes its left and upper edge.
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

// These functions fill the first band. Results are rounded and clamped to its type, and invalid if there is no point or
// surface.
//
// For methods without a surface. Points farther away than the radius are ignored, except for CellMean and CellMedian.
// The points for a pixel, and their order, do not depend on the block.
HRESULT GridPoints(const PointIndex& points, toviInterpolationMethod method, double radius, const BlockPlace& place,
                   PixelBlock& block);

// Returns the values of a surface at the centres of the pixels. If the surface is not in map coordinates, `toPlane`
// converts these to its own.
using ToPlane = std::function<WKSPoint(const WKSPoint& onMap)>;
HRESULT GridSurface(const Triangulation& surface, toviInterpolationMethod method, const BlockPlace& place,
                    PixelBlock& block, const ToPlane& toPlane = {});

}  // namespace tovi
