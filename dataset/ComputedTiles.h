// Caches computed pixels that depend on the block in which they are computed, or that are computed together with those
// of other slices.
#pragma once

#include "platform/host/rasters/PixelKey.h"
#include "platform/host/rasters/Tiles.h"
#include "platform/parallel/PartCache.h"

namespace tovi {

// Computes whole tiles, counted from the corner of the reader's grid, and returns windows of them. Callers first extend
// this grid to the whole dataset (ReaderGridOver), so each pixel is the same in every block. Tiles are kept as long as
// memory allows.
class ComputedTiles {
 public:
  // Computes the tile whose first pixel is at (column, row) of the reader's grid.
  using Compute = FunctionRef<HRESULT(std::int64_t column, std::int64_t row, PixelBlock& tile)>;

  // Fills the block that begins at (column, row) of the reader's grid. Pixels outside the grid are invalid. Readers
  // that need the same tiles share the work.
  HRESULT Read(const Raster& reader, std::int64_t column, std::int64_t row, TileSize size, PixelBlock& out,
               Compute compute) const;
  // The same for tiles with all slices of a variable, which `reader` selects. The block gets some of them; missing ones
  // have the NoData value of `requested`, the caller's own view.
  HRESULT ReadSlices(const Raster& reader, std::int64_t column, std::int64_t row, TileSize size,
                     std::int32_t seriesLength, std::span<const Slice> slices, const RasterView& requested,
                     PixelBlock& out, Compute compute) const;

 private:
  // The reader's bands, slices and cells, in blocks of one type.
  struct TileContents {
    rstPixelType type;
    std::int32_t bands, seriesLength;
    PixelKey key;

    bool operator==(const TileContents&) const = default;
  };
  // `makeTile` converts a computed block to a tile, and returns its size in bytes. `copyOut` copies a tile to the
  // reader's block; the second argument is the position of the tile relative to that block.
  template <class Tile>
  HRESULT ReadTiles(const Raster& reader, const CellOffset& first, TileSize size, std::int32_t seriesLength,
                    PixelBlock& out, Compute compute, FunctionRef<std::size_t(ComPtr<PixelBlock>, Tile&)> makeTile,
                    FunctionRef<void(const Tile&, const CellOffset&)> copyOut) const;

  PartCacheByKey<TileContents> m_tiles;
};

// Returns a grid with the reader's cells that covers exactly the extent, so that readers of different windows get the
// same grid. `offset` is the position of the reader's first cell on it. Returns the reader's own grid if the extent
// cannot be projected, or has too many cells.
Grid ReaderGridOver(WKSEnvelope extent, ISpatialReference* reference, const Grid& reader, CellOffset& offset);

}  // namespace tovi
