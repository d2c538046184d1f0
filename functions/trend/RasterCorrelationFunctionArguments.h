// Arguments of the function that correlates two multidimensional rasters.
#pragma once

#include "functions/trend/Correlation.h"
#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

inline constexpr Choice correlationMethods[] = {
    {u"Pearson", toviPearson}, {u"Kendall", toviKendall}, {u"Spearman", toviSpearman}};

struct IRasterCorrelationFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "E233C3F6-D275-4F1F-A17B-CF2806E91718"_guid;
  ARGUMENT(IUnknown*, Raster1, .help = u"The first multidimensional raster, with at least two slices.")
  ARGUMENT(
      IUnknown*, Raster2,
      .help =
          u"The second multidimensional raster, with at least two slices. Its slices pair with those of the same date "
          u"and variable; a pixel's gaps are left out.")
  ARGUMENT(
      toviCorrelationMethod, CorrelationMethod, .choices = correlationMethods, .putsAny = true, .resolves = false,
      .whenAbsent = S_OK,
      .help =
          u"Pearson measures how well a straight line fits; Kendall and Spearman only compare which values are larger. "
          u"Kendall's tau is tau-a, which ties lower.")
  ARGUMENT(std::int32_t, Lag, .resolves = false,
           .help =
               u"By how many slices the second series is later than the first; with results for several lags, the "
               u"largest in both directions.")
  ARGUMENT(bool, ComputeCrossCorrelation, .resolves = false, .putsShort = true,
           .help = u"Gives a band for each lag from -Lag to Lag.")
  ARGUMENT(bool, ComputeMaxCorrelation, .resolves = false, .putsShort = true,
           .help = u"Gives the largest correlation between -Lag and Lag, and the lag at which it is found.")
  ARGUMENT(bool, ComputePValue, .resolves = false, .putsShort = true,
           .help = u"Adds how probable such a correlation would be by chance.")
};

}  // namespace tovi
