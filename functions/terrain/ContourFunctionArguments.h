// Arguments of the contour function.
#pragma once

#include "functions/terrain/SlopeScaling.h"

namespace tovi {

enum toviContourType : std::int32_t { toviContourLines = 0, toviContourFill = 1, toviContourSmoothSurface = 2 };
inline constexpr Choice contourTypes[] = {
    {u"Lines", toviContourLines}, {u"Fill", toviContourFill}, {u"SmoothSurface", toviContourSmoothSurface}};

struct IContourFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "8662CBB7-5777-42FF-A764-26DDD8F1B87A"_guid;
  ARGUMENT(IUnknown*, DEM, .alias = u"Raster", .help = u"A DEM. Only its first band is used.")
  ARGUMENT(double, SigmaGaussian, .fallback = 2.5, .low = 0, .raisesToLowest = true,
           .help =
               u"How much the DEM is smoothed first: the standard deviation of a Gaussian filter in pixels. 0 does not "
               u"smooth.")
  ARGUMENT(
      toviContourType, ContourType, .choices = contourTypes, .codeIfAbsent = S_OK,
      .help =
          u"Lines: contour lines are 1, bold ones 2, and all other pixels NoData. To draw them over a hillshade, use "
          u"con(isnull(L), shade, 0). Fill: elevation zones, numbered from the lowest in the raster, up to 256 and "
          u"then again from the start; for the same numbers in all sheets, use Remap. SmoothSurface: the smoothed DEM.")
  ARGUMENT(double, ZBase, .onlyWith = {u"ContourType", {toviContourLines, toviContourFill}},
           .help = u"The elevation from which contours are counted.")
  ARGUMENT(
      std::int32_t, NumberOfContours, .low = 0, .raisesToLowest = true,
      .onlyWith = {u"ContourType", {toviContourLines, toviContourFill}},
      .help = u"The approximate number of contours in the whole raster, at round intervals. 0 uses ContourInterval.")
  ARGUMENT(double, ContourInterval, .fallback = 100, .onlyWith = {u"ContourType", {toviContourLines, toviContourFill}},
           .onlyWithout = u"NumberOfContours",
           .help = u"The contour interval, in the unit of the heights after ZFactor.")
  ARGUMENT(std::int32_t, NthContourLineInBold, .fallback = 5, .low = 0, .raisesToLowest = true,
           .onlyWith = {u"ContourType", {toviContourLines}},
           .help = u"The number of contours from one bold contour to the next, counted from ZBase. 0: none is bold.")
  ARGUMENT(double, ZFactor, .fallback = 1, .low = 0,
           .help = u"Factor for the heights, for example 3.28084 for contours in feet from heights in metres.")
};

}  // namespace tovi
