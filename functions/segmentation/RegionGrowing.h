// Regions around seeds: the pixels that are connected with a seed, near it, and similar to its pixel.
#pragma once

#include "platform/host/pixels/PixelBlock.h"
#include "platform/parallel/PartCache.h"

namespace tovi {

inline constexpr double noFillValue = -1;         // a region takes the values of its seed's pixel
inline constexpr double keepsValuesOutside = -1;  // pixels outside all regions keep their values

// A seed on the grid on which its region grows.
struct RegionGrowSeed {
  std::int64_t column, row;
  std::int64_t radius;  // in cells; a region contains distances below it, so 1 means only the pixel of the seed
  // A pixel belongs to the region if its colour differs less from that of the seed (Euclidean distance over all bands).
  double similarityThreshold;
  double fillValue;
};

// Cells of a grid, from the first column and row up to the end.
struct CellRange {
  std::int64_t left, top, right, bottom;

  std::int64_t Width() const { return right - left; }
  std::int64_t Height() const { return bottom - top; }
  bool IsEmpty() const { return Width() <= 0 || Height() <= 0; }
  bool Has(std::int64_t column, std::int64_t row) const {
    return column >= left && column < right && row >= top && row < bottom;
  }
};

// Fills a block with pixels of a raster, beginning at (column, row).
using ReadCells = FunctionRef<HRESULT(std::int64_t column, std::int64_t row, PixelBlock& block)>;

struct RegionGrowing {
  std::span<const RegionGrowSeed> seeds;  // if regions overlap, the last seed counts
  double noData;                          // value of all pixels outside the regions
  CellRange cells;                        // all cells of the raster
  ReadCells read;                         // all bands of the raster, in its own type
  // A cache of the regions, by seed. Each region grows when a block first needs it.
  const PartCache& grown;

  // Fills a block that begins at (column, row). It has the pixel type and all bands of the raster.
  HRESULT Read(std::int64_t column, std::int64_t row, PixelBlock& out) const;
};

}  // namespace tovi
