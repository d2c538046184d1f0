// Checks the files that render reads, before it writes pixels.
#pragma once

#include "apps/render/CommandLine.h"
#include "platform/toolkit/texts/ChainWarnings.h"

namespace tovi::render {

// Throws if the output would replace a file that it is computed from, and shows the warnings of its chain. Returns the
// files that the inputs consist of.
std::vector<String> CheckInputs(const Settings& settings, BasicRasterDataset& output);

// Call this if no pixel is valid. Throws if the reason is that two inputs do not overlap.
void RefuseDisjointInputs(const Settings& settings);

}  // namespace tovi::render
