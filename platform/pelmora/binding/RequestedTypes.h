// Requests another pixel type from a chain of functions that is already open.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// Returns whether the raster's values would change if a host requested a pixel type, which has not happened yet.
bool DependsOnPixelType(const Raster& raster);
// Replaces the functions whose values depend on the pixel type by copies that compute this type.
HRESULT RequestPixelType(Raster& raster, rstPixelType type);

}  // namespace tovi
