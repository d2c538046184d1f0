// Whether a raster that was converted to another format is still the same.
#pragma once

#include "platform/runtime/Result.h"
#include "platform/runtime/Text.h"

namespace tovi {

// S_OK when readers see in `copy` all pixels of `original`, as numbers of its type, and the same ones as invalid;
// S_FALSE when they don't. The copy may have more bands, like one for opacity, and fractions may differ by a share.
HRESULT HaveSamePixels(const String& original, const String& copy, double rounding = 0);

}  // namespace tovi
