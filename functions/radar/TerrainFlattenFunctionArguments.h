// Arguments of terrain flattening.
#pragma once

#include "functions/radar/RadarFunction.h"

namespace tovi {

// Not a toviRadarCalibration.
inline constexpr std::int32_t flattenToGamma = 0, flattenToSigma = 2;  // any other number is sigma too
// Pairs the text of each choice with its number. The number 1 belongs to neither.
inline constexpr Choice flattenedQuantities[] = {{u"GammaNought", flattenToGamma}, {u"SigmaNought", flattenToSigma}};

// CalibrationType may hold numbers that are not among the choices. Code that reads it should
// therefore compare it with flattenToGamma and treat the rest as sigma: 2 is sigma, and so is 1.
struct ITerrainFlattenFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "97416523-7D95-407B-BCC3-452313421E16"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"Sentinel-1 image that is calibrated to beta nought.")
  ARGUMENT(IUnknown*, DEM, .help = u"Heights of the ground in metres.")
  ARGUMENT(bool, CorrectGeoid, .isUnset = true, .help = helpOfCorrectGeoid)
  ARGUMENT_PUT_FIRST(std::int32_t, CalibrationType, .fallback = flattenToSigma, .choices = flattenedQuantities,
                     .takesOthers = true, .resolves = false, .whenAbsent = S_OK,
                     .help =
                         u"What the backscatter of the output is related to: the area on the ground (SigmaNought) or "
                         u"across the beam (GammaNought).")
};

}  // namespace tovi
