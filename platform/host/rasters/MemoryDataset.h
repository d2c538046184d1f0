// Datasets with pixels in memory.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// Creates a dataset from a block's bands and masks on a grid; the dataset keeps the block alive. Pixels equal to
// `noData` are invalid too. `path` is the file that the pixels come from, if any.
ComPtr<BasicRasterDataset> MakeMemoryDataset(const Grid& grid, ComPtr<PixelBlock> block, const Variant& noData = {},
                                             const String& path = {});

}  // namespace tovi
