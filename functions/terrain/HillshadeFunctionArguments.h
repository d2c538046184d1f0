// Arguments of the hillshade function.
#pragma once

#include "functions/terrain/SlopeScaling.h"

namespace tovi {

enum toviHillshadeType : std::int32_t {
  toviHillshadeTraditional = 0,
  toviHillshadeMultidirectional = 1,
  toviHillshadeReserved = 2,  // refused
};
// The reserved type is left out, so that it is not offered as a choice.
inline constexpr Choice hillshadeTypes[] = {{u"Traditional", toviHillshadeTraditional},
                                            {u"Multidirectional", toviHillshadeMultidirectional}};

// For example, 315 is a light in the northwest: HillshadeFunction turns it into the angle 360 -
// 315 + 90 = 135 degrees, counted anticlockwise from east.
inline constexpr const char16_t* helpOfAzimuth = u"The direction of the light, in degrees clockwise from north.";
inline constexpr const char16_t* helpOfAltitude =
    u"The angle of the light above the horizon, in degrees. Slopes are shaded, but cast no shadows on other ground.";

// Azimuth and Altitude apply to the traditional type only, since the multidirectional one brings
// its own six lights. ZFactor applies to both, but counts double with several lights: 1 works as 2
// there.
struct IHillshadeFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "14A88F3B-6BEE-4F29-940B-F0D30D241D0D"_guid;
  ARGUMENT(IUnknown*, DEM, .alias = u"Raster", .help = helpOfSlopingHeights)
  ARGUMENT(double, Azimuth, .fallback = 315, .low = 0, .high = 360,
           .onlyWith = {u"HillshadeType", {toviHillshadeTraditional}}, .help = helpOfAzimuth)
  ARGUMENT(double, Altitude, .fallback = 45, .low = -90, .high = 90,
           .onlyWith = {u"HillshadeType", {toviHillshadeTraditional}}, .help = helpOfAltitude)
  ARGUMENT(double, ZFactor, .fallback = 1, .low = 0, .help = helpOfZFactor)
};

// HillshadeType has an interface and iid of its own, so the methods of IHillshadeFunctionArguments
// keep their places. COM callers get from one to the other by QueryInterface.
struct IMultidirectionalHillshadeArguments : ArgumentsInterface {
  static constexpr GUID iid = "21342005-467C-4792-854F-75BB20C7A24F"_guid;
  ARGUMENT(toviHillshadeType, HillshadeType, .fallback = toviHillshadeTraditional, .choices = hillshadeTypes,
           .help =
               u"Traditional has one light, at Azimuth and Altitude. Multidirectional combines six lights, which also "
               u"show the relief of slopes that face away.")
};

}  // namespace tovi
