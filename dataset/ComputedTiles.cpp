#include "dataset/ComputedTiles.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "platform/host/pixels/PixelRows.h"
#include "platform/parallel/KeptParts.h"

namespace tovi {

// What the tiles show: the reader's bands, slices and cells, in blocks of one kind.
struct ComputedTiles::View {
  PixelKey key;
  rstPixelType type;
  std::int32_t bands, seriesLength;
  KeptParts tiles;

  View(const Raster& reader, const PixelBlock& shape)
      : key(reader.view), type(shape.Type()), bands(shape.Bands()), seriesLength(shape.SeriesLength()) {}
  bool Serves(const PixelKey& wanted, const PixelBlock& shape) const {
    return type == shape.Type() && bands == shape.Bands() && seriesLength == shape.SeriesLength() && key == wanted;
  }
};

std::shared_ptr<const ComputedTiles::View> ComputedTiles::Find(const Raster& reader, const PixelBlock& shape) const {
  constexpr std::size_t mostViews = 64;
  const PixelKey key(reader.view);
  const std::lock_guard lock(m_mutex);
  const auto found = std::ranges::find_if(m_views, [&](const auto& view) { return view->Serves(key, shape); });
  if (found != m_views.end()) {
    m_views.splice(m_views.begin(), m_views, found);
  } else {
    m_views.push_front(std::make_shared<const View>(reader, shape));
    if (m_views.size() > mostViews) m_views.pop_back();
  }
  return m_views.front();
}

HRESULT ComputedTiles::Read(const Raster& reader, std::int64_t column, std::int64_t row, TileSize size, PixelBlock& out,
                            Compute compute) const {
  const Grid& grid = reader.view.grid;
  const std::int64_t left = std::max<std::int64_t>(column, 0), top = std::max<std::int64_t>(row, 0);
  const std::int64_t right = std::min<std::int64_t>(column + out.Width(), grid.columns);
  const std::int64_t bottom = std::min<std::int64_t>(row + out.Height(), grid.rows);
  if (left > column || top > row || right < column + out.Width() || bottom < row + out.Height()) out.Clear();
  if (left >= right || top >= bottom) return S_OK;

  const std::shared_ptr<const View> view = Find(reader, out);
  const std::int64_t across = (std::int64_t{grid.columns} + size.width - 1) / size.width;
  for (std::int64_t down = top / size.height; down * size.height < bottom; ++down)
    for (std::int64_t along = left / size.width; along * size.width < right; ++along) {
      const std::int64_t tileColumn = along * size.width, tileRow = down * size.height;
      std::shared_ptr<const ComPtr<PixelBlock>> tile;
      const auto build = [&](ComPtr<PixelBlock>& fresh, std::size_t& bytes) -> HRESULT {
        const auto width = static_cast<std::int32_t>(std::min<std::int64_t>(size.width, grid.columns - tileColumn));
        const auto height = static_cast<std::int32_t>(std::min<std::int64_t>(size.height, grid.rows - tileRow));
        fresh = PixelBlock::Create(width, height, view->bands, view->type, view->seriesLength);
        bytes = fresh->Bytes();
        return compute(tileColumn, tileRow, *fresh);
      };
      RETURN_IF_FAILED(
          view->tiles.Get<ComPtr<PixelBlock>>(static_cast<std::size_t>(down * across + along), tile, build));
      const std::int64_t fromColumn = std::max(left, tileColumn), fromRow = std::max(top, tileRow);
      CopyWindow(**tile, static_cast<std::int32_t>(fromColumn - tileColumn),
                 static_cast<std::int32_t>(fromRow - tileRow), out, static_cast<std::int32_t>(fromColumn - column),
                 static_cast<std::int32_t>(fromRow - row), out.Width(), out.Height());
    }
  return S_OK;
}

Grid CellsOver(WKSEnvelope extent, ISpatialReference* reference, const Grid& reader, CellOffset& offset) {
  offset = {0, 0};
  const double width = reader.CellWidth(), height = reader.CellHeight();
  if (Failed(Project(extent, reference, reader.reference)) || !(width > 0 && height > 0)) return reader;
  constexpr double tolerance = 0.01;  // of a cell: edges that are meant to be one differ by rounding
  const double left = std::floor((extent.xmin - reader.extent.xmin) / width + tolerance);
  const double right = std::ceil((extent.xmax - reader.extent.xmin) / width - tolerance);
  const double top = std::floor((reader.extent.ymax - extent.ymax) / height + tolerance);
  const double bottom = std::ceil((reader.extent.ymax - extent.ymin) / height - tolerance);
  constexpr double most = std::numeric_limits<std::int32_t>::max(), farthest = 1e15;
  const bool isCountable = right > left && bottom > top && right - left <= most && bottom - top <= most &&
                           std::fabs(left) < farthest && std::fabs(top) < farthest;
  if (!isCountable) return reader;
  offset = {static_cast<std::int64_t>(-left), static_cast<std::int64_t>(-top)};
  const double xmin = reader.extent.xmin + left * width, ymax = reader.extent.ymax - top * height;
  return {{xmin, ymax - (bottom - top) * height, xmin + (right - left) * width, ymax},
          static_cast<std::int32_t>(right - left),
          static_cast<std::int32_t>(bottom - top),
          reader.reference};
}

}  // namespace tovi
