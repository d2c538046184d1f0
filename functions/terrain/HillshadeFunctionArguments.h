// Arguments of the hillshade function.
#pragma once

#include "functions/terrain/SlopeScaling.h"

namespace tovi {

enum toviHillshadeType : std::int32_t {
  toviHillshadeTraditional = 0,
  toviHillshadeMultidirectional = 1,
  toviHillshadeReserved = 2,  // refused
};
inline constexpr Choice hillshadeTypes[] = {{u"Traditional", toviHillshadeTraditional},
                                            {u"Multidirectional", toviHillshadeMultidirectional}};

struct IHillshadeFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "14A88F3B-6BEE-4F29-940B-F0D30D241D0D"_guid;
  ARGUMENT(IUnknown*, DEM, .alias = u"Raster")
  ARGUMENT(double, Azimuth, .fallback = 315, .low = 0, .high = 360)   // degrees; clockwise from north
  ARGUMENT(double, Altitude, .fallback = 45, .low = -90, .high = 90)  // degrees above the horizon
  ARGUMENT(double, ZFactor, .fallback = 1, .low = 0)
};

struct IMultidirectionalHillshadeArguments : ArgumentsInterface {
  static constexpr GUID iid = "21342005-467C-4792-854F-75BB20C7A24F"_guid;
  ARGUMENT(toviHillshadeType, HillshadeType, .fallback = toviHillshadeTraditional, .choices = hillshadeTypes)
};

}  // namespace tovi
