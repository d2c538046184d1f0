// Arguments of the radiometric calibration of Sentinel-1.
#pragma once

#include "functions/radar/RadarFunction.h"

namespace tovi {

// Without a CalibrationType the value is toviNoCalibration and the code S_OK. Choices and help
// come from RadarFunction.h, so an edit there also changes this argument.
struct IS1RadiometricCalibrationFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "617DA161-8002-4F93-B59A-17257C94324C"_guid;
  ARGUMENT(IUnknown*, Raster, .resolves = false,
           .help = u"A Sentinel-1 image: the folder of its product, or a TIFF file that an earlier step made of it.")
  ARGUMENT(toviRadarCalibration, CalibrationType, .fallback = toviNoCalibration, .choices = radarCalibrations,
           .whenAbsent = S_OK, .help = helpOfCalibrationType)
};

}  // namespace tovi
