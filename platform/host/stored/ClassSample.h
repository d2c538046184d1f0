// Classes among whole numbers that nobody describes.
#pragma once

#include "platform/host/rasters/RasterDataset.h"

namespace tovi {

// Whether a few rows of the first band hold few numbers, in patches that lie beside each other without steps between.
bool LooksLikeClasses(const BasicRasterDataset& dataset);

}  // namespace tovi
