#include "platform/host/pixels/CleanRead.h"

#include "platform/runtime/ErrorInfo.h"

namespace tovi {

static thread_local int cleanDepth = 0;

static void ClearInvalid(PixelBlock& block, std::int32_t band) noexcept {
  const BitMask mask = block.Mask(band);
  if (mask.AllValid()) return;
  const std::int64_t count = block.Count();
  const auto clear = [&](std::int64_t first, std::int64_t end) {
    const std::size_t bytes = block.BytesPerPixel();
    std::memset(block.Pixels(band) + static_cast<std::size_t>(first) * bytes, 0,
                static_cast<std::size_t>(end - first) * bytes);
  };
  const std::uint8_t *const bits = mask.GetBits(), *const lastBits = bits + MaskBytes(count);
  for (const std::uint8_t* next = bits; next < lastBits; ++next) {
    if (*next == 0xFF) continue;
    const std::uint8_t* const end = std::find_if(next, lastBits, [](std::uint8_t eight) { return eight != 0; });
    const std::int64_t first = 8 * (next - bits);
    if (end != next) {
      clear(first, std::min(8 * (end - bits), count));
      next = end - 1;  // the loop adds 1
      continue;
    }
    for (std::int64_t pixel = first; pixel < std::min(first + 8, count); ++pixel)
      if (!mask.IsValid(pixel)) clear(pixel, pixel + 1);
  }
}

CleanRead::FreshErrors::FreshErrors() noexcept {
  if (!IsReadingOrEditing()) ClearErrors();
}

CleanRead::CleanRead(PixelBlock& block) noexcept : m_block(block) { ++cleanDepth; }
CleanRead::~CleanRead() {
  if (--cleanDepth > 0) return;
  if (!m_isFilled) m_block.Clear();
  else
    for (std::int32_t band = 0; band < m_block.Bands(); ++band) ClearInvalid(m_block, band);
}

}  // namespace tovi
