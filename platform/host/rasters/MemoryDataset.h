// Pixels in memory as a dataset.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// The block's bands, with their masks, over the grid; the dataset keeps the block. Pixels equal to `noData` are invalid
// too. `path` is the file that the pixels come from, if any.
ComPtr<BasicRasterDataset> MakeMemoryDataset(const Grid& grid, ComPtr<PixelBlock> block, const Variant& noData = {},
                                             const String& path = {});

}  // namespace tovi
