// Copies a tile out of a block or into one, for algorithms that use the validity of the first band for all bands.
#pragma once

#include "platform/host/pixels/PixelBlock.h"

namespace tovi {

enum class RegionCopy : std::int32_t {
  Crop = 0,   // fills the destination from the source at the offsets; pixels beyond the source become invalid
  Paste = 1,  // copies the whole source to the offsets in the destination, whose other pixels are unchanged
};

// Copies pixels bit for bit, clipped to both blocks. Unlike CopyWindow, gives every band the validity of the source's
// first band. `bandLimit` is the number of bands to copy; 0 means all, and then both blocks must have the same number.
// Returns false, without writing anything, for a negative offset, different pixel sizes or too few bands.
bool CopyPixelBlockRegion(const PixelBlock& source, PixelBlock& destination, std::int32_t rowOffset,
                          std::int32_t columnOffset, RegionCopy mode, std::int32_t bandLimit = 0);

inline bool CopyPixelBlockRegionAt(const PixelBlock& source, std::int32_t rowOffset, std::int32_t columnOffset,
                                   PixelBlock& destination, std::int32_t bandLimit = 0) {
  return CopyPixelBlockRegion(source, destination, rowOffset, columnOffset, RegionCopy::Crop, bandLimit);
}

}  // namespace tovi
