// Arguments of the contour function.
#pragma once

#include "functions/terrain/SlopeScaling.h"

namespace tovi {

enum toviContourType : std::int32_t { toviContourLines = 0, toviContourFill = 1, toviContourSmoothSurface = 2 };
inline constexpr Choice contourTypes[] = {
    {u"Lines", toviContourLines}, {u"Fill", toviContourFill}, {u"SmoothSurface", toviContourSmoothSurface}};

struct IContourFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "8662CBB7-5777-42FF-A764-26DDD8F1B87A"_guid;
  ARGUMENT(IUnknown*, DEM, .alias = u"Raster")
  ARGUMENT(double, SigmaGaussian, .fallback = 2.5, .low = 0, .raises = true)  // pixels
  ARGUMENT(toviContourType, ContourType, .choices = contourTypes, .whenAbsent = S_OK)
  ARGUMENT(double, ZBase)                                             // the level from which all others are counted
  ARGUMENT(std::int32_t, NumberOfContours, .low = 0, .raises = true)  // in a block's range; 0: ContourInterval holds
  ARGUMENT(double, ContourInterval, .fallback = 100)
  ARGUMENT(std::int32_t, NthContourLineInBold, .fallback = 5, .low = 0, .raises = true)
  ARGUMENT(double, ZFactor, .fallback = 1, .low = 0)
};

}  // namespace tovi
