// Decides for all caches whether two views show the same pixels.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// In whole cells, to the right and down.
struct CellOffset {
  std::int64_t column, row;

  bool operator==(const CellOffset&) const = default;
};

// Everything that determines the pixels of a view. A key keeps no dataset alive, so a function can store keys of its
// own output. After it is bound again, a dataset counts as a different one.
class PixelKey {
 public:
  explicit PixelKey(const RasterView& view);

  // Whether both views show the same pixels on the same grid.
  bool operator==(const PixelKey& other) const;
  // For views that differ only in their window on the same cells: the position of the other's pixel (0, 0) in this
  // view. Empty for all others. Outside its own grid, a view has the other's pixels only if it is read with `beyond`.
  std::optional<CellOffset> OffsetOf(const PixelKey& other) const;

 private:
  bool HasSameSource(const PixelKey& other) const;

  std::vector<std::pair<std::uint64_t, std::int32_t>> m_bands;  // the dataset's serial number, the band's index
  RasterView m_view;                                            // without its bands
};

// Cached pixels, for all readers that need them or a part of them.
struct CachedPixels {
  PixelKey key;
  CellOffset place;  // of the first pixel, on the key's grid
  ComPtr<PixelBlock> pixels;

  // Returns where the wanted block, which has the size of `shape`, begins in `pixels`. Empty unless all of it is there.
  std::optional<CellOffset> Find(const CachedPixels& wanted, const PixelBlock& shape) const;
};

}  // namespace tovi
