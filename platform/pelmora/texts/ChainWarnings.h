// What is to be said of a bound chain before somebody uses its pixels.
#pragma once

#include "platform/pelmora/binding/RasterFunction.h"

namespace tovi::texts {

// What the functions that make it have to say.
void ShowWarnings(BasicRasterDataset& output);
// The same, and warnings of undeclared gaps that go into what is shown of it, and of cubes among the inputs' paths
// whose times or grids are not what they seem. Complains of functions that only keep another one's place.
void CheckChain(BasicRasterDataset& output, const Raster& shown, const std::vector<String>& inputs);

}  // namespace tovi::texts
