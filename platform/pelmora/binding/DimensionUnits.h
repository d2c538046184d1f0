// Cubes that count the same dimension in different units, like levels in hPa and in Pa, or name it differently, like
// "depth" and "lev".
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// Shows the dimensions of a raster under the names and in the units that another one has for them, so that both mean
// the same by a number. Times and unknown units stay as they are. S_FALSE when nothing differs.
HRESULT TakeDimensionUnitsOf(const Raster& first, Raster& other);

}  // namespace tovi
