// Rasterises points, lines and areas.
#pragma once

#include "platform/host/geometry/Grid.h"
#include "platform/host/pixels/PixelBlock.h"

namespace tovi {

// Determines which value is kept if a point or a line overlaps a pixel that already has one. Any other number is
// treated as First.
enum toviOverlapMethod : std::int32_t {
  toviOverlapFirst = 0,
  toviOverlapLast = 1,
  toviOverlapSmallest = 2,
  toviOverlapLargest = 3,
};

// Rasterises shapes into the first band of a block of real pixels. Valid pixels are those that have been burned. The
// value of a pixel does not depend on the block.
class ShapeBurner {
 public:
  // The block begins at (column, row) of the grid.
  ShapeBurner(const Grid& grid, std::int64_t column, std::int64_t row, PixelBlock& block, toviOverlapMethod method)
      : m_grid(grid), m_column(column), m_row(row), m_block(block), m_method(method) {}

  // The shape must be in the grid's coordinates, except for full turns of longitude, and the pixel type must be able to
  // hold the value. A point burns the pixel that contains it, and a line burns one pixel in each column or row. A
  // polygon overwrites the pixels whose centres are inside. Returns S_FALSE for a polygon that is not closed, and
  // E_NOTIMPL for other shapes; these have no effect.
  HRESULT RasterizeGeometry(IGeometry* shape, double value);

 private:
  // These return integers relative to the block's corner, which may be far outside the range of an integer type.
  double ColumnOf(double x) const;
  double RowOf(double y) const;

  void BurnPixel(double column, double row, double value);
  void BurnPoint(WKSPoint point, double value) { BurnPixel(ColumnOf(point.x), RowOf(point.y), value); }
  void BurnSegment(WKSPoint from, WKSPoint to, double value);
  void BurnFlatSegment(WKSPoint left, WKSPoint right, double value);
  void BurnSteepSegment(WKSPoint lower, WKSPoint upper, double value);
  void BurnArea(IGeometry* polygon, double value);
  HRESULT BurnPointsOrLines(IGeometry* shape, double value);

  const Grid& m_grid;
  std::int64_t m_column, m_row;
  PixelBlock& m_block;
  toviOverlapMethod m_method;
};

}  // namespace tovi
