// Arguments of terrain flattening.
#pragma once

#include "functions/radar/RadarFunction.h"

namespace tovi {

// Not a toviRadarCalibration.
inline constexpr std::int32_t flattenToGamma = 0, flattenToSigma = 2;  // any other number is sigma too
inline constexpr Choice flattenedQuantities[] = {{u"GammaNought", flattenToGamma}, {u"SigmaNought", flattenToSigma}};

struct ITerrainFlattenFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "97416523-7D95-407B-BCC3-452313421E16"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(IUnknown*, DEM)
  ARGUMENT(bool, CorrectGeoid)
  ARGUMENT_PUT_FIRST(std::int32_t, CalibrationType, .fallback = flattenToSigma, .choices = flattenedQuantities,
                     .resolves = false, .whenAbsent = S_OK)
};

}  // namespace tovi
