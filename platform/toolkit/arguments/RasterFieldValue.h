// Rasters, datasets and names as values of a raster field.
#pragma once

#include "platform/host/tables/RasterField.h"

namespace tovi {

ComPtr<IRasterFieldValue> MakeRasterFieldValue(IUnknown* source);

}  // namespace tovi
