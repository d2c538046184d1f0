// The cells on which a function computes, when a transform places them on the map. Extent and cell size of its raster
// info are those of the map then.
#pragma once

#include "platform/host/rasters/RasterInfo.h"

namespace tovi {

// None without such a transform, and when the info does not know its native cells.
std::optional<Grid> NativeCellsOf(IRasterInfo3& info);

}  // namespace tovi
