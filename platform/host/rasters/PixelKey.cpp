#include "platform/host/rasters/PixelKey.h"

#include <cmath>

#include "platform/host/pixels/PixelRows.h"

namespace tovi {
namespace {

constexpr double tolerance = 1e-5;  // of a cell

// Where `cells` cells of another grid begin, when both their ends lie on borders of this grid's cells, that many apart.
std::optional<std::int64_t> FirstCell(double begin, double end, std::int32_t cells) {
  constexpr double farthest = 1e15;  // doubles still tell whole numbers apart
  const double first = std::floor(begin + 0.5);
  const bool fits = std::fabs(begin - first) <= tolerance && std::fabs(end - first - cells) <= tolerance;
  if (!fits || std::fabs(first) > farthest) return std::nullopt;
  return static_cast<std::int64_t>(first);
}

bool HasSameNoData(const RasterView& a, const RasterView& b, std::int32_t band) {
  double first = 0, second = 0;
  if (NoDataOfBand(a.noData, band, first) != NoDataOfBand(b.noData, band, second)) return false;
  return first == second || (std::isnan(first) && std::isnan(second));
}

}  // namespace

PixelKey::PixelKey(const RasterView& view) : m_view(view) {
  for (const BandOf& band : view.bands) m_bands.emplace_back(band.dataset->About().serial, band.index);
  m_view.bands.clear();
  if (!IsRealTransform(view.transform)) m_view.transform = nullptr;
}

bool PixelKey::HasSameSource(const PixelKey& other) const {
  const RasterView &a = m_view, &b = other.m_view;
  if (m_bands != other.m_bands) return false;
  for (std::size_t band = 0; band < m_bands.size(); ++band)
    if (!HasSameNoData(a, b, static_cast<std::int32_t>(band))) return false;
  return a.pixelType == b.pixelType && a.resampling == b.resampling && a.sparesCodes == b.sparesCodes &&
         a.overviewStep == b.overviewStep && a.transform == b.transform && a.filter == b.filter &&
         a.slices == b.slices && a.hasNaNGaps == b.hasNaNGaps && a.request == b.request &&
         a.showsAllItems == b.showsAllItems && IsSameSpatialReference(a.grid.reference, b.grid.reference);
}

std::optional<CellOffset> PixelKey::OffsetOf(const PixelKey& other) const {
  const Grid &own = m_view.grid, &theirs = other.m_view.grid;
  const auto column = FirstCell((theirs.extent.xmin - own.extent.xmin) / own.CellWidth(),
                                (theirs.extent.xmax - own.extent.xmin) / own.CellWidth(), theirs.columns);
  const auto row = FirstCell((own.extent.ymax - theirs.extent.ymax) / own.CellHeight(),
                             (own.extent.ymax - theirs.extent.ymin) / own.CellHeight(), theirs.rows);
  if (!column || !row || !HasSameSource(other)) return std::nullopt;
  return CellOffset{*column, *row};
}

bool PixelKey::operator==(const PixelKey& other) const {
  return m_view.grid.columns == other.m_view.grid.columns && m_view.grid.rows == other.m_view.grid.rows &&
         OffsetOf(other) == CellOffset{0, 0};
}

}  // namespace tovi
