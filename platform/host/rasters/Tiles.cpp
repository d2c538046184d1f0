#include "platform/host/rasters/Tiles.h"

#include <condition_variable>

#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

class TileReader {
 public:
  TileReader(std::span<const Raster* const> rasters, const PixelWindow& window, rstPixelType type, TileSize size,
             std::int32_t slices, const PrepareTileOf& prepare)
      : m_rasters(rasters), m_window(window), m_type(type), m_size(size), m_slices(slices), m_prepare(prepare) {}

  HRESULT Run(std::int32_t threads) {
    const ThreadLimit limit(threads);  // the rows of a tile are shared among threads only if it is the only one
    const auto wanted = static_cast<std::int32_t>(std::min<std::int64_t>(threads, m_tileCount));
    m_slots = std::vector<Slot>(static_cast<std::size_t>(2 * std::max(wanted, 1)));
    RETURN_IF_FAILED(WorkTogether(wanted, [this] {
      Work();
      return S_OK;
    }));
    if (m_error) SetErrorInfo(m_error);
    return m_result;
  }

 private:
  // A finished tile. It stays with the thread that computed it, which reuses the memory.
  struct FinishedTile {
    std::int64_t index = -1;
    ComPtr<PixelBlock> tile;
    FinishTile finish;
  };
  // The place of a tile in the order of delivery. Each thread has one finished tile and one in progress, so two slots
  // for each thread are enough.
  struct Slot {
    FinishedTile* ready = nullptr;  // null until the tile is finished
    std::condition_variable isDelivered;
  };
  Slot& SlotOf(std::int64_t index) { return m_slots[static_cast<std::size_t>(index) % m_slots.size()]; }

  void Work() {
    FinishedTile last;
    for (std::int64_t index; (index = m_nextTile++) < m_tileCount && !m_failed;) {
      const HRESULT result = Guard([&] { return PrepareNext(index, last); });
      if (Succeeded(result)) continue;
      const std::lock_guard lock(m_mutex);
      Fail(result);
    }
    WaitFor(last);
  }

  // Only the first failure is reported. The caller holds m_mutex.
  void Fail(HRESULT result) {
    if (!m_failed) {
      m_result = result;
      GetErrorInfo(&m_error);
    }
    m_failed = true;
    for (Slot& slot : m_slots) slot.isDelivered.notify_all();
  }

  HRESULT PrepareNext(std::int64_t index, FinishedTile& last) {
    const auto rasterIndex = static_cast<std::size_t>(index / (m_tilesAcross * m_tilesDown));
    const Raster& raster = *m_rasters[rasterIndex];
    const auto column = static_cast<std::int32_t>(index % m_tilesAcross * m_size.width);
    const auto row = static_cast<std::int32_t>(index / m_tilesAcross % m_tilesDown * m_size.height);
    const auto tile =
        PixelBlock::ForReading(std::min(m_size.width, m_window.width - column),
                               std::min(m_size.height, m_window.height - row), raster.BandCount(), m_type, m_slices);
    if (IsCancelled()) return E_CANCELLED;
    RETURN_IF_FAILED(raster.Read(m_window.column + column, m_window.row + row, *tile));
    FinishTile finish = m_prepare(rasterIndex, column, row, *tile);
    WaitFor(last);
    last = {index, tile, std::move(finish)};
    Deliver(last);
    constexpr std::size_t large = 4 << 20;  // bytes; a thread should not hold two tiles of that size
    if (tile->Bytes() > large) WaitFor(last);
    return S_OK;
  }

  // The thread whose tile is next in turn also delivers the finished ones after it: waking their threads would take
  // longer than writing the tiles.
  void Deliver(FinishedTile& tile) {
    std::unique_lock lock(m_mutex);
    SlotOf(tile.index).ready = &tile;
    if (m_isDelivering) return;
    m_isDelivering = true;
    while (!m_failed) {
      Slot& slot = SlotOf(m_deliveredTiles);
      if (!slot.ready) break;
      lock.unlock();
      const HRESULT result = Guard([&] { return slot.ready->finish(); });
      lock.lock();
      slot.ready = nullptr;
      ++m_deliveredTiles;
      if (Failed(result)) Fail(result);
      slot.isDelivered.notify_all();
    }
    m_isDelivering = false;
    if (m_failed) Fail(m_result);  // other threads wait until their tiles are no longer in use
  }

  void WaitFor(const FinishedTile& tile) {
    if (tile.index < 0) return;
    std::unique_lock lock(m_mutex);
    SlotOf(tile.index).isDelivered.wait(lock, [&] {
      return m_deliveredTiles > tile.index || (m_failed && !m_isDelivering);
    });
  }

  const std::span<const Raster* const> m_rasters;
  const PixelWindow m_window;
  const rstPixelType m_type;
  const TileSize m_size;
  const std::int32_t m_slices;
  const PrepareTileOf& m_prepare;
  const std::int64_t m_tilesAcross = (m_window.width + m_size.width - 1) / m_size.width;
  const std::int64_t m_tilesDown = (m_window.height + m_size.height - 1) / m_size.height;
  const std::int64_t m_tileCount = m_tilesAcross * m_tilesDown * std::ssize(m_rasters);
  std::atomic<std::int64_t> m_nextTile{0};
  std::atomic<bool> m_failed{false};
  std::mutex m_mutex;
  std::vector<Slot> m_slots;
  std::int64_t m_deliveredTiles = 0;
  bool m_isDelivering = false;  // a thread is delivering tiles
  HRESULT m_result = S_OK;
  ComPtr<IErrorInfo> m_error;
};

}  // namespace

PixelWindow WindowOrWholeGrid(const PixelWindow& window, const Grid& grid) {
  if (window.width < 1) return {0, 0, grid.columns, grid.rows};
  return window;
}

TileSize ChooseBlockSize(const Raster& raster, TileSize smallest) {
  constexpr std::size_t mostBytes = std::size_t{1} << 27;  // of one block
  TileSize blocks = smallest;
  const auto cover = [](double tile, std::int32_t step, std::int32_t& side) {
    constexpr double most = 4096;
    side = std::max(side, static_cast<std::int32_t>(std::ceil(std::min(tile, most) / step)) * step);
  };
  for (const BandOf& band : raster.view.bands) {
    const NumberPair tile = band.dataset->About().tileSize;
    cover(tile.x, smallest.width, blocks.width);
    cover(tile.y, smallest.height, blocks.height);
  }
  const std::size_t bytes = PixelSize(raster.view.pixelType) * static_cast<std::size_t>(raster.BandCount()) *
                            static_cast<std::size_t>(blocks.width) * static_cast<std::size_t>(blocks.height);
  return bytes > mostBytes ? smallest : blocks;
}

HRESULT PrepareTiles(const Raster& raster, const PixelWindow& window, rstPixelType type, TileSize size,
                     const PrepareTile& prepare, std::int32_t threads, std::int32_t slices) {
  if (size.width < 1 || size.height < 1) return E_INVALIDARG;
  const Raster* const only = &raster;
  const auto prepareOnly = [&](std::size_t, std::int32_t column, std::int32_t row, PixelBlock& tile) {
    return prepare(column, row, tile);
  };
  return TileReader({&only, 1}, WindowOrWholeGrid(window, raster.view.grid), type, size, slices, prepareOnly)
      .Run(threads);
}

HRESULT PrepareTiles(std::span<const ComPtr<Raster>> rasters, const PixelWindow& window, rstPixelType type,
                     TileSize size, const PrepareTileOf& prepare, std::int32_t threads) {
  if (size.width < 1 || size.height < 1) return E_INVALIDARG;
  if (rasters.empty()) return S_OK;
  const std::vector<const Raster*> all(rasters.begin(), rasters.end());
  return TileReader(all, WindowOrWholeGrid(window, all[0]->view.grid), type, size, /*slices=*/1, prepare).Run(threads);
}

HRESULT ReadTiles(const Raster& raster, const PixelWindow& window, rstPixelType type, TileSize size,
                  const HandleTile& handle, std::int32_t threads, std::int32_t slices) {
  const auto prepare = [&](std::int32_t column, std::int32_t row, PixelBlock& tile) -> FinishTile {
    return [&, column, row] { return handle(column, row, tile); };
  };
  return PrepareTiles(raster, window, type, size, prepare, threads, slices);
}

}  // namespace tovi
