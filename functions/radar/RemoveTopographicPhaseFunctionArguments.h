// Arguments of the removal of the terrain's phase.
#pragma once

#include "functions/radar/RadarFunction.h"

namespace tovi {

struct IRemoveTopographicPhaseFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "ED43F7A3-33BD-4C10-800C-618B54EE75D6"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(IUnknown*, ReferenceRaster)
  ARGUMENT(IUnknown*, DEM)
  ARGUMENT(bool, CorrectGeoid, .resolves = false)
};

}  // namespace tovi
