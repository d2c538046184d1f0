// Arguments of the CCDC function.
#pragma once

#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

struct ICCDCFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "04D78906-E91D-451B-AAC9-E236FE860448"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(ILongArray*, BandIDs, .resolves = false)       // that are modelled, from 0; none: all
  ARGUMENT(ILongArray*, TmaskBandIDs, .resolves = false)  // in which clouds and shadows are looked for, from 0
  ARGUMENT(double, UpdatingFrequency, .fallback = 1, .low = 0, .resolves = false)  // in years
  ARGUMENT(double, ChiSquareProb, .fallback = 0.99, .low = std::numeric_limits<double>::denorm_min(), .high = 1,
           .resolves = false)
  ARGUMENT(std::int32_t, MinNumberAnomaly, .fallback = 6, .low = 1, .resolves = false)
};

}  // namespace tovi
