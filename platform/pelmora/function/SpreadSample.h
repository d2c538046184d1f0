// A sample of pixels from all over a raster, for which little of it is read, however large it is.
#pragma once

#include <span>

#include "platform/host/rasters/Raster.h"

namespace tovi {

// About so many pixels of rasters of one size, like the slices of a cube, in the real type of these. They stand in the
// block in no order that means anything.
HRESULT ReadSpreadSample(std::span<const ComPtr<Raster>> slices, std::int64_t pixels, ComPtr<PixelBlock>& out);

}  // namespace tovi
