// The spatial reference that a file states.
#pragma once

#include "platform/host/geometry/SpatialReference.h"

class GDALDataset;

namespace tovi {

// Tiles of one image state the same; GDAL works it out anew for each of them, which takes most of the time to open one.
ComPtr<ISpatialReference> ReferenceOf(GDALDataset& dataset);

}  // namespace tovi
