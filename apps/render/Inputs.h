// What render makes sure of about the files that it reads, before it writes pixels.
#pragma once

#include "apps/render/CommandLine.h"
#include "platform/pelmora/texts/ChainWarnings.h"

namespace tovi::render {

// Complains when the output would replace a file that it is computed from, and shows the warnings of its chain.
// Returns the files that the inputs consist of.
std::vector<String> CheckInputs(const Settings& settings, BasicRasterDataset& output, const Raster& shown);

// Refuses an output without pixels where two of the typed rasters and shapes lie in different places, or a shape
// between the centres of its cells.
void RefuseApart(const Settings& settings, const Grid& shown);

}  // namespace tovi::render
