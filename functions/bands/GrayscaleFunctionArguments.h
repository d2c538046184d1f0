// Arguments of the grayscale function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

struct IGrayscaleFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "8CE85547-6AD1-4748-BC50-446FE423AEA3"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"An image of several bands.")
  ARGUMENT(IDoubleArray*, ConversionParameters,
           .help = u"The weight of each band, in any scale; without it red, green and blue count as the eye sees them.")
};

}  // namespace tovi
