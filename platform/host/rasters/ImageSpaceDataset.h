// Items of a mosaic in their own pixels, before they are carried onto the map. Whoever wants to see one asks the mosaic
// for pixels in the item's image reference.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// Answered by the reference of one image's own space, which counts as unknown everywhere else.
struct IImageSystem : Interface<> {
  static constexpr GUID iid = "550C91C6-6815-4BDA-BCCF-9CBF1B558C20"_guid;
  virtual HRESULT get_ItemID(std::int32_t* out) = 0;  // of the image in its catalog
};

struct IImageSpaceDataset : Interface<> {
  static constexpr GUID iid = "DCBAFE95-3BC7-48E9-BF48-48FC6D7489D8"_guid;
  virtual HRESULT get_RasterDataset(IRasterDataset** out) = 0;
  virtual HRESULT putref_RasterDataset(IRasterDataset* dataset) = 0;
  virtual HRESULT get_ItemID(std::int32_t* out) = 0;
  virtual HRESULT put_ItemID(std::int32_t identifier) = 0;
  // References of the same item of datasets in the same place are equal.
  virtual HRESULT get_ImageReference(ISpatialReference** out) = 0;
};
inline constexpr GUID CLSID_ImageSpaceDataset = "359173CC-4E8A-4335-A2BD-32335577AFAE"_guid;

// A block of the raster's own pixels on a grid in its dataset's native space.
HRESULT ReadImage(const Raster& raster, const Grid& grid, std::int64_t column, std::int64_t row, PixelBlock& block);

}  // namespace tovi
