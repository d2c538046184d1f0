// Warnings about a bound chain, before its pixels are used.
#pragma once

#include "platform/pelmora/binding/RasterFunction.h"

namespace tovi::texts {

// Shows the warnings of the functions in the chain.
void ShowWarnings(BasicRasterDataset& output);
// Same, with warnings about multidimensional files in `inputs` with unreadable times, or with variables on different
// grids. Throws if a function of the chain is only a placeholder for a missing one.
void CheckChain(BasicRasterDataset& output, const std::vector<String>& inputs);

}  // namespace tovi::texts
