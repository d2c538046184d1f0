// Series blocks, which have one value per pixel for each slice. They are assembled from single slices if the dataset
// reads only these, and split into slices if the dataset computes whole series.
#pragma once

#include "platform/host/rasters/PixelKey.h"

namespace tovi {

// Returns the value that marks a missing slice of a pixel in a series: the raster's NoData value, else the default of
// the pixel type. If the reader has set `missingSlicesAreNaN`, it is NaN.
double ValueOfMissingSlice(const RasterView& view, rstPixelType type, std::int32_t band);

// Returns a definition for each selected slice, in order, from the first dataset that has slices.
std::vector<SliceDefinition> SelectedSlices(const RasterView& view);

// Fills a series block by reading the raster once for each selected slice. `readsOutside` is passed to Raster::Read.
HRESULT ReadSliceBySlice(const Raster& raster, std::int64_t column, std::int64_t row, PixelBlock& block,
                         bool readsOutside);

// The slices of a window, from which series are assembled row by row. Values are stored in 16 bits if they fit, like
// those of most files. This saves memory, so windows can be larger, and each file is read fewer times.
class SliceStack {
 public:
  SliceStack(std::int32_t width, std::int32_t height, std::int32_t bands, std::int32_t slices, rstPixelType type)
      : m_bands(bands), m_pixels(PixelBlock::ForReading(width, height, bands * slices, type)) {}

  std::int64_t Bytes() const { return static_cast<std::int64_t>(m_pixels->Bytes()); }
  // Stores slice `index`, of floats or doubles. If the stack's type cannot hold its values, the stack changes to the
  // type of the slice.
  void Put(std::int32_t index, const PixelBlock& slice);
  // Returns the rows from `firstRow` on, in the type of the slices. NaN marks invalid pixels.
  void GetSeries(std::int32_t firstRow, PixelBlock& series) const;

 private:
  std::int32_t m_bands;
  ComPtr<PixelBlock> m_pixels;  // all bands of the first slice, then those of the next
};

// A compressed block of series, from which slices are copied. A value that repeats in consecutive slices is stored
// once, like the result of a trend that is the same for years.
class CompressedSeries {
 public:
  CompressedSeries() = default;
  explicit CompressedSeries(const PixelBlock& series);
  std::size_t Bytes() const;
  // Copies the values of these slices, of one variable, into a block. `place` is the position of the series' first
  // pixel relative to the block's. The reader's view defines the value of gaps.
  void Pick(const CellOffset& place, std::span<const Slice> slices, const RasterView& view, PixelBlock& block) const;

 private:
  struct Band {
    std::vector<std::size_t> runs = {0};    // index of each pixel's first run, and the end; invalid pixels have none
    std::vector<std::int32_t> ends = {};    // index after the last slice of each run
    std::vector<std::uint8_t> values = {};  // one pixel for each run
  };
  template <std::size_t size>
  void Compress(const PixelBlock& series);
  template <std::size_t size>
  void PickValues(const CellOffset& place, std::span<const Slice> slices, const RasterView& view,
                  PixelBlock& block) const;

  std::int32_t m_width = 0, m_height = 0, m_length = 0;
  std::vector<Band> m_bands;
};

}  // namespace tovi
