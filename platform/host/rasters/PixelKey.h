// The one answer to "do two views show the same pixels?", for every cache.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// Whole cells to the right and down.
struct CellOffset {
  std::int64_t column, row;

  bool operator==(const CellOffset&) const = default;
};

// All of a view that decides its pixels. A key keeps no dataset alive, so a function can hold keys of its own output.
// A dataset that was bound again counts as another one.
class PixelKey {
 public:
  explicit PixelKey(const RasterView& view);

  // Whether both views show the same pixels on the same grid.
  bool operator==(const PixelKey& other) const;
  // For views that differ only in their window on the same cells: the other's pixel (0, 0) is this one's pixel at the
  // offset. Empty for all others. Outside its own grid a view has the other's pixels only when it is read `beyond`.
  std::optional<CellOffset> OffsetOf(const PixelKey& other) const;

 private:
  bool HasSameSource(const PixelKey& other) const;

  std::vector<std::pair<std::uint64_t, std::int32_t>> m_bands;  // the dataset's serial number, the band's index
  RasterView m_view;                                            // without its bands
};

// Pixels that were computed once, for all who want them or a part of them.
struct KeptPixels {
  PixelKey key;
  CellOffset place;  // of the first one on the key's grid
  ComPtr<PixelBlock> pixels;

  // Where among them a block of that shape begins, which somebody wants at its own place; empty unless all of it is
  // here.
  std::optional<CellOffset> Find(const KeptPixels& wanted, const PixelBlock& shape) const;
};

}  // namespace tovi
