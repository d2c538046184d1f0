// Arguments of the mask function.
#pragma once

#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

enum toviNoDataInterpretation : std::int32_t {
  toviNoDataMatchAny = 0,  // a pixel is NoData where any band says so; other values too
  toviNoDataMatchAll = 1,
};
inline constexpr Choice noDataInterpretations[] = {{u"MatchAny", toviNoDataMatchAny},
                                                   {u"MatchAll", toviNoDataMatchAll}};

// The last text and the last range serve all further bands.
struct IMaskFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "0CEAECA7-5468-4124-B362-F65C7A49BCCB"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(IStringArray*, NoDataValues)  // a text for each band, with blanks between its values
  // For each band the lowest and the highest value to keep; in the wrong order they keep all.
  ARGUMENT(IDoubleArray*, IncludedRanges, .alias = u"IncludeRanges")
};

struct IMaskFunctionArguments2 : Interface<IMaskFunctionArguments> {
  static constexpr GUID iid = "D726FD4B-BF1E-4447-AB48-4E357EF6F134"_guid;
  ARGUMENT(toviNoDataInterpretation, NoDataInterpretation, .choices = noDataInterpretations)
  ARGUMENT_ROW(bool, Invert, .resolves = false, .inJson = false)
};

}  // namespace tovi
