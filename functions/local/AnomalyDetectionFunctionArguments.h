// Arguments of the anomaly detection function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

enum toviAnomalyMethod : std::int32_t {
  toviAnomalyRXD = 0,  // the detector of Reed and Xiaoli Yu
  toviAnomalyUTD,      // the uniform target detector, which compares with a pixel of ones
};
inline constexpr Choice anomalyMethods[] = {{u"RXD", toviAnomalyRXD}, {u"UTD", toviAnomalyUTD}};

struct IAnomalyDetectionFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "CB154AE2-E8FD-4E33-86D8-19FF4E21A744"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(toviAnomalyMethod, DetectionMethod, .choices = anomalyMethods, .resolves = false, .whenAbsent = S_OK,
           .help =
               u"RXD scores pixels by their distance from their surroundings, UTD as targets that are bright in all "
               u"bands. Scores are divided by the number of pixels around, less one. Those above 1 count as 1, or are "
               u"missing where they reach ten times the mean of the first band around the pixel.")
  ARGUMENT(bool, ComputeGlobalMean, .resolves = false, .putsShort = true,
           .help = u"Whether pixels are measured from the means in MeanVec, instead of the mean around them.")
  ARGUMENT(std::int32_t, KernelSize, .fallback = 1, .low = 1, .putsAny = true, .resolves = false,
           .help =
               u"The width and the height of the surroundings of a pixel, in pixels, such as 9. With 1 there are none, "
               u"and all scores are 0.")
  ARGUMENT(IDoubleArray*, MeanVec, .resolves = false, .need = Need::Depends,
           .help = u"The mean of each band, and last the lowest score that is kept.")
};

}  // namespace tovi
