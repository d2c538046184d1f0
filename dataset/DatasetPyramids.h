// A function dataset has no stored pixels: its pyramids are those of the stored rasters that its chain reads.
#pragma once

#include "dataset/DatasetPart.h"
#include "platform/host/rasters/DatasetInterfaces.h"

namespace tovi {

class DatasetPyramids final : public DatasetPart<IRasterPyramid4, IRasterDatasetOperation> {
 public:
  using DatasetPart::DatasetPart;

  HRESULT get_Present(VARIANT_BOOL* out) override;
  HRESULT put_MinimumSize(IPnt* size) override;  // Create adds levels until the coarsest one fits into this size
  HRESULT get_MinimumSize(IPnt** out) override;
  HRESULT Create() override;  // as many levels as the minimum size needs; Build creates a given number
  HRESULT get_PyramidLevel(std::int32_t* out) override;
  HRESULT get_PyramidResamplingMethod(std::int32_t* out) override;
  HRESULT Build(std::int32_t levels, std::int32_t resampling) override;
  HRESULT DeletePyramids() override;
  HRESULT BuildAs(IRasterStorageDef* storage) override;
  HRESULT BuildPyramids(std::int32_t levels, std::int32_t resampling, std::int32_t, std::int32_t, VARIANT_BOOL,
                        IUnknown*) override {
    return Build(levels, resampling);
  }

 private:
  HRESULT ForStoredRasters(const std::function<HRESULT(const BasicRasterDataset&)>& use);

  NumberPair m_minimumSize{256, 256};
};

}  // namespace tovi
