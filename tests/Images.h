// Reads all pixels of a raster as numbers, to compare rasters of any type, size and origin.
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

// Reads in one block, or in blocks of `blockSize` columns and rows. Throws if a read fails.
Image ReadImage(const Raster& raster, std::int32_t blockSize = 0);
Image PartOf(const Image& image, const PixelWindow& window);

std::string TextOf(const std::optional<Number>& pixel);
// Describes the first pixel that differs, and the number of such pixels. Empty if there are none. The tolerance is a
// fraction of the band's largest value.
std::string Difference(const Image& actual, const Image& expected, double tolerance = 0);

// Returns the real and imaginary parts of all valid pixels that are not NaN.
std::set<std::pair<double, double>> ValuesOf(const Pixels& pixels);

// Returns each slice as an ordinary raster, or the raster itself if it has no slices.
std::vector<ComPtr<Raster>> SlicesOf(const ComPtr<Raster>& raster);
// Compares all slices in order, like Difference.
std::string DifferenceOfSlices(const ComPtr<Raster>& actual, const ComPtr<Raster>& expected);

}  // namespace tovi::test
