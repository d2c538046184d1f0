// For functions that know the range of their results, and nothing more about them.
#pragma once

#include "platform/host/rasters/RasterInfo.h"

namespace tovi {

// Every band gets statistics that hold only the range that the results can have. A host can show it; functions that
// adapt to their input look at the pixels instead.
inline void PutMinimumMaximum(IRasterInfo3* info, double minimum, double maximum) {
  const std::int32_t bands = Ask(info, &IRasterInfo::get_BandCount);
  for (std::int32_t band = 0; band < bands; ++band)
    info->put_Statistics(
        band,
        MakeStatistics({.isValid = true, .minimum = minimum, .maximum = maximum, .skipFactorX = 0, .skipFactorY = 0}));
}

}  // namespace tovi
