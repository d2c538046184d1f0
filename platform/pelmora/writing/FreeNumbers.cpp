#include "platform/pelmora/writing/FreeNumbers.h"

#include <algorithm>

#include "platform/host/pixels/NoDataRange.h"

namespace tovi {

std::optional<double> FindFreeEnd(rstPixelType type, std::span<const Tally> tallies) {
  const PixelRange all = QueryMinMax(type);
  PixelRange used = Tally().Range();
  for (const Tally& tally : tallies)
    used = {std::min(used.low, tally.Range().low), std::max(used.high, tally.Range().high)};
  if (IsFloating(type)) {
    for (const double number : {usualInTexts, all.low, all.high})
      if (const PixelRange taken = NoDataRange(number, type); used.low > taken.high || used.high < taken.low)
        return number;
    return std::nullopt;
  }
  if (!IsInteger(type)) return std::nullopt;
  const bool isSigned = all.low < 0;
  if (isSigned && used.low > all.low) return all.low;
  if (used.high < all.high) return all.high;
  if (used.low > all.low) return all.low;
  return std::nullopt;
}

FreeNumbers::FreeNumbers(rstPixelType type) {
  constexpr std::int64_t most = 1 << 16;
  const PixelRange all = QueryMinMax(type);
  const std::int64_t end = IsInteger(type) ? static_cast<std::int64_t>(all.high) + 1 : 0;
  m_lowest = IsInteger(type) ? std::max(static_cast<std::int64_t>(all.low), end - most) : 0;
  m_isUsed.resize(static_cast<std::size_t>(end - m_lowest));
}

void FreeNumbers::TakeValid(const PixelBlock& block, std::int32_t band) {
  if (m_isUsed.empty()) return;
  const BitMask mask = block.Mask(band);
  const bool allValid = mask.AllValid();
  const std::int64_t lowest = m_lowest;
  std::uint8_t* const isUsed = m_isUsed.data();
  VisitPixelType(block.Type(), [&](auto tag) {
    const auto* const pixels = block.Pixels<decltype(tag)>(band);
    for (std::int64_t i = 0; i < block.Count(); ++i)
      if (const auto number = static_cast<std::int64_t>(pixels[i]); number >= lowest && (allValid || mask.IsValid(i)))
        isUsed[number - lowest] = 1;
  });
}

std::optional<double> FreeNumbers::Highest() const {
  const auto found = std::find(m_isUsed.rbegin(), m_isUsed.rend(), 0);
  if (found == m_isUsed.rend()) return std::nullopt;
  return static_cast<double>(m_lowest + (m_isUsed.rend() - found) - 1);
}

}  // namespace tovi
