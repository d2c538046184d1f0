// Arguments of the function that joins bursts.
#pragma once

#include "functions/radar/RadarFunction.h"

namespace tovi {

struct IDeburstFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "C167FAFA-9088-4112-B3EC-FC2D5B6FA89B"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"Image that stacks its bursts one below the other, as Sentinel-1 products do.")
};

}  // namespace tovi
