// Which numbers valid pixels leave free, so that one of them can stand for missing pixels.
#pragma once

#include "platform/host/rasters/Tally.h"

namespace tovi {

// What text and other files without NaN have for missing pixels.
inline constexpr double usualInTexts = -9999;

// The highest numbers of an integer type, and of a floating one whole numbers from that of texts downwards.
class FreeNumbers {
 public:
  explicit FreeNumbers(rstPixelType type);
  void TakeValid(const PixelBlock& block, std::int32_t band);
  std::optional<double> Highest() const;

 private:
  std::int64_t m_lowest = 0;
  std::vector<std::uint8_t> m_isUsed;
};

}  // namespace tovi
