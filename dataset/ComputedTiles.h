// The pixels of a function that depend on the block in which they are computed, or that come with those of other
// slices.
#pragma once

#include "platform/host/rasters/PixelKey.h"
#include "platform/host/rasters/Tiles.h"
#include "platform/parallel/KeptParts.h"

namespace tovi {

// Computes whole tiles, counted from the corner of the function's grid, and hands out windows of them. So each pixel is
// the same to every reader, whatever block it asks for. Tiles are kept for as long as memory allows.
class ComputedTiles {
 public:
  using Compute = FunctionRef<HRESULT(std::int64_t column, std::int64_t row, PixelBlock& tile)>;

  // Fills the block that begins at (column, row) of the reader's grid, beyond which nothing is valid. Readers that want
  // the same tiles share the work.
  HRESULT Read(const Raster& reader, std::int64_t column, std::int64_t row, TileSize size, PixelBlock& out,
               Compute compute) const;
  // The same from tiles with series of that length, of which the block gets some slices. They are marked as the view
  // has it.
  HRESULT ReadSlices(const Raster& reader, std::int64_t column, std::int64_t row, TileSize size,
                     std::int32_t seriesLength, std::span<const Slice> slices, const RasterView& view, PixelBlock& out,
                     Compute compute) const;

 private:
  // What the tiles show: the reader's bands, slices and cells, in blocks of one kind.
  struct View {
    rstPixelType type;
    std::int32_t bands, seriesLength;
    PixelKey key;

    bool operator==(const View&) const = default;
  };
  // `keep` makes a tile of what was computed, and tells its bytes; `take` gets each with its place from that of the
  // block.
  template <class Tile>
  HRESULT ReadTiles(const Raster& reader, const CellOffset& first, TileSize size, std::int32_t seriesLength,
                    PixelBlock& out, Compute compute, FunctionRef<std::size_t(ComPtr<PixelBlock>, Tile&)> keep,
                    FunctionRef<void(const Tile&, const CellOffset&)> take) const;

  KeptPartsByKey<View> m_tiles;
};

// The same cells as the reader's, but all those over the extent and no others: readers of different windows get one
// grid. `offset` is where the reader's first cell is on it. The reader's own grid where its cells say nothing of the
// extent, or are too many.
Grid CellsOver(WKSEnvelope extent, ISpatialReference* reference, const Grid& reader, CellOffset& offset);

}  // namespace tovi
