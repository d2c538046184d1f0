// Arguments of the threshold function, and its own interface.
#pragma once

#include "platform/host/rasters/StatisticsLists.h"
#include "platform/toolkit/arguments/ObjectLists.h"
#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi {

enum toviThresholdType : std::int32_t { toviThresholdConstant = 0, toviThresholdOtsu = 1 };
inline constexpr Choice thresholdTypes[] = {{u"Constant", toviThresholdConstant}, {u"Otsu", toviThresholdOtsu}};

struct IThresholdFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "3F809515-E6C8-4BA4-9DAD-0DF349B3F704"_guid;
  ARGUMENT_SETTER_FIRST(IUnknown*, Raster)
  ARGUMENT(toviThresholdType, ThresholdType, .fallback = toviThresholdOtsu, .choices = thresholdTypes,
           .codeIfAbsent = S_OK, .onlyWithout = u"Thresholds",
           .help = u"Whether the thresholds are given, or computed from the histogram of each band by Otsu's method.")
  ARGUMENT(IDoubleArray*, Thresholds, .need = Need::Depends,
           .help =
               u"The lowest value of each band that becomes 1; lower values become 0. The last threshold applies to "
               u"all further bands. Thresholds replace ThresholdType.")
  ARGUMENT(IArray*, Histograms, .kind = ArgumentKind::Statistics, .objectClass = u"RasterHistogram",
           .acceptsCatalogFields = false, .onlyWithout = u"Thresholds",
           .help = u"The histogram of each band, instead of those of the raster.")
};

class ThresholdFunctionArguments final : public FunctionArguments<IThresholdFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  // Returns any list of histograms, or a single one, as an array.
  HRESULT get_Histograms(IArray** out) override {
    const HRESULT result = CopyToOutAsArray<IRasterHistogramArray>(Histograms.Value(*this), out);
    return result == S_FALSE ? FunctionArguments::get_Histograms(out) : result;
  }
};

struct IThresholdFunction : Interface<> {
  static constexpr GUID iid = "AA0F3A1F-2102-4668-91C0-74DFE044378A"_guid;
  // Uses the method of the last Bind. Returns the largest double if there is no threshold, so that no pixel reaches it.
  virtual HRESULT ComputeThreshold(IRasterHistogram* histogram, double* out) = 0;
};

}  // namespace tovi
