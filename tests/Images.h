// All pixels of a raster as numbers, for tests that compare rasters of any type, size and origin.
#pragma once

#include <complex>
#include <set>

#include "platform/host/rasters/Tiles.h"
#include "tests/Support.h"

namespace tovi::test {

using Number = std::complex<double>;
using Pixels = std::vector<std::optional<Number>>;  // row by row

struct Image {
  std::int32_t columns, rows;
  std::vector<Pixels> bands;
};

// In one block, or in blocks of that many columns and rows. Throws when the raster does not read.
Image ReadImage(const Raster& raster, std::int32_t blockSize = 0);
Image PartOf(const Image& image, const PixelWindow& window);

std::string TextOf(const std::optional<Number>& pixel);
// The first pixel that differs, and how many do; empty for none. The tolerance is a part of the band's largest number.
std::string Difference(const Image& actual, const Image& expected, double tolerance = 0);

// Real and imaginary parts of all valid pixels that are numbers.
std::set<std::pair<double, double>> ValuesOf(const Pixels& pixels);

// Each slice as an ordinary raster; the raster itself when it has none.
std::vector<ComPtr<Raster>> SlicesOf(const ComPtr<Raster>& raster);
// The same for all slices, in their order.
std::string DifferenceOfSlices(const ComPtr<Raster>& actual, const ComPtr<Raster>& expected);

}  // namespace tovi::test
