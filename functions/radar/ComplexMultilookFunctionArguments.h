// Arguments of the multilook.
#pragma once

#include "functions/radar/RadarFunction.h"

namespace tovi {

// The identifier, the argument names, their order and their limits match the struct of this name
// in ComplexMultilookFunction.cpp, so a change to one belongs in the other too.
struct IComplexMultilookFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "B31A94DB-4A4D-4B76-AD77-5440287C3103"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(std::int32_t, AzimuthFactor, .fallback = 1, .low = 1,
           .help = u"How many rows of the image make one row of the output.")
  ARGUMENT(std::int32_t, RangeFactor, .fallback = 1, .low = 1,
           .help = u"How many columns of the image make one column of the output.")
};

}  // namespace tovi
