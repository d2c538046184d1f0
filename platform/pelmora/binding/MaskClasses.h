// Classes in rasters that serve as masks.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// A sentence for users where class 0 is one of several that the mask shows: its zeros count as outside all the same.
// Empty for others.
String WhatClassIsOutside(const char16_t* argument, const Raster& mask);

}  // namespace tovi
