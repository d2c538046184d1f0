// What the keys of a radar product become when its image moves to the pixels of another one.
#pragma once

#include "functions/radar/RadarFunction.h"

namespace tovi {

// What describes the pixels comes from the reference, at times of the image's own pass; what describes the acquisition,
// and the values of its tables, from the image. Refuses images that were taken on passes of different directions.
HRESULT DefineCoregisteredKeys(Binding& binding, const Input& image, const Input& reference);

}  // namespace tovi
