// Opens what is rendered: a function or a template with the command's values, or a saved chain.
#pragma once

#include "apps/render/CommandLine.h"
#include "platform/toolkit/arguments/FunctionDataset.h"

namespace tovi::render {

ComPtr<BasicRasterDataset> OpenSource(const Settings& settings);

}  // namespace tovi::render
