// Arguments of the function that lays one radar image on the pixels of another.
#pragma once

#include "functions/radar/RadarFunction.h"

namespace tovi {

struct ICoregistrationFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "4DF7FB09-562A-4C91-A365-50B3AB9CE570"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"The image that is moved.")
  ARGUMENT(IUnknown*, ReferenceRaster, .help = u"The image on whose pixels the other one comes to lie.")
  ARGUMENT(IUnknown*, DEM, .need = Need::Never, .help = helpOfOptionalDEM)
  ARGUMENT(bool, CorrectGeoid, .isUnset = true, .help = helpOfCorrectGeoid)
};

}  // namespace tovi
