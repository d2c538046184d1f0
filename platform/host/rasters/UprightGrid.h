// The grid on which a dataset is shown when nobody asks for another.
#pragma once

#include "platform/host/rasters/RasterDataset.h"

namespace tovi {

// The dataset's own cells, as long as its rows and columns run along the axes of the map. An image that is turned or
// warped gets square cells, as many along its diagonal as it has itself: the choice of GDALSuggestedWarpOutput.
Grid UprightGrid(const BasicRasterDataset::Description& about);

}  // namespace tovi
