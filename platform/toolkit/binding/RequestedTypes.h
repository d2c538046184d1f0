// Requests another pixel type from a chain of functions that is already open.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// Returns whether a request for a pixel type would change the raster's values. False if a type was already requested.
bool DependsOnPixelType(const Raster& raster);
// Replaces the functions whose values depend on the pixel type by copies that compute this type.
HRESULT RequestPixelType(Raster& raster, rstPixelType type);

}  // namespace tovi
