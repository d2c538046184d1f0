// Writes all slices of a raster into a netCDF file, with coordinates and times according to the CF conventions.
#pragma once

#include "platform/toolkit/writing/Saving.h"

namespace tovi {

bool IsCubeFormat(TextView path);  // by its extension, "nc"
// A raster without slices becomes a variable, with its bands along a dimension. The file gets its name after it is
// complete. When it is opened again, it has the same variables, dimensions, values and pixels.
HRESULT SaveCube(const Raster& raster, TextView path, const SaveOptions& options = {});

}  // namespace tovi
