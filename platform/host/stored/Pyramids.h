// Overviews of a stored raster, for reading coarse cells.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// Builds overviews in a sidecar file, without changing the raster. Each level has half the columns and rows of the
// previous one; -1 levels go down to a single block. S_FALSE if the raster already has some.
HRESULT BuildPyramids(const String& path, std::int32_t levels, rstResamplingTypes method);
// Deletes the sidecar file with the overviews. S_FALSE if there is none.
HRESULT DeletePyramids(const String& path);

}  // namespace tovi
