// For functions that know the range of their results, and nothing more about them.
#pragma once

#include "platform/pelmora/function/RasterInfo.h"

namespace tovi {

// Every band gets statistics that hold only this range.
inline void PutMinimumMaximum(IRasterInfo3* info, double minimum, double maximum) {
  std::int32_t bands = 0;
  info->get_BandCount(&bands);
  for (std::int32_t band = 0; band < bands; ++band)
    info->put_Statistics(band, MakeStatistics({.isValid = true, .minimum = minimum, .maximum = maximum}));
}

}  // namespace tovi
