// Interprets texts that refer to rasters.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

// Returns the multidimensional files of "a.nc;b.nc" or "*.nc", which form one raster. If a variable follows, as in
// "*.nc\\wind", each path ends with it. Empty for any other text.
std::vector<String> FilesOfList(const String& text);

}  // namespace tovi
