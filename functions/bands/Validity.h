// For functions that decide which pixels count rather than what they hold.
#pragma once

#include "platform/host/pixels/PixelRows.h"
#include "platform/parallel/FunctionRef.h"
#include "platform/pelmora/inputs/Input.h"

namespace tovi {

// Clears the bits from `first` on, a multiple of 8, whose flag is 0. The flags are 0 or 1, and fill their last byte.
void KeepFlagged(std::span<const std::uint8_t> flags, std::int64_t first, BitMask mask);

// Clears the bits of the mask where keeps(value) is false for a band with real pixels.
template <class Keeps>
void KeepWhere(const BandOfBlock& source, BitMask mask, const Keeps keeps) {
  double values[runLength];
  std::uint8_t flags[runLength] = {};
  for (std::int64_t first = 0; first < source.block.Count(); first += runLength) {
    const std::int64_t count = std::min(runLength, source.block.Count() - first);
    LoadPixels(source.block, source.band, first, count, values);
    for (std::int64_t i = 0; i < count; ++i) flags[i] = keeps(values[i]);
    KeepFlagged({flags, MaskBytes(count) * 8}, first, mask);
  }
}

// Reads the input into the block, and on the way lets `narrow` take validity from the pixels. It sees them in the
// input's own type, so that its verdict does not depend on the type that a reader asks for.
HRESULT ReadNarrowed(const Input& input, const Request& request, PixelBlock& out,
                     FunctionRef<HRESULT(PixelBlock&)> narrow);

// Puts a value under all invalid pixels of a real type, for hosts that ignore masks. Integers keep its low bits.
void FillInvalid(PixelBlock& block, double value);

}  // namespace tovi
