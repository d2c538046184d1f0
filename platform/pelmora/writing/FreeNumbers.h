// Which numbers valid pixels leave free, so that one of them can stand for missing pixels.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "platform/host/rasters/Tally.h"

namespace tovi {

// What text and other files without NaN have for missing pixels.
inline constexpr double usualInTexts = -9999;

// A number below or above those of all valid pixels.
std::optional<double> FindFreeEnd(rstPixelType type, std::span<const Tally> tallies);

// Those of an integer type between the ends: of 32 bits only the highest, as that soon finds one.
class FreeNumbers {
 public:
  explicit FreeNumbers(rstPixelType type);
  void TakeValid(const PixelBlock& block, std::int32_t band);
  std::optional<double> Highest() const;

 private:
  std::int64_t m_lowest;
  std::vector<std::uint8_t> m_isUsed;
};

}  // namespace tovi
