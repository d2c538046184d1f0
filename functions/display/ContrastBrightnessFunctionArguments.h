// Arguments of the contrast and brightness function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

struct IContrastBrightnessFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "C00501C8-3CDA-4D36-80C0-0D66634221CE"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"An image of 8 bits; other pixels stay as they are.")
  ARGUMENT_PUT_FIRST(double, ContrastOffset,
                     .help =
                         u"More or less contrast, in percent: from 100 on only black and white are left, from -100 "
                         u"down only a middle grey.")
  ARGUMENT(double, BrightnessOffset,
           .help = u"More or less brightness, in percent of white; it is added before the contrast changes.")
};

}  // namespace tovi
