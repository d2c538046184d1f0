#include "platform/toolkit/writing/FreeNumbers.h"

#include "platform/host/pixels/NoDataRange.h"

namespace tovi {

FreeNumbers::FreeNumbers(rstPixelType type) {
  constexpr std::int64_t mostCandidates = 1 << 16;
  if (!IsReal(type)) return;
  const PixelRange all = QueryMinMax(type);
  const auto highest = static_cast<std::int64_t>(IsInteger(type) ? all.high : usualNoDataInTexts);
  m_lowest = highest + 1 - mostCandidates;
  if (IsInteger(type)) m_lowest = std::max(static_cast<std::int64_t>(all.low), m_lowest);
  m_isUsed.resize(static_cast<std::size_t>(highest + 1 - m_lowest));
}

void FreeNumbers::AddValidPixels(const PixelBlock& block, std::int32_t band) {
  if (m_isUsed.empty()) return;
  const BitMask mask = block.Mask(band);
  const bool allValid = mask.AllValid();
  const std::int64_t lowest = m_lowest, highest = lowest + std::ssize(m_isUsed) - 1;
  std::uint8_t* const isUsed = m_isUsed.data();
  VisitPixelType(block.Type(), [&](auto tag) {
    using Pixel = decltype(tag);
    const auto* const pixels = block.Pixels<Pixel>(band);
    for (std::int64_t i = 0; i < block.Count(); ++i) {
      std::int64_t number = lowest - 1;
      if constexpr (std::is_integral_v<Pixel>) number = pixels[i];
      else if (pixels[i] >= static_cast<Pixel>(lowest) && pixels[i] <= 0) number = std::llround(pixels[i]);
      if (number >= lowest && number <= highest && (allValid || mask.IsValid(i))) isUsed[number - lowest] = 1;
    }
  });
}

std::optional<double> FreeNumbers::Highest() const {
  const auto found = std::find(m_isUsed.rbegin(), m_isUsed.rend(), 0);
  if (found == m_isUsed.rend()) return std::nullopt;
  return static_cast<double>(m_lowest + (m_isUsed.rend() - found) - 1);
}

}  // namespace tovi
