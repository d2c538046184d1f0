// Writes the output file: pixels, features, or the chain of functions itself.
#pragma once

#include "apps/render/CommandLine.h"
#include "platform/toolkit/arguments/FunctionDataset.h"

namespace tovi::render {

void WriteOutput(const Settings& settings, const ComPtr<BasicRasterDataset>& dataset);

}  // namespace tovi::render
