// Arguments of the contour function.
#pragma once

#include "functions/terrain/SlopeScaling.h"

namespace tovi {

enum toviContourType : std::int32_t { toviContourLines = 0, toviContourFill = 1, toviContourSmoothSurface = 2 };
inline constexpr Choice contourTypes[] = {
    {u"Lines", toviContourLines}, {u"Fill", toviContourFill}, {u"SmoothSurface", toviContourSmoothSurface}};

struct IContourFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "8662CBB7-5777-42FF-A764-26DDD8F1B87A"_guid;
  ARGUMENT(IUnknown*, DEM, .alias = u"Raster", .help = u"Heights of the surface; only the first band counts.")
  ARGUMENT(
      double, SigmaGaussian, .fallback = 2.5, .low = 0, .raises = true,
      .help = u"How much the surface is smoothed first: the standard deviation of a Gaussian in pixels, 0 for none.")
  ARGUMENT(
      toviContourType, ContourType, .choices = contourTypes, .whenAbsent = S_OK,
      .help =
          u"Draws lines as 1 and bold ones as 2 and leaves the rest missing: con(isnull(L), shade, 0) draws them "
          u"over a picture. Or fills the zones between them with numbers up to 256, which then begin anew, or "
          u"shows only the smoothed surface. Cells beside a line belong to the lower zone. Zones are numbered from "
          u"the lowest one in the raster, so sheets differ; Remap gives the same numbers everywhere.")
  ARGUMENT(double, ZBase, .onlyWith = {u"ContourType", {toviContourLines, toviContourFill}},
           .help = u"Height from which the levels of all contours are counted.")
  ARGUMENT(std::int32_t, NumberOfContours, .low = 0, .raises = true,
           .onlyWith = {u"ContourType", {toviContourLines, toviContourFill}},
           .help = u"About how many levels the whole raster gets, at round distances; 0: ContourInterval counts.")
  ARGUMENT(double, ContourInterval, .fallback = 100, .onlyWith = {u"ContourType", {toviContourLines, toviContourFill}},
           .onlyWithout = u"NumberOfContours",
           .help = u"Height from one contour to the next, in the raster's own unit and after ZFactor.")
  ARGUMENT(std::int32_t, NthContourLineInBold, .fallback = 5, .low = 0, .raises = true,
           .onlyWith = {u"ContourType", {toviContourLines}},
           .help = u"One contour in so many, counted from ZBase, is bold; 0: none.")
  ARGUMENT(double, ZFactor, .fallback = 1, .low = 0,
           .help = u"Multiplies the heights, for instance by 3.28084 for contours in feet over heights in metres.")
};

}  // namespace tovi
