// Reading a whole raster: tiles are computed side by side and handed over one after the other.
#pragma once

#include "platform/host/rasters/Raster.h"
#include "platform/parallel/Threads.h"

namespace tovi {

struct TileSize {
  std::int32_t width, height;
};

// Pixels of a raster's grid; without a width all of them.
struct PixelWindow {
  std::int32_t column = 0, row = 0, width = 0, height = 0;
};
PixelWindow WholeUnlessGiven(const PixelWindow& window, const Grid& grid);

// Blocks for a reader who takes multiples of that size. Where the raster's pixels are computed in tiles, a block holds
// whole ones, so that threads do not wait for each other's.
TileSize BlocksOf(const Raster& raster, TileSize smallest);

// Takes a tile whose first pixel is at (column, row) of the window. Tiles at the right and lower edge are cut to it.
using TakeTile = std::function<HRESULT(std::int32_t column, std::int32_t row, PixelBlock& tile)>;

// From the top, row by row of tiles, each from the left. `take` is called by one thread at a time; its failure, like
// that of a read, ends the work and is the result. With the raster's count of slices, each pixel has its values in all
// of them.
HRESULT ReadTiles(const Raster& raster, const PixelWindow& window, rstPixelType type, TileSize size,
                  const TakeTile& take, std::int32_t threads = GetProcessorCount(), std::int32_t slices = 1);

// The same for work on a tile that need not wait for those before it: `prepare` is called by many threads at once, and
// what it answers when the tile's turn has come.
using FinishTile = std::function<HRESULT()>;
using PrepareTile = std::function<FinishTile(std::int32_t column, std::int32_t row, PixelBlock& tile)>;
HRESULT PrepareTiles(const Raster& raster, const PixelWindow& window, rstPixelType type, TileSize size,
                     const PrepareTile& prepare, std::int32_t threads = GetProcessorCount(), std::int32_t slices = 1);

// The same for several rasters of one size, like the slices of a cube: first all tiles of rasters[0]. Threads share
// them also where each raster is a single tile.
using PrepareTileOf =
    std::function<FinishTile(std::size_t raster, std::int32_t column, std::int32_t row, PixelBlock& tile)>;
HRESULT PrepareTiles(std::span<const ComPtr<Raster>> rasters, const PixelWindow& window, rstPixelType type,
                     TileSize size, const PrepareTileOf& prepare, std::int32_t threads = GetProcessorCount());

}  // namespace tovi
