// Arguments of the subtraction of the flat earth's phase.
#pragma once

#include "functions/radar/RadarFunction.h"

namespace tovi {

struct ISubtractFlatEarthPhaseFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "CC15B89F-274F-4945-848E-6DAA9817FE40"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"Interferogram with complex pixels.")
  ARGUMENT(IUnknown*, ReferenceRaster, .help = u"The first image of the interferogram, on whose pixels it lies.")
};

}  // namespace tovi
