// What is rendered: a function or a template bound to the command's values, or a chain that was saved.
#pragma once

#include "apps/render/CommandLine.h"
#include "platform/pelmora/arguments/FunctionDataset.h"

namespace tovi::render {

ComPtr<BasicRasterDataset> OpenSource(const Settings& settings);

}  // namespace tovi::render
