/*
 * Changes which pixels count as valid and, where a host needs it, overwrites the invalid ones.
 * Masks hold one bit per pixel with the first pixel in the highest bit, so the loops work in
 * groups of eight pixels. Reading applies the caller's test to values in the input's type and then
 * brings the resulting mask to the output block.
 */
#include "functions/bands/Validity.h"

#include <bit>

namespace tovi {

void ClearWhereZero(std::span<const std::uint8_t> flags, std::int64_t first, BitMask mask) {
  // The highest byte of the product contains the eight flags, and its highest bit is the first flag.
  constexpr std::uint64_t gather = std::endian::native == std::endian::little ? 0x8040201008040201 : 0x0102040810204080;
  std::uint8_t* const bits = mask.GetBits() + first / 8;
  for (std::size_t byte = 0; byte < flags.size() / 8; ++byte) {
    std::uint64_t eight = 0;
    std::memcpy(&eight, &flags[byte * 8], sizeof eight);
    // The flags 1, 0, 0, 0, 0, 0, 0, 1 give 0x81. A flag above 1 would spill into its neighbours'
    // bits. The AND can only clear bits, so pixels that were already invalid stay so.
    bits[byte] &= static_cast<std::uint8_t>(eight * gather >> 56);
  }
}

HRESULT ReadMasked(const Input& input, const Request& request, PixelBlock& out,
                   FunctionRef<HRESULT(PixelBlock&)> markInvalid) {
  if (out.SeriesLength() != 1) return E_NOTIMPL;
  if (out.Type() == input.PixelType()) {
    RETURN_IF_FAILED(input.Read(request, out));
    return markInvalid(out);
  }
  if (input.TypeFor(request, out) == input.PixelType()) {
    ComPtr<PixelBlock> pixels;
    RETURN_IF_FAILED(input.ReadNewBlock(request, out, out.Bands(), pixels));
    RETURN_IF_FAILED(markInvalid(*pixels));
    return Convert(*pixels, out);
  }
  // Resampled integers have fractions, which the output keeps. They are rounded only for `markInvalid`.
  RETURN_IF_FAILED(input.Read(request, out));
  // A resampled 2.4 is tested as 2 but remains 2.4 in the output, since only the mask of this copy
  // is used.
  const auto rounded = PixelBlock::Create(out.Width(), out.Height(), out.Bands(), input.PixelType());
  RETURN_IF_FAILED(Convert(out, *rounded));
  RETURN_IF_FAILED(markInvalid(*rounded));
  for (std::int32_t band = 0; band < out.Bands(); ++band) out.Mask(band).Intersect(rounded->Mask(band));
  return S_OK;
}

void FillInvalid(PixelBlock& block, double value) {
  VisitPixelType(block.Type(), [&]<class T>(T) {
    const T filling = StoreValue<T>(value, Store::TruncateWrap);
    const std::int64_t count = block.Count();
    for (std::int32_t band = 0; band < block.Bands(); ++band) {
      const BitMask mask = block.Mask(band);
      T* const pixels = block.Pixels<T>(band);
      for (std::int64_t first = 0; first < count; first += 8) {
        if (mask.GetBits()[first / 8] == 0xFF) continue;  // all eight pixels are valid
        // The upper bound protects the memory after the block: with 10 pixels, the second group
        // covers only pixels 8 and 9.
        for (std::int64_t i = first; i < std::min(first + 8, count); ++i)
          pixels[i] = mask.IsValid(i) ? pixels[i] : filling;
      }
    }
  });
}

}  // namespace tovi
