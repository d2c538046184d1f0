// What radar functions share.
#pragma once

#include "platform/pelmora/function/RasterInfo.h"

namespace tovi {

// Whether the dataset carries the metadata of a radar product.
bool HasRadarProperties(BasicRasterDataset& dataset);

// Puts a view on the image's own pixels, without the transform that places them on the map.
void RemoveGeodataXform(RasterView& view);

// The value that stands for NoData in radar rasters of the info's pixel type.
void SetRadarNoDataValue(IRasterInfo3* info);

}  // namespace tovi
