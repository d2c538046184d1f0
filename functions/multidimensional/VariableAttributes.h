// What the attributes of a source's variables say about the pixels of all of them.
#pragma once

#include "platform/host/multidimensional/CubeInfo.h"
#include "platform/host/rasters/RasterDataset.h"
#include "platform/pelmora/function/RasterInfo.h"

namespace tovi {

// Puts into the raster info the NoData value and, for a single variable, the range that its attributes state for its
// values; without one, the statistics that the source keeps of it. S_FALSE without any variable.
HRESULT ReadVariableAttributes(const CubeInfo& cube, const BasicRasterDataset& source, IRasterInfo3& info);

}  // namespace tovi
