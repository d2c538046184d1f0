// Outlines of rasters on the map.
#pragma once

#include "platform/host/rasters/RasterDataset.h"

namespace tovi {

// The outline of the dataset's extent with that many points a side, at least the corners, and the extent's middle; both
// carried from native space to the map. Pixels are not looked at.
HRESULT ComputeFootprint(BasicRasterDataset& dataset, std::int32_t points, IGeometry** outline, IMapPoint** center);
// The outline and the middle of what a raster shows, in the raster's own reference.
HRESULT ComputeFootprint(const Raster& raster, std::int32_t points, IGeometry** outline, IMapPoint** center);

}  // namespace tovi
