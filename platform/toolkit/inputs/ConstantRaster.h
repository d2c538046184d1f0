// Rasters that have one value for each band, on whatever grid they are read.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// If the type is rstUnknown, it becomes the smallest one that holds the values. NaN makes a band without valid pixels.
ComPtr<Raster> MakeConstantRaster(const Grid& grid, std::span<const double> values, rstPixelType type);

// Returns whether each band has a single value for all pixels, because it was made from a number.
bool IsConstantRaster(const Raster& raster);

}  // namespace tovi
