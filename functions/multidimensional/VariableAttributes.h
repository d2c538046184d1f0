// What the attributes of a source's variables say about the pixels of all of them.
#pragma once

#include "platform/host/rasters/RasterInfo.h"

namespace tovi {

// Puts into the raster info, for a single variable, the range that its attributes state for its values; without one,
// the statistics that the source keeps of it. S_FALSE without any variable. A source has its own NoData value, as it
// knows whether the attribute's number may also be a value.
HRESULT ReadVariableAttributes(const CubeInfo& cube, const BasicRasterDataset& source, IRasterInfo3& info);
// The same for the slices of a catalog. The last attribute gives the NoData value, and the slice at `firstPath`, which
// may be empty, the statistics.
HRESULT ReadVariableAttributes(const CubeInfo& cube, const String& firstPath, IRasterInfo3& info);

}  // namespace tovi
