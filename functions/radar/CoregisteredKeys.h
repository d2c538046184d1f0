// Adapts the metadata keys of a radar product when its image is resampled to the pixels of another one.
#pragma once

#include "functions/radar/RadarFunction.h"

namespace tovi {

// Defines the keys of the output. Keys that describe the pixels come from the reference, but their times are shifted to
// those of the image. Keys that describe the acquisition, and the values of calibration and noise tables, come from the
// image. Refuses images that were taken in different flight directions.
HRESULT DefineCoregisteredKeys(Binding& binding, const Input& image, const Input& reference);

}  // namespace tovi
