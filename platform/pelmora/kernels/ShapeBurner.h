// Points, lines and areas as pixels.
#pragma once

#include "platform/host/geometry/Grid.h"
#include "platform/host/pixels/PixelBlock.h"

namespace tovi {

// Which value stays where a point or a line meets a pixel that is burned already. Any other number counts as the first.
enum toviOverlapMethod : std::int32_t {
  toviOverlapFirst = 0,
  toviOverlapLast = 1,
  toviOverlapSmallest = 2,
  toviOverlapLargest = 3,
};

// Burns shapes into the first band of a block of real pixels, whose valid pixels are those that are burned. A pixel
// gets the same value whatever block it lies in.
class ShapeBurner {
 public:
  // The block begins at (column, row) of the grid.
  ShapeBurner(const Grid& grid, std::int64_t column, std::int64_t row, PixelBlock& block, toviOverlapMethod method)
      : m_grid(grid), m_column(column), m_row(row), m_block(block), m_method(method) {}

  // The shape has the grid's coordinates, but for whole turns of longitudes, and the pixel type holds the value. A
  // point burns the pixel that it lies in, a line one pixel in each column or row, a polygon those of
  // PolygonRasterizer, over whatever they held. S_FALSE for a polygon that is not closed, and E_NOTIMPL for other kinds
  // of shapes: they burn nothing.
  HRESULT RasterizeGeometry(IGeometry* shape, double value);

 private:
  // Whole numbers, counted from the block's corner; they may be far beyond the range of an integer.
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
