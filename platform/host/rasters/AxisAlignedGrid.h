// The default grid of a dataset.
#pragma once

#include "platform/host/rasters/RasterDataset.h"

namespace tovi {

// Returns the dataset's own grid if its rows and columns follow the axes of the map. An image that is rotated or warped
// gets square cells, as many along the diagonal as it has itself, like GDALSuggestedWarpOutput.
Grid AxisAlignedGrid(const BasicRasterDataset::Description& about);

}  // namespace tovi
