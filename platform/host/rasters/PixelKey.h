// Decides for all caches whether two views show the same pixels.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// A distance in whole cells, to the right and down.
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
  // If both views show the same cells, returns the position of the other's pixel (0, 0) in this view; empty if they
  // differ in more than their extent. To get pixels of the other view that are outside this view's grid, read this view
  // with `readsOutside`.
  std::optional<CellOffset> OffsetOf(const PixelKey& other) const;

 private:
  bool HasSameSource(const PixelKey& other) const;

  std::vector<std::pair<std::uint64_t, std::int32_t>> m_bands;  // the dataset's serial number, the band's index
  RasterView m_view;                                            // without its bands
};

// Cached pixels of a view, which all readers of the same pixels, or of a part of them, can use.
struct CachedPixels {
  PixelKey key;
  CellOffset place;  // of the first pixel, on the key's grid
  ComPtr<PixelBlock> pixels;

  // Returns where the wanted block, which has the size, bands and type of `shape`, begins in `pixels`. Empty unless the
  // whole block is cached.
  std::optional<CellOffset> Find(const CachedPixels& wanted, const PixelBlock& shape) const;
};

}  // namespace tovi
