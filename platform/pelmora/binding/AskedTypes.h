// Chains whose last function was asked for a pixel type, after they had been opened.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// Whether the raster shows a chain whose numbers are other ones when a host asks for a pixel type, and nobody has.
bool TakesType(const Raster& raster);
// Then shows the same chain, asked for that type.
HRESULT AskForType(Raster& raster, rstPixelType type);

}  // namespace tovi
