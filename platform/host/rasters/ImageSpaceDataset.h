// Access to the items of a mosaic in their own pixel space, before they are placed on the map. To read an item this
// way, ask the mosaic for pixels in the item's image reference.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// Implemented by the spatial reference of a single image's pixel space. Everything else treats it as an unknown
// reference.
struct IImageSystem : Interface<> {
  static constexpr GUID iid = "550C91C6-6815-4BDA-BCCF-9CBF1B558C20"_guid;
  virtual HRESULT get_ItemID(std::int32_t* out) = 0;  // identifier of the image in its catalog
};

struct IImageSpaceDataset : Interface<> {
  static constexpr GUID iid = "DCBAFE95-3BC7-48E9-BF48-48FC6D7489D8"_guid;
  virtual HRESULT get_RasterDataset(IRasterDataset** out) = 0;
  virtual HRESULT putref_RasterDataset(IRasterDataset* dataset) = 0;
  virtual HRESULT get_ItemID(std::int32_t* out) = 0;
  virtual HRESULT put_ItemID(std::int32_t identifier) = 0;
  // References of the same item are equal for all datasets with the same path.
  virtual HRESULT get_ImageReference(ISpatialReference** out) = 0;
};
inline constexpr GUID CLSID_ImageSpaceDataset = "359173CC-4E8A-4335-A2BD-32335577AFAE"_guid;

// Reads a block of the raster's own pixels, on a grid in its dataset's native space.
HRESULT ReadImage(const Raster& raster, const Grid& grid, std::int64_t column, std::int64_t row, PixelBlock& block);

}  // namespace tovi
