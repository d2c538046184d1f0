// What a text may lead to when a raster is wanted.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

// The files behind "a.nc;b.nc" or "*.nc", which are one raster together, also where a variable is named behind each, as
// in "*.nc\\wind". None when the text is a plain path.
std::vector<String> FilesOfList(const String& text);

}  // namespace tovi
