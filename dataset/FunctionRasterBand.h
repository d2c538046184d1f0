// An additional interface of the bands of function datasets.
#pragma once

#include "platform/host/rasters/RasterBand.h"

namespace tovi {

// SAI: slope aspect index, slope and aspect packed into one number.
enum toviBandKind : std::int32_t { toviPlainBand = 0, toviSAIBand = 33 };

struct IFunctionRasterBand : Interface<> {
  static constexpr GUID iid = "D3C81F54-6A07-4E92-B5C8-27F9A04E6D1B"_guid;
  virtual HRESULT get_BandIndex(std::int32_t* out) = 0;
  virtual HRESULT get_BandKind(std::int32_t* out) = 0;
  virtual HRESULT put_Dataset(IRasterDataset* dataset) = 0;  // E_INVALIDARG for any other than the band's own
  // Copies statistics, histogram and NoData value from the info to the band, and the colormap to its dataset.
  virtual HRESULT InitFromRasterInfo(IUnknown* info) = 0;
};

}  // namespace tovi
