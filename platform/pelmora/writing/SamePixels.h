// Whether a raster that was converted to another format is still the same.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

// Whether readers see in `copy` all pixels of `original`, as numbers of its type, and the same ones as invalid. The
// copy may have more bands, like one for opacity.
bool HaveSamePixels(const String& original, const String& copy);

}  // namespace tovi
