// Arguments of the LandTrendr function.
#pragma once

#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

struct ILandTrendrFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "8D4DF7CC-CAAF-464E-8DD0-F6DAD028DF41"_guid;
  static constexpr double above0 = std::numeric_limits<double>::denorm_min(), below1 = 1 - 0x1p-53;
  ARGUMENT(IUnknown*, Raster)
  // The name of the band in which changes are looked for; empty: the first.
  ARGUMENT(String, ProcessingBand, .resolves = false)
  // "06-30" or "2020-06-30"; empty: the first of July.
  ARGUMENT(String, SnappingDate, .resolves = false)
  ARGUMENT(std::int32_t, MaxSegments, .fallback = 6, .low = 1, .resolves = false)
  ARGUMENT(double, SpikeThreshold, .fallback = 0.9, .low = 0, .high = 1, .resolves = false)
  ARGUMENT(std::int32_t, MinObs, .fallback = 6, .low = 1, .resolves = false)  // years
  ARGUMENT(std::int32_t, VertexCountOvershoot, .fallback = 3, .low = 0, .resolves = false)
  ARGUMENT(bool, PreventOneYearRecovery, .resolves = false, .putsShort = true)
  ARGUMENT(double, RecoveryThreshold, .fallback = 0.25, .low = above0, .high = 1, .resolves = false)
  ARGUMENT(double, PValueThreshold, .fallback = 0.01, .low = above0, .high = below1, .resolves = false)
  ARGUMENT(double, BestModelProportion, .fallback = 1.25, .low = 1, .resolves = false)
  // Whether recovering pixels gain in value.
  ARGUMENT(bool, RecoveryIncreaseTrend, .fallback = 1, .resolves = false, .putsShort = true)
  ARGUMENT(bool, OutputOtherBands, .fallback = 1, .resolves = false, .putsShort = true)
};

}  // namespace tovi
