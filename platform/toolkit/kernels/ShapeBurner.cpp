/*
 * Burns a shape into one block: the geometry type selects either the path for points and lines or
 * the one for areas. Positions are computed on the whole grid and only then shifted to the block's
 * corner, so that adjacent blocks agree about a shape that crosses them. Points and lines end in
 * BurnPixel, which drops positions outside the block and resolves overlaps, while areas are filled
 * in runs. Both paths share the mask of band 0: a pixel that is valid there counts as burned
 * before.
 */
#include "platform/toolkit/kernels/ShapeBurner.h"

#include <ogr_geometry.h>

#include "platform/host/geometry/PolygonRasterizer.h"
#include "platform/host/geometry/Shape.h"

namespace tovi {

// Calls `use` for each part of a collection, or for the geometry itself if it is not one.
template <class Use>
static void ForEachPart(const OGRGeometry& geometry, Use&& use) {
  // Only one level is opened: a collection inside a collection reaches `use` as it is.
  if (!OGR_GT_IsSubClassOf(geometry.getGeometryType(), wkbGeometryCollection)) return use(geometry);
  for (const OGRGeometry* part : *geometry.toGeometryCollection()) use(*part);
}

static WKSPoint VertexOf(const OGRSimpleCurve& line, int index) { return {line.getX(index), line.getY(index)}; }

static bool IsFinite(WKSPoint point) { return std::isfinite(point.x) && std::isfinite(point.y); }

// A vertex with invalid coordinates counts as a gap, too.
static bool IsClosed(const OGRLinearRing& ring) {
  const int count = ring.getNumPoints();
  for (int i = 0; i < count; ++i)
    if (!IsFinite(VertexOf(ring, i))) return false;
  // An empty ring counts as closed, and is tested first because it has no vertices to compare. The
  // comparison is exact, without a tolerance.
  return count == 0 || (ring.getX(0) == ring.getX(count - 1) && ring.getY(0) == ring.getY(count - 1));
}

static bool AreRingsClosed(const OGRGeometry& area) {
  bool areClosed = true;
  // Holes are tested like outer rings, so a single open ring makes the whole polygon unusable.
  ForEachPart(area, [&](const OGRGeometry& part) {
    for (const OGRLinearRing* ring : *part.toPolygon()) areClosed = areClosed && IsClosed(*ring);
  });
  return areClosed;
}

// Clamps before the cast, since converting a double beyond the integer range is undefined. With
// 256 cells, -3 becomes 0 and 1e12 becomes 256.
static std::int32_t Limit(double cell, std::int32_t cells) {
  return static_cast<std::int32_t>(std::clamp<double>(cell, 0, cells));
}

// With xmin = 100, cells of 10 and a block at column 4, x = 157 gives floor(5.7) - 4 = 1.
double ShapeBurner::ColumnOf(double x) const {
  return std::floor((x - m_grid.extent.xmin) / m_grid.CellWidth()) - static_cast<double>(m_column);
}
// Rows count downwards from ymax, so a point on the edge between two rows belongs to the lower
// one.
double ShapeBurner::RowOf(double y) const {
  return std::floor((m_grid.extent.ymax - y) / m_grid.CellHeight()) - static_cast<double>(m_row);
}

void ShapeBurner::BurnPixel(double column, double row, double value) {
  // The condition is negated so that NaN is rejected, too. It must precede the casts below.
  if (!(column >= 0 && row >= 0 && column < m_block.Width() && row < m_block.Height())) return;
  const std::int64_t at = static_cast<std::int64_t>(row) * m_block.Width() + static_cast<std::int64_t>(column);
  BitMask burned = m_block.Mask(0);
  VisitPixelType(m_block.Type(), [&]<class T>(T) {
    T& pixel = m_block.Pixels<T>(0)[at];
    const auto newValue = static_cast<T>(value);
    // An unburned pixel takes the value whatever the method is. Otherwise, burning 5 over 8 leaves
    // 8 with First, and 5 with Last or Smallest.
    if (!burned.IsValid(at) || m_method == toviOverlapLast) pixel = newValue;
    else if (m_method == toviOverlapSmallest) pixel = std::min(pixel, newValue);
    else if (m_method == toviOverlapLargest) pixel = std::max(pixel, newValue);
  });
  // Comes last, because the choice above depends on whether the pixel was valid before.
  burned.SetValid(at);
}

void ShapeBurner::BurnSegment(WKSPoint from, WKSPoint to, double value) {
  if (!IsFinite(from) || !IsFinite(to)) return;
  const bool isFlat = std::fabs(to.x - from.x) >= std::fabs(to.y - from.y);
  if (isFlat ? from.x > to.x : from.y > to.y) std::swap(from, to);
  if (isFlat) BurnFlatSegment(from, to, value);
  else BurnSteepSegment(from, to, value);
}

// Burns one pixel in each column: the one in which the line crosses the column's centre.
void ShapeBurner::BurnFlatSegment(WKSPoint left, WKSPoint right, double value) {
  const double first = ColumnOf(left.x), last = ColumnOf(right.x);
  // This also catches segments of length zero, for which the slope would be 0 / 0.
  if (first == last) return BurnPixel(first, RowOf((left.y + right.y) / 2), value);
  const double slope = (right.y - left.y) / (right.x - left.x);
  const std::int32_t end = Limit(last + 1, m_block.Width());
  for (std::int32_t column = Limit(first, m_block.Width()); column < end; ++column) {
    // The centre of an end column may lie beyond the segment, which is then extended by up to half
    // a cell. From x = 0.9 to 2.1 with cells of 1, the centres are 0.5, 1.5 and 2.5.
    const double x = m_grid.extent.xmin + (static_cast<double>(m_column + column) + 0.5) * m_grid.CellWidth();
    BurnPixel(column, RowOf(left.y + slope * (x - left.x)), value);
  }
}

// Burns one pixel in each row: the one in which the line crosses the row's centre.
void ShapeBurner::BurnSteepSegment(WKSPoint lower, WKSPoint upper, double value) {
  // The upper point has the smaller row, so the loop runs from it down to the lower one.
  const double first = RowOf(upper.y), last = RowOf(lower.y);
  if (first == last) return BurnPixel(ColumnOf((lower.x + upper.x) / 2), first, value);
  const double slope = (upper.x - lower.x) / (upper.y - lower.y);
  const std::int32_t end = Limit(last + 1, m_block.Height());
  for (std::int32_t row = Limit(first, m_block.Height()); row < end; ++row) {
    const double y = m_grid.extent.ymax - (static_cast<double>(m_row + row) + 0.5) * m_grid.CellHeight();
    BurnPixel(ColumnOf(lower.x + slope * (y - lower.y)), row, value);
  }
}

void ShapeBurner::BurnArea(IGeometry* polygon, double value) {
  const PolygonRasterizer area(polygon);
  const std::int32_t width = m_block.Width();
  BitMask burned = m_block.Mask(0);
  VisitPixelType(m_block.Type(), [&]<class T>(T) {
    T* const pixels = m_block.Pixels<T>(0);
    const auto fill = [&](std::int32_t row, std::int32_t first, std::int32_t end) {
      std::fill_n(pixels + std::int64_t{row} * width + first, end - first, static_cast<T>(value));
      burned.SetValid(first, row, end - first, /*height=*/1);
    };
    // The callback gets runs whose `end` is exclusive. They ignore the overlap method.
    area.ForEachRun(m_grid, m_column, m_row, width, m_block.Height(), fill);
  });
}

HRESULT ShapeBurner::BurnPointsOrLines(IGeometry* shape, double value) {
  ComPtr<IEnvelope> envelope;
  RETURN_IF_FAILED(shape->get_Envelope(&envelope));
  const WKSEnvelope bounds = CoordsOf(envelope);
  // A line may burn a pixel beside its end, so the window includes one column on each side of the block.
  const double cell = m_grid.CellWidth(), left = m_grid.extent.xmin + static_cast<double>(m_column - 1) * cell;
  // For a block of 256 columns at column 512, the window covers the columns 511 to 768.
  const WKSEnvelope window{left, bounds.ymin, left + (m_block.Width() + 2) * cell, bounds.ymax};
  for (const double turn : FullTurnShiftsOnto(window, m_grid.reference, bounds.xmin, bounds.xmax)) {
    const auto vertices = OgrGeometry(turn == 0 ? ComPtr<IGeometry>(shape) : MoveShape(shape, {turn, 0}));
    ForEachPart(*vertices, [&](const OGRGeometry& part) {
      if (part.IsEmpty()) return;
      // Flattening the type removes the Z and M flags, so that points with heights are recognised.
      if (wkbFlatten(part.getGeometryType()) == wkbPoint)
        return BurnPoint({part.toPoint()->getX(), part.toPoint()->getY()}, value);
      const OGRSimpleCurve& line = *part.toSimpleCurve();
      for (int i = 1; i < line.getNumPoints(); ++i) BurnSegment(VertexOf(line, i - 1), VertexOf(line, i), value);
    });
  }
  return S_OK;
}

HRESULT ShapeBurner::RasterizeGeometry(IGeometry* shape, double value) {
  if (!shape) return E_POINTER;
  toviGeometryType type = toviGeometryNull;
  RETURN_IF_FAILED(shape->get_GeometryType(&type));
  switch (type) {
    case toviGeometryPoint:
    case toviGeometryMultipoint:
    case toviGeometryPolyline: return BurnPointsOrLines(shape, value);
    case toviGeometryPolygon:
      // Tested before anything is burned, so the block stays unchanged. S_FALSE passes SUCCEEDED,
      // so a caller must compare it explicitly to notice the refusal.
      if (!AreRingsClosed(*OgrGeometry(shape))) return S_FALSE;
      BurnArea(shape, value);
      return S_OK;
    default: return E_NOTIMPL;
  }
}

}  // namespace tovi
