// The pixel types of outputs.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi::render {

// Finds a type by the library's name or GDAL's, ignoring case. Throws for other names.
rstPixelType OutputTypeNamed(const std::string& name);

// After a failed rendering: tells which types are possible if the raster's type was the reason; otherwise empty.
std::string ExplainRefusedType(const Raster& raster);

// Keeps the fractions of means of zeros and ones, even if a formula makes percentages of them. Only a type chosen by
// the user rounds the results. Reads few pixels.
void KeepShares(Raster& raster, bool hasChosenType);

// Describes how the chosen type has changed values that it cannot hold, like "above 255 became 255"; empty if it holds
// all. Reads few pixels.
std::string DescribeCut(const Raster& raster);

// Whether the raster's type rounds nearly all pixels to 0 or 1, because they are fractions. Reads some in the middle.
bool LosesFractions(const Raster& raster);

}  // namespace tovi::render
