// All slices of a raster into one netCDF file, with coordinates and times by the CF conventions.
#pragma once

#include "platform/pelmora/writing/Saving.h"

namespace tovi {

bool IsCubeFormat(TextView path);  // by its extension: nc
// A raster without slices becomes one variable, with its bands along a dimension. The file appears when it is whole.
// Opened again, it has the same variables, dimensions, values and pixels.
HRESULT SaveCube(const Raster& raster, TextView path, const SaveOptions& options = {});

}  // namespace tovi
