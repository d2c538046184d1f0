// The base of the members of a function dataset that implement some of its interfaces.
#pragma once

#include "platform/host/rasters/RasterDataset.h"
#include "platform/runtime/AggregatedObject.h"

namespace tovi {

class FunctionRasterDataset;

template <class... Interfaces>
class DatasetPart : public AggregatedObject<Interfaces...> {
 public:
  template <class Dataset>  // a FunctionRasterDataset, whose bases are not known here
  explicit DatasetPart(Dataset& dataset) noexcept
      : AggregatedObject<Interfaces...>(static_cast<IRasterDataset*>(&dataset)), m_dataset(dataset) {}

 protected:
  FunctionRasterDataset& m_dataset;
};

}  // namespace tovi
