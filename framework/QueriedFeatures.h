// The features that the function of a raster finds, for who asks by queries.
#pragma once

#include "platform/pelmora/catalogs/Vectorization.h"

namespace tovi {

// Also of a function that only sees one tile after the other; null for one that finds no features.
ComPtr<IVectorizationFunction2> QueriedFeaturesOf(BasicRasterDataset& dataset);

}  // namespace tovi
