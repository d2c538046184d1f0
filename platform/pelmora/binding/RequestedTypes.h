// Requests another pixel type from a chain of functions that is already open.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// Returns whether the raster shows functions whose values change if a host requests a pixel type, and no type was
// requested yet.
bool DependsOnPixelType(const Raster& raster);
// Replaces these functions by copies that compute this pixel type.
HRESULT RequestPixelType(Raster& raster, rstPixelType type);

}  // namespace tovi
