// Arguments of the curvature function.
#pragma once

#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

enum toviCurvatureType : std::int32_t {
  toviCurvatureStandard = 0,
  toviCurvatureProfile = 1,   // along the slope
  toviCurvaturePlanform = 2,  // across it; other values too
};
inline constexpr Choice curvatureTypes[] = {
    {u"Standard", toviCurvatureStandard}, {u"Profile", toviCurvatureProfile}, {u"Planform", toviCurvaturePlanform}};

struct ICurvatureFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "67D656E6-D7B1-4819-AF72-BBB6C1AEEAD4"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(toviCurvatureType, Type, .alias = u"CurvatureType", .choices = curvatureTypes, .jsonName = u"CurvatureType",
           .whenAbsent = S_OK)
  ARGUMENT(double, ZFactor, .fallback = 1, .low = 0)
};

}  // namespace tovi
