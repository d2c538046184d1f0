// The pixel types of outputs.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi::render {

// Finds a type by the library's name or GDAL's, ignoring case. Throws for other names.
rstPixelType OutputTypeNamed(const std::string& name);

// Computes the raster's values with fractions. Unless the user has chosen a type, the raster gets one that keeps them.
void KeepFractions(Raster& raster, bool hasChosenType);

}  // namespace tovi::render
