// The datasets that a chain reads, wherever they stand: among the caller's arguments, in what a template holds itself,
// or in the file of another chain.
#pragma once

#include "platform/host/rasters/RasterDataset.h"

namespace tovi {

enum class Members {
  Direct,     // the inputs of the root's own function
  Functions,  // function datasets at any depth; no stored raster is opened
  All,
};

// Calls `use` for each member of the root once, a function dataset after its own members. Names and nested templates
// are opened for it. A failure of `use`, or of opening a name, ends the walk.
HRESULT ForeachDataset(IUnknown* root, Members which, const std::function<HRESULT(BasicRasterDataset&)>& use);

}  // namespace tovi
