// Arguments of the footprint function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

struct IFootprintFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "8CECE0C4-30F2-479B-97F0-3C0AFB10FBE5"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(IDoubleArray*, IncludedRanges, .need = Need::Always,
           .help =
               u"The lowest and the highest value of each band that count as covered, in pairs; the last pair also "
               u"serves the bands after it.")
};

using FootprintFunctionArguments = FunctionArguments<IFootprintFunctionArguments>;

}  // namespace tovi
