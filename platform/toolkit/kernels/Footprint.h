// Computes outlines of rasters on the map.
#pragma once

#include "platform/host/rasters/RasterDataset.h"

namespace tovi {

// Returns the outline of the dataset's extent with this number of points per side, or at least its corners, and the
// extent's centre. Both are transformed from native space to the map. Pixels are not read.
HRESULT ComputeFootprint(BasicRasterDataset& dataset, std::int32_t points, IGeometry** outline, IMapPoint** center);
// Returns the outline and the centre of what a raster shows, in the raster's own spatial reference.
HRESULT ComputeFootprint(const Raster& raster, std::int32_t points, IGeometry** outline, IMapPoint** center);

}  // namespace tovi
