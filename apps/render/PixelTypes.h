// The pixel types of outputs.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi::render {

// Finds a type by the library's name or GDAL's, ignoring case. Throws for other names.
rstPixelType OutputTypeNamed(const std::string& name);

// After a failed rendering: tells which types are possible if the raster's type was the reason; otherwise empty.
std::string ExplainRefusedType(const Raster& raster);

// Computes the raster's values with fractions. Unless the user has chosen a type, the raster gets one that keeps them.
void KeepFractions(Raster& raster, bool hasChosenType);

// Describes how the chosen type has changed values that it cannot hold, like "Numbers above 255 became 255."; empty if
// it holds all. Reads few pixels.
std::string DescribeLoss(const Raster& raster);

}  // namespace tovi::render
