// Queries for the features that the function of a raster finds.
#pragma once

#include "platform/toolkit/catalogs/Vectorization.h"

namespace tovi {

// Returns the dataset's function if it can run queries itself. If it can only process single tiles, returns an object
// that runs the queries with it. Null if the function finds no features.
ComPtr<IVectorizationFunction2> QueriedFeaturesOf(BasicRasterDataset& dataset);

}  // namespace tovi
