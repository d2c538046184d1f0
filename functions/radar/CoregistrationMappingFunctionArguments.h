// Arguments of the function that finds the pixels of one radar image in another.
#pragma once

#include "functions/radar/RadarFunction.h"

namespace tovi {

// The models that may tell where in the secondary image a place lies.
inline constexpr const char16_t* reverseXforms[] = {u"SARXform", u"RDXform"};

struct ICoregistrationMappingFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "28781D7E-0CD2-4B47-A844-013490DF20E5"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"The secondary image, in which places are looked for.")
  ARGUMENT(IUnknown*, ReferenceRaster, .help = u"The image whose pixels are looked for in the secondary one.")
  ARGUMENT(IUnknown*, DEM, .need = Need::Never, .help = helpOfOptionalDEM)
  ARGUMENT(bool, CorrectGeoid, .isUnset = true, .help = helpOfCorrectGeoid)
  ARGUMENT(String, ReverseXformName, .text = u"SARXform", .texts = reverseXforms,
           .help =
               u"Model that finds a place on the ground in the secondary image: SARXform, or the range-Doppler model "
               u"RDXform.")
};

}  // namespace tovi
