// A sample of pixels from all over a raster, for which little of it is read, however large it is.
#pragma once

#include <span>

#include "platform/host/rasters/Raster.h"
#include "platform/host/rasters/Tally.h"

namespace tovi {

// About so many pixels of rasters of one size, like the slices of a cube, in the real type of these. They stand in the
// block in no order that means anything. `read` counts all pixels of each band that were read for it, which are more.
HRESULT ReadSpreadSample(std::span<const ComPtr<Raster>> slices, std::int64_t pixels, ComPtr<PixelBlock>& out,
                         std::vector<Tally>& read);

}  // namespace tovi
