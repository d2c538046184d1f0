// Arguments of the anomaly detection function.
#pragma once

#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

enum toviAnomalyMethod : std::int32_t {
  toviAnomalyRXD = 0,  // the detector of Reed and Xiaoli Yu
  toviAnomalyUTD,      // the uniform target detector, which compares with a pixel of ones
};
inline constexpr Choice anomalyMethods[] = {{u"RXD", toviAnomalyRXD}, {u"UTD", toviAnomalyUTD}};

struct IAnomalyDetectionFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "CB154AE2-E8FD-4E33-86D8-19FF4E21A744"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(toviAnomalyMethod, DetectionMethod, .choices = anomalyMethods, .resolves = false, .whenAbsent = S_OK)
  ARGUMENT(bool, ComputeGlobalMean, .resolves = false, .putsShort = true)
  // Pixels on each side of the neighbourhood.
  ARGUMENT(std::int32_t, KernelSize, .fallback = 1, .low = 1, .putsAny = true, .resolves = false)
  ARGUMENT(IDoubleArray*, MeanVec, .resolves = false)  // the mean of each band, and the least score that is kept
};

}  // namespace tovi
