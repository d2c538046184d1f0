// Arguments of the function that lays one radar image on the pixels of another.
#pragma once

#include "functions/radar/RadarFunction.h"

namespace tovi {

struct ICoregistrationFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "4DF7FB09-562A-4C91-A365-50B3AB9CE570"_guid;
  ARGUMENT(IUnknown*, Raster)           // the image that moves
  ARGUMENT(IUnknown*, ReferenceRaster)  // on whose pixels it comes to lie
  ARGUMENT(IUnknown*, DEM)              // the heights of the ground; without them it is level
  ARGUMENT(bool, CorrectGeoid)          // its heights are above sea level
};

}  // namespace tovi
