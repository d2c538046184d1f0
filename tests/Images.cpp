/*
 * Converts rasters to plain arrays of optional complex numbers and compares these. Reading goes
 * block by block, and pixels that the mask marks as invalid stay empty. Real pixel types get an
 * imaginary part of 0, so one comparison serves both kinds. Rasters with slices are first split
 * into one raster per slice, then compared pair by pair. A failed read throws, while a difference
 * is returned as text.
 */
#include "tests/Images.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <sstream>

#include "platform/host/pixels/PixelRows.h"

namespace tovi::test {
namespace {

template <class Part>
Number ComplexPixel(const std::uint8_t* bytes) {
  // The real part is stored first. Copying the bytes avoids reading them through a pointer of
  // another type or with the wrong alignment.
  Part parts[2];
  std::memcpy(parts, bytes, sizeof parts);
  return {static_cast<double>(parts[0]), static_cast<double>(parts[1])};
}

Number PixelOf(const PixelBlock& block, std::int32_t band, std::int64_t pixel) {
  const std::uint8_t* const bytes = block.Pixels(band) + static_cast<std::size_t>(pixel) * block.BytesPerPixel();
  switch (block.Type()) {
    case rstComplexF32: return ComplexPixel<float>(bytes);
    case rstComplexF64: return ComplexPixel<double>(bytes);
    case rstComplexS16: return ComplexPixel<std::int16_t>(bytes);
    case rstComplexS32: return ComplexPixel<std::int32_t>(bytes);
    default: break;
  }
  // Other types have a single number per pixel, which becomes the real part.
  double value = 0;
  LoadPixels(block, band, pixel, 1, &value);
  return value;
}

bool IsNear(const std::optional<Number>& a, const std::optional<Number>& b, double distance) {
  if (a.has_value() != b.has_value()) return false;
  // Equality is tested before the distance because of infinities: infinity minus infinity is NaN,
  // which is not within any distance. Two invalid pixels also count as equal.
  if (!a || *a == *b) return true;
  // NaN differs even from itself, so two NaN pixels need their own rule to match. NaN against a
  // number is a difference.
  if (std::isnan(a->real()) || std::isnan(b->real())) return std::isnan(a->real()) && std::isnan(b->real());
  return std::abs(*a - *b) <= distance;
}

double LargestOf(const Pixels& pixels) {
  // Infinite and NaN pixels are skipped, or one infinite pixel would make the tolerance infinite.
  // A band without finite pixels gives 0, which leaves just exact matches.
  double largest = 0;
  for (const auto& pixel : pixels)
    if (pixel && std::isfinite(std::abs(*pixel))) largest = std::max(largest, std::abs(*pixel));
  return largest;
}

}  // namespace

Image ReadImage(const Raster& raster, std::int32_t blockSize) {
  const Grid& grid = raster.view.grid;
  // The longer side is enough for one block to cover the raster, as blocks are cut at the edges
  // below.
  const std::int32_t size = blockSize > 0 ? blockSize : std::max(grid.columns, grid.rows);
  Image image{grid.columns, grid.rows, {}};
  image.bands.assign(static_cast<std::size_t>(raster.BandCount()),
                     Pixels(static_cast<std::size_t>(grid.columns) * static_cast<std::size_t>(grid.rows)));
  for (std::int32_t row = 0; row < grid.rows; row += size)
    for (std::int32_t column = 0; column < grid.columns; column += size) {
      // With 10 columns and blocks of 4, the widths are 4, 4 and 2.
      const auto block = PixelBlock::Create(std::min(size, grid.columns - column), std::min(size, grid.rows - row),
                                            raster.BandCount(), raster.view.pixelType);
      // Old messages are removed, so that the exception describes this read.
      ClearErrors();
      if (Failed(raster.Read(column, row, *block))) throw std::runtime_error("does not read: " + ToUtf8(ErrorText()));
      // Pixel i of a block lies in its row i / width and column i % width. In an image of 10
      // columns, pixel 5 of a block of width 4 at column 4, row 0 goes to (0 + 1) * 10 + 4 + 1 =
      // 15.
      for (std::int32_t band = 0; band < block->Bands(); ++band)
        for (std::int64_t i = 0; i < block->Count(); ++i)
          if (block->Mask(band).IsValid(i))
            image.bands[static_cast<std::size_t>(band)][static_cast<std::size_t>(
                (row + i / block->Width()) * grid.columns + column + i % block->Width())] = PixelOf(*block, band, i);
    }
  return image;
}

// The window must lie inside the image, since the index isn't checked.
Image PartOf(const Image& image, const PixelWindow& window) {
  Image part{window.width, window.height, {}};
  for (const Pixels& band : image.bands) {
    Pixels& pixels = part.bands.emplace_back();
    for (std::int32_t row = 0; row < window.height; ++row)
      for (std::int32_t column = 0; column < window.width; ++column)
        pixels.push_back(band[static_cast<std::size_t>((window.row + row) * image.columns + window.column + column)]);
  }
  return part;
}

std::string TextOf(const std::optional<Number>& pixel) {
  if (!pixel) return "invalid";
  std::ostringstream text;
  // The default of six digits would print 1234567 and 1234568 alike.
  text.precision(10);
  text << pixel->real();
  if (pixel->imag() != 0) text << " + " << pixel->imag() << "i";
  return text.str();
}

std::string Difference(const Image& actual, const Image& expected, double tolerance) {
  if (actual.columns != expected.columns || actual.rows != expected.rows ||
      actual.bands.size() != expected.bands.size())
    return "has " + std::to_string(actual.columns) + " x " + std::to_string(actual.rows) + " x " +
           std::to_string(actual.bands.size()) + " pixels, not " + std::to_string(expected.columns) + " x " +
           std::to_string(expected.rows) + " x " + std::to_string(expected.bands.size());
  std::string first;
  std::size_t count = 0, all = 0;
  for (std::size_t band = 0; band < actual.bands.size(); ++band) {
    // Each band has its own scale: a tolerance of 0.01 and a largest expected value of 200 allow a
    // distance of 2.
    const double distance = tolerance * LargestOf(expected.bands[band]);
    for (std::size_t i = 0; i < actual.bands[band].size(); ++i, ++all) {
      const auto &is = actual.bands[band][i], &was = expected.bands[band][i];
      // The counter grows just for pixels that differ, because || stops at a near pixel. The text
      // is built when it was still 0, for the first difference.
      if (IsNear(is, was, distance) || count++ > 0) continue;
      const auto columns = static_cast<std::size_t>(actual.columns);
      first = "band " + std::to_string(band) + ", column " + std::to_string(i % columns) + ", row " +
              std::to_string(i / columns) + " is " + TextOf(is) + ", not " + TextOf(was);
    }
  }
  return count == 0 ? "" : first + " (" + std::to_string(count) + " of " + std::to_string(all) + " pixels)";
}

std::set<std::pair<double, double>> ValuesOf(const Pixels& pixels) {
  std::set<std::pair<double, double>> values;
  for (const auto& pixel : pixels)
    if (pixel && !std::isnan(pixel->real())) values.emplace(pixel->real(), pixel->imag());
  return values;
}

std::vector<ComPtr<Raster>> SlicesOf(const ComPtr<Raster>& raster) {
  const ComPtr<MultidimensionalInfo> info = raster->Slices();
  if (!info) return {raster};
  std::vector<ComPtr<Raster>> all;
  for (const Slice& slice : MatchSlices(info->cube, {}).Slices()) {
    // This reference is valid until the next emplace_back, which may move the elements.
    const ComPtr<Raster>& one = all.emplace_back(raster->Copy());
    one->view.slices = info->cube.DefinitionOf(slice);
    one->view.slicesAreFixed = true;
  }
  return all;
}

std::string DifferenceOfSlices(const ComPtr<Raster>& actual, const ComPtr<Raster>& expected) {
  const std::vector<ComPtr<Raster>> slices = SlicesOf(actual), wanted = SlicesOf(expected);
  if (slices.size() != wanted.size())
    return "has " + std::to_string(slices.size()) + " slices, not " + std::to_string(wanted.size());
  // Slices are read when their turn comes, and the comparison ends at the first pair that differs.
  // The slice number is given if there are several.
  for (std::size_t k = 0; k < slices.size(); ++k)
    if (const std::string found = Difference(ReadImage(*slices[k]), ReadImage(*wanted[k])); !found.empty())
      return (slices.size() > 1 ? "slice " + std::to_string(k) + ": " : "") + found;
  return {};
}

}  // namespace tovi::test
