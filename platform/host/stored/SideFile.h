// What GDAL keeps beside a raster that it only reads: statistics, histograms, properties, often the place on the map.
#pragma once

#include <functional>

#include "platform/runtime/Result.h"

class GDALDataset;

namespace tovi {

class HandlePool;

// `change` gets the raster and alters what is known of it. The side file is replaced when the new one is whole.
HRESULT ChangeSideFile(const HandlePool& handles, const std::function<HRESULT(GDALDataset&)>& change);

}  // namespace tovi
