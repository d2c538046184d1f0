// The pixel types of outputs.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi::render {

// Finds a type by the library's name or GDAL's, ignoring case. Throws for other names.
rstPixelType OutputTypeNamed(const std::string& name);

// Lets the function compute floating-point values, even if its output is usually rounded. Unless the user has chosen a
// pixel type, the raster gets a floating-point type.
void KeepFractions(Raster& raster, bool hasChosenType);

}  // namespace tovi::render
