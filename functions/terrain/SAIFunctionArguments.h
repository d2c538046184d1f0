// Arguments of the slope aspect index.
#pragma once

#include "functions/terrain/SlopeScaling.h"

namespace tovi {

struct ISAIFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "B1B58723-1FE1-4158-8AFE-A77EC8EC8785"_guid;
  ARGUMENT(IUnknown*, DEM, .alias = u"Raster", .help = helpOfSlopingHeights)
  ARGUMENT(double, ZFactor, .fallback = 1, .low = 0, .help = helpOfZFactor)
};

}  // namespace tovi
