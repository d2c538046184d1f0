// Reads whole rasters: tiles are computed in parallel, and delivered one after the other.
#pragma once

#include "platform/host/rasters/Raster.h"
#include "platform/parallel/Threads.h"

namespace tovi {

struct TileSize {
  std::int32_t width, height;
};

// A window on a raster's grid; without a width, the whole raster.
struct PixelWindow {
  std::int32_t column = 0, row = 0, width = 0, height = 0;
};
PixelWindow WindowOrWholeGrid(const PixelWindow& window, const Grid& grid);

// Returns the block size for a reader that needs multiples of `smallest`. If the raster's pixels are computed in tiles,
// blocks contain whole tiles, so that threads do not wait for each other.
TileSize ChooseBlockSize(const Raster& raster, TileSize smallest);

// Receives a tile whose first pixel is at (column, row) of the window. Tiles at the right and lower edge are smaller.
using HandleTile = std::function<HRESULT(std::int32_t column, std::int32_t row, PixelBlock& tile)>;

// Reads tiles row by row, from the top left. `handle` is called by one thread at a time. If it or a read fails, the
// work stops and returns the failure. If `slices` is the raster's slice count, each pixel has its values in all slices.
HRESULT ReadTiles(const Raster& raster, const PixelWindow& window, rstPixelType type, TileSize size,
                  const HandleTile& handle, std::int32_t threads = GetProcessorCount(), std::int32_t slices = 1);

// The same, but many threads call `prepare` at once, for work that can be done in any order. The function that it
// returns is called in the order of the tiles, by one thread at a time.
using FinishTile = std::function<HRESULT()>;
using PrepareTile = std::function<FinishTile(std::int32_t column, std::int32_t row, PixelBlock& tile)>;
HRESULT PrepareTiles(const Raster& raster, const PixelWindow& window, rstPixelType type, TileSize size,
                     const PrepareTile& prepare, std::int32_t threads = GetProcessorCount(), std::int32_t slices = 1);

// The same for several rasters of one size, like the slices of a cube, beginning with all tiles of rasters[0]. Threads
// share the work even if each raster is a single tile.
using PrepareTileOf =
    std::function<FinishTile(std::size_t raster, std::int32_t column, std::int32_t row, PixelBlock& tile)>;
HRESULT PrepareTiles(std::span<const ComPtr<Raster>> rasters, const PixelWindow& window, rstPixelType type,
                     TileSize size, const PrepareTileOf& prepare, std::int32_t threads = GetProcessorCount());

}  // namespace tovi
