// Blocks with one value a pixel for each slice, put together from sources that know plain blocks only, and taken apart
// for readers of sources that compute whole series.
#pragma once

#include "platform/host/rasters/PixelKey.h"

namespace tovi {

// What stands in a series where a slice has no valid pixel: the raster's NoData, else the default of the pixel type.
// Series for the layer's own loops have NaN there, which no valid pixel can be mistaken for.
double GapValue(const RasterView& view, rstPixelType type, std::int32_t band);

// Reads the selected slices one after the other.
HRESULT ReadSliceBySlice(const Raster& raster, std::int64_t column, std::int64_t row, PixelBlock& block, bool beyond);

// Puts the values of these slices, of one variable, from a block with the series of all into one that wants them.
// `place` is where the first pixel of the series lies, from that of the block. The view is the reader's.
void PickSlices(const PixelBlock& series, const CellOffset& place, std::span<const Slice> slices,
                const RasterView& view, PixelBlock& block);

}  // namespace tovi
