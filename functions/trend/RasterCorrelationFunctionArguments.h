// Arguments of the function that correlates two multidimensional rasters.
#pragma once

#include "functions/trend/Correlation.h"
#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi {

// Declares what users can set for the correlation of two rasters, with names, choices and help
// texts. The function reads these arguments when it is bound.
inline constexpr Choice correlationMethods[] = {
    {u"Pearson", toviPearson}, {u"Kendall", toviKendall}, {u"Spearman", toviSpearman}};

// The arguments for lags work together. ComputeCrossCorrelation takes precedence over
// ComputeMaxCorrelation, and the sign of Lag matters only if neither is set.
struct IRasterCorrelationFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "E233C3F6-D275-4F1F-A17B-CF2806E91718"_guid;
  static constexpr bool onlyRastersAcceptCatalogFields = true;
  // This raster is the fixed side of each pair: with a Lag of 2, its slice 0 meets slice 2 of
  // Raster2, and with -2, its slice 2 meets slice 0.
  ARGUMENT(IUnknown*, Raster1, .help = u"The first multidimensional raster, with at least two slices.")
  ARGUMENT(IUnknown*, Raster2,
           .help =
               u"The second multidimensional raster, with at least two slices. Slices with the same date and variable "
               u"are paired. Pairs with NoData are ignored.")
  ARGUMENT(toviCorrelationMethod, CorrelationMethod, .choices = correlationMethods, .settersAcceptAnyNumber = true,
           .codeIfAbsent = S_OK,
           .help =
               u"Pearson measures linear correlation. Kendall (tau-a) and Spearman are rank correlations. Ties lower "
               u"Kendall's tau.")
  ARGUMENT(std::int32_t, Lag,
           .help = u"The lag of the second series, in slices. For several lags, it is the largest in both directions.")
  ARGUMENT(bool, ComputeCrossCorrelation, .storesBooleanAsShort = true,
           .help = u"Whether the output has a band for each lag from -Lag to Lag.")
  ARGUMENT(bool, ComputeMaxCorrelation, .storesBooleanAsShort = true,
           .help = u"Whether the output has the largest correlation between -Lag and Lag, and its lag.")
  ARGUMENT(bool, ComputePValue, .storesBooleanAsShort = true, .help = u"Whether the output also has the p-value.")
};

}  // namespace tovi
