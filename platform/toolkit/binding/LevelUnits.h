// Converts the levels of rasters, like depths and pressures, to the same unit.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// Makes `other` show its levels in the unit of `first` if both state one, like hPa and Pa. S_FALSE if nothing changes.
HRESULT ConvertLevelsToUnitsOf(const Raster& first, Raster& other);

}  // namespace tovi
