// Arguments of the mask function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

enum toviNoDataInterpretation : std::int32_t {
  toviNoDataMatchAny = 0,  // a pixel is NoData where any band says so; other values too
  toviNoDataMatchAll = 1,
};
inline constexpr Choice noDataInterpretations[] = {{u"MatchAny", toviNoDataMatchAny},
                                                   {u"MatchAll", toviNoDataMatchAll}};

struct IMaskFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "0CEAECA7-5468-4124-B362-F65C7A49BCCB"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(IStringArray*, NoDataValues,
           .help =
               u"The values that become NoData: a text for each band, with blanks between its values; the last text "
               u"serves all further bands.")
  ARGUMENT(
      IDoubleArray*, IncludedRanges, .alias = u"IncludeRanges",
      .help =
          u"The lowest and the highest value to keep, for each band in turn; the last pair serves all further bands.")
};

struct IMaskFunctionArguments2 : Interface<IMaskFunctionArguments> {
  static constexpr GUID iid = "D726FD4B-BF1E-4447-AB48-4E357EF6F134"_guid;
  ARGUMENT(toviNoDataInterpretation, NoDataInterpretation, .choices = noDataInterpretations,
           .help = u"Whether a pixel becomes NoData when any band says so, or only when all do.")
  ARGUMENT_ROW(bool, Invert, .resolves = false,
               .help = u"Whether the pixels that would stay become NoData, and the others stay.")
};

}  // namespace tovi
