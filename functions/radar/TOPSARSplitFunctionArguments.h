// Arguments of the split of TOPS images.
#pragma once

#include "functions/radar/RadarFunction.h"

namespace tovi {

// The limits apply to each index by itself: neither can be below 1, and LastBurstIndex also has an
// upper limit. Nothing here compares the two with each other.
struct ITOPSARSplitFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "9FE125B7-D99E-419B-914D-2EF7602593F1"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(std::int32_t, FirstBurstIndex, .fallback = 1, .low = 1, .resolves = false,
           .help = u"First burst that is kept; bursts count from 1.")
  ARGUMENT(std::int32_t, LastBurstIndex, .fallback = 1, .low = 1, .high = 9999, .resolves = false,
           .help = u"Last burst that is kept; bursts count from 1.")
};

}  // namespace tovi
