// Finds the datasets that a function chain reads: in the caller's arguments, in those of a template, or in the file of
// another chain.
#pragma once

#include "platform/host/rasters/RasterDataset.h"

namespace tovi {

enum class Members {
  Direct,     // the inputs of the root's own function
  Functions,  // function datasets at any depth; stored rasters are not opened
  All,
};

// Calls `use` once for each member of the root, and for a function dataset after its own members. Names and nested
// templates are opened for this. Stops if `use` fails or a name cannot be opened.
HRESULT ForeachDataset(IUnknown* root, Members which, const std::function<HRESULT(BasicRasterDataset&)>& use);

}  // namespace tovi
