// Metadata that GDAL stores beside a raster that it only reads: statistics, histograms, properties, often the
// georeferencing.
#pragma once

#include <functional>

#include "platform/runtime/Result.h"

class GDALDataset;

namespace tovi {

class HandlePool;

// Calls `change` with the raster, to change its metadata. The sidecar file is replaced only when the new one is
// complete.
HRESULT ChangeSideFile(const HandlePool& handles, const std::function<HRESULT(GDALDataset&)>& change);

}  // namespace tovi
