// Arguments of the statistics and histogram function.
#pragma once

#include "platform/host/rasters/StatisticsLists.h"
#include "platform/toolkit/arguments/ObjectLists.h"
#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi {

struct IStatisticsHistogramFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "48DED3E5-6F20-46AB-A058-64CF32136B83"_guid;
  static constexpr bool onlyRastersAcceptCatalogFields = true;
  ARGUMENT(IUnknown*, Raster, .acceptsCatalogFields = false)
  ARGUMENT(IRasterStatisticsArray*, Statistics, .kind = ArgumentKind::Statistics,
           .help = u"The statistics to set for each band. Pixels do not change.")
  ARGUMENT(IRasterHistogramArray*, Histograms, .kind = ArgumentKind::Statistics, .objectClass = u"RasterHistogram",
           .help = u"The histogram to set for each band.")
};

class StatisticsHistogramFunctionArguments final : public FunctionArguments<IStatisticsHistogramFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  // The argument can also be any other list of statistics, or its JSON text.
  HRESULT get_Statistics(IRasterStatisticsArray** out) override {
    return CopyToOutAsList(Statistics.Value(*this), out, /*codeIfAbsent=*/S_OK);
  }
  HRESULT get_Histograms(IRasterHistogramArray** out) override {
    return CopyToOutAsList(Histograms.Value(*this), out, /*codeIfAbsent=*/S_OK);
  }
};

}  // namespace tovi
