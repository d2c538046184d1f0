// Interfaces of raster sets for hosts.
#pragma once

#include "platform/host/rasters/RasterDataset.h"

namespace tovi {

struct IRastersetFunction : Interface<> {
  static constexpr GUID iid = "CB4AF5F6-67BB-450A-9E39-B2AE293E6474"_guid;
  virtual HRESULT get_Count(std::int32_t* out) = 0;
  virtual HRESULT get_ImageSpace(std::int16_t* out) = 0;  // 0: rasters are on the map; otherwise in pixel coordinates
  // Call Reset before iterating over all items, because Bind has already read the first item of a catalog.
  virtual HRESULT Reset() = 0;
  // Returns the next item after the processing function, and properties like its name and "ImageURI". S_FALSE after the
  // last.
  virtual HRESULT Next(IPropertySet** properties, IRasterDataset** out) = 0;
};

}  // namespace tovi
