// The cells on which a function computes if a transform places them on the map. The extent and the cell size in its
// raster info are then those on the map.
#pragma once

#include "platform/host/rasters/RasterInfo.h"

namespace tovi {

// Empty if there is no such transform, or if the info does not know its native cells.
std::optional<Grid> NativeCellsOf(IRasterInfo3& info);

}  // namespace tovi
