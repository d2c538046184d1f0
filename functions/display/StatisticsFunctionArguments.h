// Arguments of the focal statistics function.
#pragma once

#include "platform/toolkit/arguments/TypedArguments.h"
#include "platform/toolkit/kernels/FocalFilter.h"

namespace tovi {

inline constexpr Choice focalStatistics[] = {
    {u"Min", toviFocalMinimum},       {u"Max", toviFocalMaximum},
    {u"Mean", toviFocalMean},         {u"StandardDeviation", toviFocalStandardDeviation},
    {u"Median", toviFocalMedian},     {u"Majority", toviFocalMajority},
    {u"Minority", toviFocalMinority},
};

inline constexpr std::int32_t largestFocalSide = 1 << 14;  // the cells of one such window fill gigabytes

struct IStatisticsFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "FB704D6A-F5DA-4B34-9243-BBC720564285"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(toviFocalStatistic, Type, .fallback = toviFocalMean, .choices = focalStatistics,
           .jsonName = u"StatisticsType", .help = u"The statistic that is computed from the window around each pixel.")
  ARGUMENT_SETTER_FIRST(std::int32_t, Columns, .fallback = 3, .alias = u"KernelColumns", .low = 1,
                        .high = largestFocalSide, .settersAcceptAnyNumber = true,
                        .help = u"The width of the window, in pixels.")
  ARGUMENT_SETTER_FIRST(std::int32_t, Rows, .fallback = 3, .alias = u"KernelRows", .low = 1, .high = largestFocalSide,
                        .settersAcceptAnyNumber = true, .help = u"The height of the window, in pixels.")
};

struct IStatisticsFunctionArguments2 : Interface<IStatisticsFunctionArguments> {
  static constexpr GUID iid = "423CEE17-6B43-4EBB-819E-8D36536C7BE8"_guid;
  ARGUMENT_SETTER_FIRST(
      bool, FillNoDataOnly,
      .help = u"Whether only NoData pixels get a value from their neighbours, and all others stay unchanged.")
};

}  // namespace tovi
