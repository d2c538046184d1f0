// Which numbers count as the one that a raster states for missing pixels.
#pragma once

#include "platform/host/pixels/PixelRows.h"

namespace tovi {

// Programs round floating numbers when they write them as text, and resampling alters their last digits. So those
// nearby count, too, as far away as for GDAL. Of the end of a range, mixing with neighbours may have left any part that
// is still beyond measure; but the end of single precision is nothing that was left of that of doubles.
inline PixelRange NoDataRange(double noData, rstPixelType type) {
  type = RealPixelType(type);
  const auto [low, high] = QueryMinMax(type);
  if (!IsFloating(type) || !(noData >= low && noData <= high)) return {noData, noData};
  constexpr double leastPart = 1e-8;
  const double least = std::max(beyondMeasure, std::fabs(noData) * leastPart);
  if (noData <= -beyondMeasure) return {low, -least};
  if (noData >= beyondMeasure) return {least, high};
  constexpr double digits = 2 * double{std::numeric_limits<float>::epsilon()};  // also of doubles, made of floats
  const double nearer = noData * (1 - digits) / (1 + digits), farther = noData * (1 + digits) / (1 - digits);
  return {std::min(nearer, farther), std::max(nearer, farther)};
}

}  // namespace tovi
