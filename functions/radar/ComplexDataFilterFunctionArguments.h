// Arguments of the filter for interferograms.
#pragma once

#include "functions/radar/RadarFunction.h"

namespace tovi {

inline constexpr Choice complexDataFilters[] = {{u"Goldstein", 0}};

struct IComplexDataFilterFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "3952CF61-5D40-4E7F-BE30-28959D9AEB61"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(std::int32_t, Method, .choices = complexDataFilters, .putsAny = true)
  ARGUMENT(double, SmoothAlpha, .fallback = 0.5, .low = 0, .high = 1)  // 0 filters nothing
  // Each square of the inner width is taken from the middle of a filtered one of the outer width, a power of two.
  ARGUMENT(std::int32_t, InnerBlockWidth, .fallback = 8, .low = 1)
  ARGUMENT(std::int32_t, OuterBlockWidth, .fallback = 64, .low = 1)
};

}  // namespace tovi
