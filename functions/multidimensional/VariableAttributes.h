// Reads the range and the NoData value of pixels from the attributes of their variables.
#pragma once

#include "platform/host/rasters/RasterInfo.h"

namespace tovi {

// Stores the range of values in the raster info, if there is a single variable: from its attributes or, if they state
// none, from the statistics of the source. Returns S_FALSE if there is no variable. The NoData value comes from the
// source, which knows whether the attribute's number may also be a valid value.
HRESULT ReadVariableAttributes(const CubeInfo& cube, const BasicRasterDataset& source, IRasterInfo3& info);
// Does the same for the slices of a catalog. The NoData value comes from the last attribute that states one, and the
// statistics from the slice at `firstPath`, which may be empty.
HRESULT ReadVariableAttributes(const CubeInfo& cube, const String& firstPath, IRasterInfo3& info);

}  // namespace tovi
