// Checks a bound chain, before its pixels are used.
#pragma once

#include "platform/toolkit/binding/RasterFunction.h"

namespace tovi::texts {

// Shows the warnings of the functions in the chain.
void ShowWarnings(BasicRasterDataset& output);
// Throws if a function of the chain only shows a placeholder because its pixels are not available.
void RefusePlaceholders(BasicRasterDataset& output);

}  // namespace tovi::texts
