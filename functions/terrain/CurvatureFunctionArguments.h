// Arguments of the curvature function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

enum toviCurvatureType : std::int32_t {
  toviCurvatureStandard = 0,
  toviCurvatureProfile = 1,   // along the slope
  toviCurvaturePlanform = 2,  // across it; other values too
};
// Names for the three types. Numbers outside this list still have a meaning, since the function
// treats them as Planform.
inline constexpr Choice curvatureTypes[] = {
    {u"Standard", toviCurvatureStandard}, {u"Profile", toviCurvatureProfile}, {u"Planform", toviCurvaturePlanform}};

struct ICurvatureFunctionArguments : ArgumentsInterface {
  // Clients ask for the interface by this ID and rely on the methods behind it, so another set or
  // order of methods needs a new ID.
  static constexpr GUID iid = "67D656E6-D7B1-4819-AF72-BBB6C1AEEAD4"_guid;
  // An even slope of 6, 10 and 14 has the second difference 6 - 20 + 14 = 0. Without the 14, which
  // then counts as 10, it is -4, and the slope seems to bend.
  ARGUMENT(IUnknown*, Raster,
           .help =
               u"Heights of the surface, in a single band. Its outermost pixels, and those beside gaps, come out "
               u"wrong: the cells that they lack count as level with them.")
  ARGUMENT(toviCurvatureType, Type, .alias = u"CurvatureType", .choices = curvatureTypes, .jsonName = u"CurvatureType",
           .whenAbsent = S_OK,
           .help =
               u"Measures how the surface bends altogether (Standard), along the slope (Profile) or across it "
               u"(Planform), in hundredths. On a dome Standard and Planform are above 0, and Profile is below.")
  ARGUMENT(double, ZFactor, .fallback = 1, .low = 0,
           .help =
               u"Multiplies the heights, to bring them into the unit of the cells; 1 does so by the unit that the file "
               u"states.")
};

}  // namespace tovi
