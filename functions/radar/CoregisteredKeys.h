// Adapts the keys of a radar product when its image is resampled to the pixels of another one.
#pragma once

#include "functions/radar/RadarFunction.h"

namespace tovi {

// Keys that describe the pixels come from the reference, with times shifted to the image's own pass. Keys that describe
// the acquisition, and the values in tables, come from the image. Refuses images from passes in different directions.
HRESULT DefineCoregisteredKeys(Binding& binding, const Input& image, const Input& reference);

}  // namespace tovi
