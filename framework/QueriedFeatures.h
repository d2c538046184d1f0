// Queries for the features that the function of a raster finds.
#pragma once

#include "platform/pelmora/catalogs/Vectorization.h"

namespace tovi {

// Also works for a function that only processes one tile after the other; null for one that finds no features.
ComPtr<IVectorizationFunction2> QueriedFeaturesOf(BasicRasterDataset& dataset);

}  // namespace tovi
