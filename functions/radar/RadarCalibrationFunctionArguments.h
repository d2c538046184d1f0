// Arguments of the radar calibration.
#pragma once

#include "functions/radar/RadarFunction.h"

namespace tovi {

// Leaving out the calibration type is no error: it has the code S_OK, and the value falls back to
// toviNoCalibration, so a raster alone is enough.
struct IRadarCalibrationFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "7C3D23E7-0F17-4EAF-A44B-9E7A97352FBD"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"A radar image as its product delivers it.")
  ARGUMENT_PUT_FIRST(toviRadarCalibration, CalibrationType, .fallback = toviNoCalibration, .choices = radarCalibrations,
                     .whenAbsent = S_OK, .help = helpOfCalibrationType)
};

}  // namespace tovi
