// Arguments of the function that extracts the wind over the sea.
#pragma once

#include "functions/radar/RadarFunction.h"

namespace tovi {

struct IOceanWindExtractionFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "2BBFA486-ABB4-4330-B35A-5F9394892515"_guid;
  ARGUMENT(IUnknown*, Raster,
           .help =
               u"Image of the sea in the polarisation VV or HH, not in decibels. It leaves open whether the wind blows "
               u"eastwards, as is given, or the opposite way.")
};

}  // namespace tovi
