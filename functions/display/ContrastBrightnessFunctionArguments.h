// Arguments of the contrast and brightness function.
#pragma once

#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

struct IContrastBrightnessFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "C00501C8-3CDA-4D36-80C0-0D66634221CE"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT_PUT_FIRST(double, ContrastOffset)  // percent: from 100 on a threshold, from -100 down a middle grey
  ARGUMENT(double, BrightnessOffset)          // percent of 255, added before the contrast changes
};

}  // namespace tovi
