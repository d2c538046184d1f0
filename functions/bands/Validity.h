// Helpers for functions that change which pixels are valid, but not their values.
#pragma once

#include "platform/host/pixels/PixelRows.h"
#include "platform/parallel/FunctionRef.h"
#include "platform/pelmora/inputs/Input.h"

namespace tovi {

// Clears the bits whose flag is 0, starting at `first`, a multiple of 8. The flags are 0 or 1, and their number is a
// multiple of 8.
void KeepFlagged(std::span<const std::uint8_t> flags, std::int64_t first, BitMask mask);

// Clears the bits of the mask for which keeps(value) is false. The band must not be complex.
template <class Keeps>
void KeepWhere(const BandOfBlock& source, BitMask mask, const Keeps keeps) {
  double values[pixelsPerRun];
  std::uint8_t flags[pixelsPerRun] = {};
  for (std::int64_t first = 0; first < source.block.Count(); first += pixelsPerRun) {
    const std::int64_t count = std::min(pixelsPerRun, source.block.Count() - first);
    LoadPixels(source.block, source.band, first, count, values);
    for (std::int64_t i = 0; i < count; ++i) flags[i] = keeps(values[i]);
    KeepFlagged({flags, MaskBytes(count) * 8}, first, mask);
  }
}

// Reads the input into the block, and lets `markInvalid` mark pixels as NoData. This function gets the pixels in the
// input's own type, so that the result does not depend on the type that a reader requests.
HRESULT ReadMasked(const Input& input, const Request& request, PixelBlock& out,
                   FunctionRef<HRESULT(PixelBlock&)> markInvalid);

// Sets all NoData pixels of a real type to a value, for hosts that ignore masks. Integers keep its low bits.
void FillInvalid(PixelBlock& block, double value);

}  // namespace tovi
