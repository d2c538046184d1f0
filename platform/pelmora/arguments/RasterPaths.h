// Interprets texts that refer to rasters.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

// Returns the files of "a.nc;b.nc" or "*.nc", which form one raster. Each may be followed by a variable, as in
// "*.nc\\wind". Empty if the text is a plain path.
std::vector<String> FilesOfList(const String& text);

}  // namespace tovi
