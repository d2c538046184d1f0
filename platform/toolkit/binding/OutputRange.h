// For functions that know only the range of their results.
#pragma once

#include "platform/host/rasters/RasterInfo.h"

namespace tovi {

// Gives every band statistics that contain only the range of possible results. Hosts can display it; functions that
// adapt to their input compute statistics from its pixels, because skip factors of 0 say that none were read.
inline void PutMinimumMaximum(IRasterInfo3* info, double minimum, double maximum) {
  const std::int32_t bands = CallGetter(info, &IRasterInfo::get_BandCount);
  for (std::int32_t band = 0; band < bands; ++band)
    info->put_Statistics(
        band,
        MakeStatistics({.isValid = true, .minimum = minimum, .maximum = maximum, .skipFactorX = 0, .skipFactorY = 0}));
}

}  // namespace tovi
