/*
 * Answers three getters of the stretch arguments: statistics and histograms go out as typed
 * arrays, and the number of standard deviations comes from its alias if that is set, else from the
 * inherited getter.
 */
#include "functions/display/StretchFunctionArguments.h"

#include "platform/host/rasters/StatisticsLists.h"
#include "platform/pelmora/arguments/ObjectLists.h"

namespace tovi {

HRESULT StretchFunctionArguments::get_Statistics(IArray** out) {
  return HandOutAsArray<IRasterStatisticsArray>(Statistics.Value(*this), out);
}

HRESULT StretchFunctionArguments::get_Histograms(IArray** out) {
  return HandOutAsArray<IRasterHistogramArray>(Histograms.Value(*this), out);
}

HRESULT StretchFunctionArguments::get_NumberOfStandardDeviations(double* out) {
  if (out && Get(NumberOfStandardDeviations.alias, out) == S_OK) return S_OK;
  return FunctionArguments::get_NumberOfStandardDeviations(out);
}

}  // namespace tovi
