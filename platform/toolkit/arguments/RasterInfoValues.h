// Converts the value of an argument to a raster info.
#pragma once

#include "platform/host/rasters/RasterInfo.h"

namespace tovi {

// Returns a new object: a copy of a raster info, one from JSON, or the description of a raster that can be opened.
HRESULT CopyOfRasterInfo(const VARIANT& value, ComPtr<IRasterInfo3>& out);
// Whether the value is a description, and not a raster as an example.
bool DescribesInfo(const VARIANT& value);
// Creates an info with a raster's cells and band count, but without its pixel type and NoData value.
HRESULT DescribeCells(IRaster* raster, ComPtr<IRasterInfo>& out);
// Returns the two values of the checkerboard that is shown if a raster cannot be opened: a third and two thirds of the
// range for small integer types, otherwise 0 and 1.
PixelRange CheckerboardValues(rstPixelType type);

}  // namespace tovi
