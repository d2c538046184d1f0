// Arguments of the function that finds the pixels of one radar image in another.
#pragma once

#include "functions/radar/RadarFunction.h"

namespace tovi {

// The models that may tell where in the secondary image a place lies.
inline constexpr const char16_t* reverseXforms[] = {u"SARXform", u"RDXform"};

struct ICoregistrationMappingFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "28781D7E-0CD2-4B47-A844-013490DF20E5"_guid;
  ARGUMENT(IUnknown*, Raster)           // the secondary image
  ARGUMENT(IUnknown*, ReferenceRaster)  // whose pixels are looked for
  ARGUMENT(IUnknown*, DEM)              // the heights of the ground; without them it is level
  ARGUMENT(bool, CorrectGeoid)          // its heights are above sea level
  ARGUMENT(String, ReverseXformName, .text = u"SARXform", .texts = reverseXforms)
};

}  // namespace tovi
