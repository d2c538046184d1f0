// Arguments of the interferogram.
#pragma once

#include "functions/radar/RadarFunction.h"

namespace tovi {

// Has the same iid as the interface in GenerateInterferogramFunction.cpp, so a change to the
// arguments has to be made in both places.
struct IGenerateInterferogramFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "19931599-6B0E-4955-A5D7-A9EF69E9C3C3"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"The second complex image, on the pixels of the first.")
  ARGUMENT(IUnknown*, ReferenceRaster,
           .help = u"The first complex image; the phase of the second is subtracted from its own.")
};

}  // namespace tovi
