// The raster info that an argument stands for.
#pragma once

#include "platform/host/rasters/RasterInfo.h"

namespace tovi {

// A new object: a copy of a raster info, what JSON says of one, or the description of whatever opens as a raster.
HRESULT CopyOfRasterInfo(const VARIANT& value, ComPtr<IRasterInfo3>& out);
// Whether the value itself says what a raster is like; otherwise a raster stands there as an example.
bool DescribesInfo(const VARIANT& value);
// A new info with a raster's cells and band count, without its pixel type and NoData.
HRESULT DescribeCells(IRaster* raster, ComPtr<IRasterInfo>& out);
// The two shades of the checkerboard that stands in for missing pixels: a third and two thirds of the range of a small
// integer, else 0 and 1.
PixelRange CheckerboardValues(rstPixelType type);

}  // namespace tovi
