// Arguments of the removal of the terrain's phase.
#pragma once

#include "functions/radar/RadarFunction.h"

namespace tovi {

// Raster and ReferenceRaster must fit together pixel by pixel, because the interferogram lies on
// the grid of its first image. CorrectGeoid starts out unset rather than as true or false.
struct IRemoveTopographicPhaseFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "ED43F7A3-33BD-4C10-800C-618B54EE75D6"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"Interferogram with complex pixels.")
  ARGUMENT(IUnknown*, ReferenceRaster, .help = u"The first image of the interferogram, on whose pixels it lies.")
  ARGUMENT(IUnknown*, DEM, .help = u"Heights of the ground in metres.")
  ARGUMENT(bool, CorrectGeoid, .resolves = false, .isUnset = true, .help = helpOfCorrectGeoid)
};

}  // namespace tovi
