// A few pixels of a raster, to check results without reading all of them.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// Returns the valid values of all bands in eight small places.
std::vector<double> ReadSomePixels(const Raster& raster);

}  // namespace tovi
