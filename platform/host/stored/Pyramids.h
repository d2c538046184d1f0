// Reduced copies of a stored raster, which serve readers of coarse cells.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// Builds them into a file beside the raster's, which stays as it is: each level has half the columns and rows of the
// one before; -1 levels go down to a single block. S_FALSE when the raster has some already.
HRESULT BuildPyramids(const String& path, std::int32_t levels, rstResamplingTypes method);
// Removes that file. S_FALSE when there is none.
HRESULT DeletePyramids(const String& path);

}  // namespace tovi
