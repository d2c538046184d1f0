// Datasets for files, and for everything else that GDAL opens.
#pragma once

#include "platform/host/rasters/RasterDataset.h"

namespace tovi {

HRESULT OpenStoredRasterDataset(const String& path, ComPtr<BasicRasterDataset>& out);

}  // namespace tovi
