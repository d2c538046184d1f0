// The library's own list of levels of detail.
#pragma once

#include "platform/host/rasters/RasterInfo.h"

namespace tovi {

// Hands questions to the levels of an input or, when `synthesize` is set, makes up a level number for each new cell
// size that a reader asks for, so that a reader that caches by level keeps sizes apart.
ComPtr<IRasterLODInfos> MakeSimpleRasterLODInfos(IUnknown* source, bool synthesize, double minCellSizeX,
                                                 double minCellSizeY);

}  // namespace tovi
