// Blocks with one value a pixel for each slice, put together from sources that know plain blocks only, and taken apart
// for readers of sources that compute whole series.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// What stands in a series where a slice has no valid pixel: the raster's NoData, else the default of the pixel type.
// Series for the layer's own loops have NaN there, which no valid pixel can be mistaken for.
double GapValue(const RasterView& view, rstPixelType type, std::int32_t band);

// Reads the selected slices one after the other.
HRESULT ReadSliceBySlice(const Raster& raster, std::int64_t column, std::int64_t row, PixelBlock& block, bool beyond);

// For a dataset whose function computes only the series of all slices: reads these through `read`, and picks the ones
// that the view selects, or the first of them for a plain block.
using ReadBlock = std::function<HRESULT(const RasterView& view, std::int64_t column, std::int64_t row, PixelBlock&)>;
HRESULT PickFromSeries(const RasterView& view, const CubeInfo& cube, std::int64_t column, std::int64_t row,
                       PixelBlock& block, const ReadBlock& read);

}  // namespace tovi
