// For functions that know the range of their results, and nothing more about them.
#pragma once

#include "platform/host/rasters/RasterInfo.h"

namespace tovi {

inline void PutStatisticsOfAllBands(IRasterInfo3* info, const BandStatistics& values) {
  std::int32_t bands = 0;
  info->get_BandCount(&bands);
  for (std::int32_t band = 0; band < bands; ++band) info->put_Statistics(band, MakeStatistics(values));
}

// Every band gets statistics that hold only this range.
inline void PutMinimumMaximum(IRasterInfo3* info, double minimum, double maximum) {
  PutStatisticsOfAllBands(info, {.isValid = true, .minimum = minimum, .maximum = maximum});
}

// The same for a range that the results may have, but seldom fill. A host can show it; functions that adapt to their
// input look at the pixels instead.
inline void PutPossibleRange(IRasterInfo3* info, double minimum, double maximum) {
  PutStatisticsOfAllBands(
      info, {.isValid = true, .minimum = minimum, .maximum = maximum, .skipFactorX = 0, .skipFactorY = 0});
}

}  // namespace tovi
