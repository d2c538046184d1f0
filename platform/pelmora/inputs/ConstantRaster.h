// Rasters that have one value for each band, on whatever grid they are read.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// Without a type they have the smallest that holds the values. NaN makes a band without pixels.
ComPtr<Raster> MakeConstantRaster(const Grid& grid, std::span<const double> values, rstPixelType type);

// Whether a single pixel tells all others, in every band.
bool IsConstantRaster(const Raster& raster);

}  // namespace tovi
