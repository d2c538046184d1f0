// Queries for the features that the function of a raster finds.
#pragma once

#include "platform/pelmora/catalogs/Vectorization.h"

namespace tovi {

// Returns null if the function of the dataset finds no features. If the function can only process single tiles, the
// returned object runs the queries.
ComPtr<IVectorizationFunction2> QueriedFeaturesOf(BasicRasterDataset& dataset);

}  // namespace tovi
