/*
 * Compares views by the source of their pixels and by their grids, so that cached pixels also
 * serve a view shifted by whole cells. OffsetOf turns two keys into such a shift, and Find
 * combines it with the places of both blocks.
 */
#include "platform/host/rasters/PixelKey.h"

namespace tovi {

constexpr double tolerance = 1e-5;  // in cells

// `begin` and `end` are the edges of another grid with `cells` columns (or rows), measured in cells of this grid.
// Returns the index of its first cell in this grid; empty if their cells do not coincide.
static std::optional<std::int64_t> FirstCell(double begin, double end, std::int32_t cells) {
  constexpr double farthest = 1e15;  // up to here, doubles are exact for whole numbers
  const double first = std::floor(begin + 0.5);
  // Checking both edges also rejects other cell sizes. For 100 cells, edges at 2.000004 and 102
  // give 2, but 2 and 102.5 give nothing. NaN fails both comparisons, so it never reaches the
  // cast.
  const bool fits = std::fabs(begin - first) <= tolerance && std::fabs(end - first - cells) <= tolerance;
  if (!fits || std::fabs(first) > farthest) return std::nullopt;
  return static_cast<std::int64_t>(first);
}

PixelKey::PixelKey(const RasterView& view) : m_view(view) {
  for (const BandOf& band : view.bands) m_bands.emplace_back(band.dataset->About().serial, band.index);
  m_view.bands.clear();
  if (!MovesPixels(view.transform)) m_view.transform = nullptr;
}

bool PixelKey::HasSameSource(const PixelKey& other) const {
  // These references narrow the views to their rules, so the extents stay out of the comparison
  // and are left to OffsetOf.
  const PixelRules &own = m_view, &theirs = other.m_view;
  return m_bands == other.m_bands && own == theirs &&
         IsSameSpatialReference(m_view.grid.reference, other.m_view.grid.reference);
}

std::optional<CellOffset> PixelKey::OffsetOf(const PixelKey& other) const {
  const Grid &own = m_view.grid, &theirs = other.m_view.grid;
  const auto column = FirstCell((theirs.extent.xmin - own.extent.xmin) / own.CellWidth(),
                                (theirs.extent.xmax - own.extent.xmin) / own.CellWidth(), theirs.columns);
  // Rows count downwards from the top edge, so ymax takes the part that xmin has for columns.
  const auto row = FirstCell((own.extent.ymax - theirs.extent.ymax) / own.CellHeight(),
                             (own.extent.ymax - theirs.extent.ymin) / own.CellHeight(), theirs.rows);
  if (!column || !row || !HasSameSource(other)) return std::nullopt;
  return CellOffset{*column, *row};
}

bool PixelKey::operator==(const PixelKey& other) const {
  // The sizes must be compared too, since a smaller grid with the same corner also has the offset
  // 0, 0.
  return m_view.grid.columns == other.m_view.grid.columns && m_view.grid.rows == other.m_view.grid.rows &&
         OffsetOf(other) == CellOffset{0, 0};
}

std::optional<CellOffset> CachedPixels::Find(const CachedPixels& wanted, const PixelBlock& shape) const {
  if (pixels->Type() != shape.Type() || pixels->Bands() != shape.Bands() ||
      pixels->SeriesLength() != shape.SeriesLength())
    return std::nullopt;
  const std::optional<CellOffset> offset = key.OffsetOf(wanted.key);
  if (!offset) return std::nullopt;
  // With an offset of 10, a wanted column of 5 and a cached block starting at 8, left is 7; a
  // shape 20 wide then needs at least 27 cached columns.
  const std::int64_t left = offset->column + wanted.place.column - place.column;
  const std::int64_t top = offset->row + wanted.place.row - place.row;
  const bool isHere =
      left >= 0 && top >= 0 && left + shape.Width() <= pixels->Width() && top + shape.Height() <= pixels->Height();
  return isHere ? std::optional(CellOffset{left, top}) : std::nullopt;
}

}  // namespace tovi
