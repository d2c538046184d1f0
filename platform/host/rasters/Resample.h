// Resampling: pixels of a dataset on another grid than its own.
#pragma once

#include "platform/host/rasters/Raster.h"
#include "platform/parallel/FunctionRef.h"

namespace tovi {

// Methods that use all cells under a pixel. Functions set them on the views that they read; hosts cannot.
inline constexpr rstResamplingTypes rstAverage{7}, rstMinimum{8}, rstMaximum{9};

constexpr bool TakesAllCells(rstResamplingTypes method) { return method == rstMajority || method >= rstAverage; }
// Whether the method selects one of these cells, so that it also suits classes and codes.
constexpr bool ChoosesCell(rstResamplingTypes method) { return TakesAllCells(method) && method != rstAverage; }

// Whether the method interpolates between cells for small pixels, and averages the covered cells for large ones.
constexpr bool Interpolates(rstResamplingTypes method) { return method != rstNearest && !TakesAllCells(method); }

// Calls `read` with a block for some of the bands, and copies the result into `block`. `places` are the positions of
// these bands in `block`.
HRESULT ReadBandsSeparately(PixelBlock& block, std::span<const std::int32_t> places,
                            FunctionRef<HRESULT(PixelBlock&)> read);

// Fills the block, which has the view's pixel type, with bands of the dataset, for the window at (column, row) of the
// view's grid. The result does not depend on how a raster is divided into blocks. Pixels of the dataset that equal
// `noData` are invalid; it may be empty, or have one value for each band.
HRESULT ResampleBands(const RasterView& view, BasicRasterDataset& dataset, std::span<const std::int32_t> bands,
                      const Variant& noData, std::int64_t column, std::int64_t row, PixelBlock& block);

// Interpolates all bands at the centres of the view's pixels, without averaging the cells under large pixels. For
// datasets that were smoothed before.
HRESULT ResampleAtCentres(const RasterView& view, BasicRasterDataset& dataset, std::int64_t column, std::int64_t row,
                          PixelBlock& block);

}  // namespace tovi
