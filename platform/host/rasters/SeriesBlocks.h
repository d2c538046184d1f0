// Blocks with one value a pixel for each slice, put together from sources that know plain blocks only, and taken apart
// for readers of sources that compute whole series.
#pragma once

#include "platform/host/rasters/PixelKey.h"

namespace tovi {

// What stands in a series where a slice has no valid pixel: the raster's NoData, else the default of the pixel type.
// Series for the layer's own loops have NaN there, which no valid pixel can be mistaken for.
double GapValue(const RasterView& view, rstPixelType type, std::int32_t band);

// What selects each of the selected slices by itself, in order, of the dataset that has any.
std::vector<SliceDefinition> SelectedSlices(const RasterView& view);

// Reads the selected slices one after the other.
HRESULT ReadSliceBySlice(const Raster& raster, std::int64_t column, std::int64_t row, PixelBlock& block, bool beyond);

// The slices of a window, from which series are put together row by row. The numbers of most files fit 16 bits, and the
// fewer bytes they take, the fewer windows there are in which each file is read.
class SliceStack {
 public:
  SliceStack(std::int32_t width, std::int32_t height, std::int32_t bands, std::int32_t length, rstPixelType type)
      : m_bands(bands), m_pixels(PixelBlock::ForReading(width, height, bands * length, type)) {}

  std::int64_t Bytes() const { return static_cast<std::int64_t>(m_pixels->Bytes()); }
  // Takes slice `index`, of floats or doubles. When the type of the stack has no room for its numbers, the stack takes
  // on that of the slice.
  void Put(std::int32_t index, const PixelBlock& slice);
  // The rows from this one on, of floats or doubles like the slices. NaN stands for invalid pixels.
  void GetSeries(std::int32_t firstRow, PixelBlock& series) const;

 private:
  std::int32_t m_bands;
  ComPtr<PixelBlock> m_pixels;  // all bands of the first slice, then those of the next
};

// The series of a block, for whoever picks slices from them. A value that stands in many slices one after the other, as
// in models that hold for years, is kept once.
class PackedSeries {
 public:
  PackedSeries() = default;
  explicit PackedSeries(const PixelBlock& series);
  std::size_t Bytes() const;
  // Puts the values of these slices, of one variable, into a block. `place` is where the first pixel of the series
  // lies, from that of the block. The view is the reader's.
  void Pick(const CellOffset& place, std::span<const Slice> slices, const RasterView& view, PixelBlock& block) const;

 private:
  struct Band {
    std::vector<std::size_t> runs = {0};  // the first of each pixel, and the end; invalid pixels have none
    std::vector<std::int32_t> ends = {};  // the slice behind each run
    std::vector<std::uint8_t> values = {};
  };
  template <std::size_t size>
  void Pack(const PixelBlock& series);
  template <std::size_t size>
  void PickValues(const CellOffset& place, std::span<const Slice> slices, const RasterView& view,
                  PixelBlock& block) const;

  std::int32_t m_width = 0, m_height = 0, m_length = 0;
  std::vector<Band> m_bands;
};

}  // namespace tovi
