// Which numbers count as the one that a raster states for missing pixels.
#pragma once

#include <algorithm>
#include <limits>

#include "platform/host/pixels/PixelRows.h"

namespace tovi {

// Programs round floating numbers when they write them as text, and resampling alters their last digits. So those
// nearby count, too, as far away as for GDAL. From the ends of the range it may have made any number beyond measure.
inline PixelRange NoDataRange(double noData, rstPixelType type) {
  type = RealPixelType(type);
  const auto [low, high] = QueryMinMax(type);
  if (!IsFloating(type) || !(noData >= low && noData <= high)) return {noData, noData};
  if (noData <= -beyondMeasure) return {low, -beyondMeasure};
  if (noData >= beyondMeasure) return {beyondMeasure, high};
  constexpr double digits = 2 * double{std::numeric_limits<float>::epsilon()};  // also of doubles, made of floats
  const double nearer = noData * (1 - digits) / (1 + digits), farther = noData * (1 + digits) / (1 - digits);
  return {std::min(nearer, farther), std::max(nearer, farther)};
}

}  // namespace tovi
