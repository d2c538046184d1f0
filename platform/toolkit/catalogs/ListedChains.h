// Datasets that a function reads through a catalog: function chains in its list of rasters, or items that it has
// opened. They are not among its inputs, but belong to the whole chain, for instance when its warnings are collected.
#pragma once

#include "platform/host/rasters/RasterDataset.h"

namespace tovi {

struct IListedChains : Interface<> {
  static constexpr GUID iid = "7B0E3C52-94D1-4C0A-9E63-1F5A8D27C6B4"_guid;
  virtual std::vector<ComPtr<BasicRasterDataset>> ListedChains() const = 0;  // without duplicates
};

}  // namespace tovi
