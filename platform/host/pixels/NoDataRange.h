// The range of values that count as NoData.
#pragma once

#include "platform/host/pixels/PixelRows.h"

namespace tovi {

// Programs round floating-point values when they write them as text, and resampling changes their last digits. So
// values near NoData count too, with the same tolerance as in GDAL. If NoData is an extreme value, like -3.4e38,
// interpolation with valid neighbours may have left any fraction of it, so all values down to a small fraction count.
// But -3.4e38 does not count as a fraction of the extreme value of F64, -1.8e308.
inline PixelRange NoDataRange(double noData, rstPixelType type) {
  type = RealPixelType(type);
  const auto [low, high] = QueryMinMax(type);
  if (!IsFloating(type) || !(noData >= low && noData <= high)) return {noData, noData};
  constexpr double leastPart = 1e-8;
  const double least = std::max(noDataMagnitude, std::fabs(noData) * leastPart);
  if (noData <= -noDataMagnitude) return {low, -least};
  if (noData >= noDataMagnitude) return {least, high};
  constexpr double tolerance = 2 * double{std::numeric_limits<float>::epsilon()};  // also for F64 made from F32
  const double nearer = noData * (1 - tolerance) / (1 + tolerance),
               farther = noData * (1 + tolerance) / (1 - tolerance);
  return {std::min(nearer, farther), std::max(nearer, farther)};
}

}  // namespace tovi
