// Arguments of the function that correlates two multidimensional rasters.
#pragma once

#include "functions/trend/Correlation.h"
#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

inline constexpr Choice correlationMethods[] = {
    {u"Pearson", toviPearson}, {u"Kendall", toviKendall}, {u"Spearman", toviSpearman}};

struct IRasterCorrelationFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "E233C3F6-D275-4F1F-A17B-CF2806E91718"_guid;
  ARGUMENT(IUnknown*, Raster1)
  ARGUMENT(IUnknown*, Raster2)
  ARGUMENT(toviCorrelationMethod, CorrelationMethod, .choices = correlationMethods, .putsAny = true, .resolves = false,
           .whenAbsent = S_OK)
  ARGUMENT(std::int32_t, Lag, .resolves = false)  // in slices; for several lags the largest, in both directions
  ARGUMENT(bool, ComputeCrossCorrelation, .resolves = false, .putsShort = true)  // at each lag
  ARGUMENT(bool, ComputeMaxCorrelation, .resolves = false, .putsShort = true)    // at the lag where it is largest
  ARGUMENT(bool, ComputePValue, .resolves = false, .putsShort = true)
};

}  // namespace tovi
