/*
 * Gives connected pixels of equal colour a common index, and computes a row of numbers for each
 * such segment, such as its colour, image statistics and shape. UsedAttributes reads from JSON
 * which numbers are wanted, and so decides what SegmentAttributes allocates and which passes Add
 * makes. Add accumulates counts and sums by segment index, so a segment may be spread over several
 * blocks if these share their indexes. IsKnown and GetActiveAttributes only read these sums, and
 * give final results once all blocks are added.
 */
#include "platform/toolkit/kernels/SegmentAttributes.h"

#include <numbers>

#include "platform/host/pixels/PixelRows.h"
#include "platform/toolkit/kernels/ConnectedRegions.h"

namespace tovi {

constexpr std::int32_t mostBands = 0xFFFF;  // a definition with more is damaged

static bool HaveSameSize(const PixelBlock& a, const PixelBlock& b) {
  return a.Width() == b.Width() && a.Height() == b.Height();
}

HRESULT CreateIndexBlockFromSegmentBlock(const PixelBlock& segments, PixelBlock& indexes, SegmentIndexes& out) {
  if (!HaveSameSize(segments, indexes) || indexes.Type() != rstS32) return E_INVALIDARG;
  // Each pixel can be a segment of its own, so the number of pixels must fit into the 32-bit
  // indexes.
  if (segments.Count() > std::numeric_limits<std::int32_t>::max()) return E_INVALIDARG;
  if (!IsReal(segments.Type()) || segments.SeriesLength() != 1) return E_NOTIMPL;

  std::vector<BandOfBlock> bands;
  for (std::int32_t band = 0; band < segments.Bands(); ++band) bands.push_back({segments, band});
  // A pixel belongs to a segment only if it is valid in all bands. The mask of the result is set
  // first because the labelling below reads it through belongs.
  IntersectMasks(bands, indexes, /*band=*/0);
  const BitMask mask = indexes.Mask(0);
  const auto belongs = [mask](std::int64_t pixel) { return mask.IsValid(pixel); };

  std::vector<LabelledRegion> regions;
  VisitPixelType(segments.Type(), [&]<class T>(T) {
    std::vector<const T*> colours;
    for (const BandOfBlock& band : bands) colours.push_back(segments.Pixels<T>(band.band));
    // Compares all bands exactly: pixels that differ in a single band are in different segments.
    const auto areAlike = [&colours](std::int64_t a, std::int64_t b) {
      for (const T* const colour : colours)
        if (colour[a] != colour[b]) return false;
      return true;
    };
    regions = LabelRegions(segments.Width(), segments.Height(), Neighbours::Eight, belongs, areAlike,
                           indexes.Pixels<std::int32_t>(0));
  });
  out = {.count = static_cast<std::int32_t>(regions.size())};
  for (std::size_t index = 0; index < regions.size(); ++index) {
    // Index 0 stands for no segment, as in Add, so its pixels must not count as the largest
    // segment. It still gets an entry in firstPixels, which keeps positions there equal to
    // indexes.
    if (index > 0) out.largest = std::max(out.largest, regions[index].pixels);
    out.firstPixels.push_back(regions[index].first);
  }
  return S_OK;
}

// Reads into a local object, so that a definition that is rejected leaves this one unchanged.
HRESULT UsedAttributes::ReadFromJson(IJSONObject* definition) {
  UsedAttributes read;
  ComPtr<IJSONObject> json;
  if (!TryGet(definition, u"SegmentAttributes", json)) return E_INVALIDARG;
  TryGet(json, u"Color", read.colour);
  TryGet(json, u"ImageMean", read.imageMean);
  TryGet(json, u"ImageDeviation", read.imageDeviation);
  TryGet(json, u"PixelCount", read.pixelCount);
  TryGet(json, u"Compactness", read.compactness);
  TryGet(json, u"SegmentBands", read.segmentBands);
  TryGet(json, u"ImageBands", read.imageBands);
  // The upper limit also keeps the sum in NumActiveCols small: at most 3 * 65535 + 2 = 196607.
  for (const std::int32_t bands : {read.segmentBands, read.imageBands})
    if (bands < 0 || bands > mostBands) return E_INVALIDARG;
  // Also rejects attributes that are wanted but have no bands, such as Color with SegmentBands 0.
  if (read.NumActiveCols() == 0) return E_INVALIDARG;
  *this = read;
  return S_OK;
}

// Must agree with the number of values that GetActiveAttributes appends. For example, colour with
// 3 segment bands, mean and deviation of 4 image bands, and the pixel count give 3 + 2 * 4 + 1 =
// 12.
std::int32_t UsedAttributes::NumActiveCols() const {
  return colour * segmentBands + (imageMean + imageDeviation) * imageBands + pixelCount + compactness;
}

// The count includes index 0. Values with bands are stored segment by segment, at segment * bands
// + band, and arrays that are not needed stay empty.
SegmentAttributes::SegmentAttributes(const UsedAttributes& used, std::int32_t count)
    : m_used(used),
      m_shapes(static_cast<std::size_t>(count)),
      m_segmentColours(used.colour ? m_shapes.size() * static_cast<std::size_t>(used.segmentBands) : 0),
      m_imageSums(used.NeedImage() ? m_shapes.size() * static_cast<std::size_t>(used.imageBands) : 0) {}

// The indexes extend beyond the segments and the image by the border on all four sides, so that
// AddEdges can see neighbours in adjacent blocks.
HRESULT SegmentAttributes::Add(const PixelBlock& indexes, const PixelBlock& segments, const PixelBlock* image,
                               std::int32_t border) {
  const std::int32_t width = segments.Width(), height = segments.Height();
  if (indexes.Type() != rstS32 || indexes.Width() != width + 2 * border || indexes.Height() != height + 2 * border)
    return E_INVALIDARG;
  if (m_used.colour && segments.Bands() != m_used.segmentBands) return E_BAND_COUNT;
  if (m_used.NeedImage()) {
    if (!image || !HaveSameSize(*image, segments)) return E_INVALIDARG;
    if (image->Bands() != m_used.imageBands) return E_BAND_COUNT;
  }

  const auto count = static_cast<std::int32_t>(m_shapes.size());
  const std::int64_t stride = indexes.Width();
  const std::int32_t* const inside = indexes.Pixels<std::int32_t>(0) + border * stride + border;
  for (std::int32_t row = 0; row < height; ++row)
    for (std::int32_t column = 0; column < width; ++column) {
      const std::int32_t index = inside[row * stride + column];
      if (index <= 0) continue;
      // AddEdges and AddImage use the indexes without this check, and so must run after this loop.
      if (index >= count) return E_FAIL;
      // The increment comes first because every pixel counts, even if no colour is wanted. The
      // colour is taken from the first pixel alone, as all pixels of a segment share it.
      if (m_shapes[static_cast<std::size_t>(index)].pixels++ > 0 || !m_used.colour) continue;
      double* const colour = &m_segmentColours[static_cast<std::size_t>(std::int64_t{index} * m_used.segmentBands)];
      for (std::int32_t band = 0; band < m_used.segmentBands; ++band)
        LoadPixels(segments, band, std::int64_t{row} * width + column, /*count=*/1, colour + band);
    }
  if (m_used.compactness) AddEdges(indexes, border);
  if (m_used.NeedImage()) AddImage(inside, stride, *image);
  return S_OK;
}

// Adds the pixel sides at which a segment meets another index or the end of the index block. A
// segment of 2 × 3 pixels gets 10. The tests for the first and last row and column matter without
// a border, where they prevent reads outside the block.
void SegmentAttributes::AddEdges(const PixelBlock& indexes, std::int32_t border) {
  const std::int32_t width = indexes.Width(), height = indexes.Height();
  const std::int32_t* const all = indexes.Pixels<std::int32_t>(0);
  for (std::int32_t row = border; row < height - border; ++row)
    for (std::int32_t column = border; column < width - border; ++column) {
      const std::int32_t* const here = all + std::int64_t{row} * width + column;
      if (*here <= 0) continue;
      m_shapes[static_cast<std::size_t>(*here)].edges +=
          (column == 0 || here[-1] != *here) + (column == width - 1 || here[1] != *here) +
          (row == 0 || here[-width] != *here) + (row == height - 1 || here[width] != *here);
    }
}

// Sums differences from the first value of each segment and band, which loses less precision than
// sums of large values. For 1000, 1002 and 1004, the differences add up to 6 and their squares to
// 20. The first value is kept in later calls, since all sums refer to it.
void SegmentAttributes::AddImage(const std::int32_t* indexes, std::int64_t stride, const PixelBlock& image) {
  std::vector<double> values(static_cast<std::size_t>(image.Width()));
  for (std::int32_t band = 0; band < image.Bands(); ++band)
    for (std::int32_t row = 0; row < image.Height(); ++row) {
      LoadPixelsOrNaN(image, band, std::int64_t{row} * image.Width(), image.Width(), values.data());
      const std::int32_t* index = indexes + row * stride;
      for (const double value : values) {
        const std::int64_t segment = *index++;
        // Missing pixels arrive as NaN. Each band has its own count because different pixels may
        // be missing in each.
        if (segment <= 0 || !std::isfinite(value)) continue;
        Sums& sums = m_imageSums[static_cast<std::size_t>(segment * m_used.imageBands + band)];
        if (sums.count++ == 0) sums.first = value;
        const double difference = value - sums.first;
        sums.differences += difference;
        sums.squares += difference * difference;
      }
    }
}

// A segment needs at least one pixel and, if the image is used, a finite value in every image
// band. This is false for index 0, whose pixels Add skips.
bool SegmentAttributes::IsKnown(std::int32_t index) const {
  const auto segment = static_cast<std::size_t>(index), bands = static_cast<std::size_t>(m_used.imageBands);
  if (m_shapes[segment].pixels == 0) return false;
  if (!m_used.NeedImage()) return true;
  const auto sums = std::span(m_imageSums).subspan(segment * bands, bands);
  return std::ranges::none_of(sums, [](const Sums& band) { return band.count == 0; });
}

// The order of the values is fixed: colours, means, deviations, pixel count, compactness.
void SegmentAttributes::GetActiveAttributes(std::int32_t index, std::vector<double>& out) const {
  out.clear();
  const auto segment = static_cast<std::size_t>(index);
  // Without values the count is 0, and the division gives NaN, which becomes 0 here. IsKnown tells
  // such segments apart.
  const auto put = [&out](double value) { out.push_back(std::isfinite(value) ? value : 0); };
  const auto bandsOf = [segment](const auto& values, std::int32_t bands) {
    return std::span(values).subspan(segment * static_cast<std::size_t>(bands), static_cast<std::size_t>(bands));
  };
  if (m_used.colour)
    for (const double colour : bandsOf(m_segmentColours, m_used.segmentBands)) put(colour);
  if (m_used.imageMean)
    for (const Sums& sums : bandsOf(m_imageSums, m_used.imageBands))
      put(sums.first + sums.differences / static_cast<double>(sums.count));
  if (m_used.imageDeviation)
    for (const Sums& sums : bandsOf(m_imageSums, m_used.imageBands)) {
      const auto count = static_cast<double>(sums.count);
      // Divides by the count, not by one less. With the sums 6 and 20 of three values, this is the
      // root of (20 - 36 / 3) / 3, about 1.63. Rounding can make the difference slightly negative,
      // hence the limit of 0.
      put(std::sqrt(std::max(sums.squares - sums.differences * sums.differences / count, 0.0) / count));
    }
  const auto pixels = static_cast<double>(m_shapes[segment].pixels),
             edges = static_cast<double>(m_shapes[segment].edges);
  if (m_used.pixelCount) put(pixels);
  // Does not depend on size: any square gives π / 4, about 0.785, while a strip of 1 × 4 pixels
  // with 10 edges gives about 0.503.
  if (m_used.compactness) put(4 * std::numbers::pi * pixels / (edges * edges));
}

}  // namespace tovi
