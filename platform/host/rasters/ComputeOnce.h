// A dataset that stands twice on each level of a chain would be computed 2^levels times for one block.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// What the dataset's ReadPixels gives. Of a dataset with several readers the last block is kept until the thread's
// outermost call ends, and answers the same request again.
HRESULT ComputeOnce(BasicRasterDataset& dataset, std::int64_t column, std::int64_t row, const Raster& raster,
                    PixelBlock& block);

}  // namespace tovi
