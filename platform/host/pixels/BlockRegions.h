// Cutting a tile out of a block and putting one into it, for algorithms that keep validity in the first band alone.
#pragma once

#include "platform/host/pixels/PixelBlock.h"

namespace tovi {

enum class RegionCopy : std::int32_t {
  Crop = 0,   // the source from the offsets on fills the destination; what it does not reach becomes invalid
  Paste = 1,  // the whole source goes to the offsets of the destination, whose other pixels stay
};

// Copies pixels bit for bit, cut to both blocks. Unlike CopyWindow it gives every band the validity of the source's
// first. `bandLimit` is the number of bands to copy; with 0 it is all, and both blocks must have as many. False, and
// nothing is written, for a negative offset, pixels of different sizes or too few bands.
bool CopyPixelBlockRegion(const PixelBlock& source, PixelBlock& destination, std::int32_t rowOffset,
                          std::int32_t columnOffset, RegionCopy mode, std::int32_t bandLimit = 0);

inline bool CopyPixelBlockRegionAt(const PixelBlock& source, std::int32_t rowOffset, std::int32_t columnOffset,
                                   PixelBlock& destination, std::int32_t bandLimit = 0) {
  return CopyPixelBlockRegion(source, destination, rowOffset, columnOffset, RegionCopy::Crop, bandLimit);
}

}  // namespace tovi
