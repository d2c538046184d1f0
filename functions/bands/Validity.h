// Helpers for functions that change which pixels are valid, but not their values.
#pragma once

#include "platform/host/pixels/PixelRows.h"
#include "platform/parallel/FunctionRef.h"
#include "platform/toolkit/inputs/Input.h"

namespace tovi {

// Clears the bits of the mask, from `first` on, whose flag is 0. All other flags must be 1. Their number and `first`
// must be multiples of 8.
void ClearWhereZero(std::span<const std::uint8_t> flags, std::int64_t first, BitMask mask);

// Clears the bits of the mask for which keeps(value) is false. The band must not be complex.
template <class Keeps>
void KeepWhere(const BandOfBlock& source, BitMask mask, const Keeps keeps) {
  double values[pixelsPerRun];
  std::uint8_t flags[pixelsPerRun] = {};
  for (std::int64_t first = 0; first < source.block.Count(); first += pixelsPerRun) {
    const std::int64_t count = std::min(pixelsPerRun, source.block.Count() - first);
    LoadPixels(source.block, source.band, first, count, values);
    for (std::int64_t i = 0; i < count; ++i) flags[i] = keeps(values[i]);
    ClearWhereZero({flags, MaskBytes(count) * 8}, first, mask);  // the bits after the last pixel do not matter
  }
}

// Reads the input into the block, and calls `markInvalid` to mark pixels as NoData. This function gets the pixels in
// the type of the input, so that the result does not depend on the type of the block.
HRESULT ReadMasked(const Input& input, const Request& request, PixelBlock& out,
                   FunctionRef<HRESULT(PixelBlock&)> markInvalid);

// Writes a value into all NoData pixels, for hosts that ignore masks. The type must not be complex.
void FillInvalid(PixelBlock& block, double value);

}  // namespace tovi
