// Finds values that no valid pixel has, so that one of them can be the NoData value.
#pragma once

#include "platform/host/rasters/Tally.h"

namespace tovi {

// The usual NoData value of text files and other formats without NaN.
inline constexpr double usualNoDataInTexts = -9999;

// The candidates are the highest values of an integer type, or for floating-point types the integers from
// usualNoDataInTexts downwards.
class FreeNumbers {
 public:
  explicit FreeNumbers(rstPixelType type);
  void AddValidPixels(const PixelBlock& block, std::int32_t band);
  std::optional<double> Highest() const;  // empty if valid pixels have all candidates

 private:
  std::int64_t m_lowest = 0;
  std::vector<std::uint8_t> m_isUsed;  // for each number from m_lowest on
};

}  // namespace tovi
