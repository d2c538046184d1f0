// What hosts ask of the mosaic of a list.
#pragma once

#include "platform/host/rasters/RasterDataset.h"

namespace tovi {

struct IMosaicRastersFunctionImpl : Interface<> {
  static constexpr GUID iid = "A2F3A6FE-38A0-49D7-8640-5131604F06C7"_guid;
  virtual HRESULT get_Catalog(IUnknown** out) = 0;
  // Shows one row of the catalog only, and hands out its raster when that is wanted; 0 shows all again.
  virtual HRESULT LockRaster(std::int32_t row, IRasterDataset** out) = 0;
};

}  // namespace tovi
