// The segments of a segmented raster, and what a classifier learns about each of them.
#pragma once

#include "platform/host/documents/Json.h"
#include "platform/host/pixels/PixelBlock.h"

namespace tovi {

struct SegmentIndexes {
  std::int32_t count = 1;                 // every index is below it; no segment has index 0
  std::int64_t largest = 0;               // pixels of the largest segment
  std::vector<std::int64_t> firstPixels;  // of each segment, by its index
};

// A segment is a set of pixels that are valid and equal in all bands and connected by their sides or corners, as mean
// shift makes them. Fills band 0 of an S32 block with indexes 1, 2, … by the first pixel of a segment in row order.
// Pixels without a segment get 0 and are invalid.
HRESULT CreateIndexBlockFromSegmentBlock(const PixelBlock& segments, PixelBlock& indexes, SegmentIndexes& out);

// The attributes that a classifier was trained with.
struct UsedAttributes {
  bool colour = false, imageMean = false, imageDeviation = false, pixelCount = false, compactness = false;
  std::int32_t segmentBands = 0, imageBands = 0;  // that the two rasters must have

  // From "SegmentAttributes" in the definition of a classifier; E_INVALIDARG when that names no attribute.
  HRESULT ReadFromJson(IJSONObject* definition);
  bool NeedImage() const { return imageMean || imageDeviation; }
  std::int32_t NumActiveCols() const;  // numbers that describe a segment
};

// Gathers attributes block by block.
class SegmentAttributes {
 public:
  // For segments with indexes below `count`.
  SegmentAttributes(const UsedAttributes& used, std::int32_t count);

  // Takes the pixels of an index block, and with a border only those inside it: the border shows where segments end.
  // The other blocks have no border; `image` may be null when no attribute needs it. E_BAND_COUNT when a block has
  // other bands than the classifier knows, E_FAIL for an index that is too high.
  HRESULT Add(const PixelBlock& indexes, const PixelBlock& segments, const PixelBlock* image, std::int32_t border = 0);

  // Whether the segment has pixels, and valid ones in each band of an image that is needed.
  bool IsKnown(std::int32_t index) const;
  // The numbers of one segment: its colour, the mean of each band of the image below it, their standard deviations, its
  // number of pixels, and 4π · pixels / edges², which is π/4 for a square. All 0 for an index without pixels.
  void GetActiveAttributes(std::int32_t index, std::vector<double>& out) const;

 private:
  struct Shape {
    std::int64_t pixels = 0, edges = 0;
  };
  // Sums of differences from the first value, which are small where a segment is even.
  struct Sums {
    std::int64_t count = 0;
    double first = 0, differences = 0, squares = 0;
  };
  void AddEdges(const PixelBlock& indexes, std::int32_t border);
  void AddImage(const std::int32_t* indexes, std::int64_t stride, const PixelBlock& image);

  const UsedAttributes m_used;
  std::vector<Shape> m_shapes;
  std::vector<double> m_colours;  // of each segment all bands
  std::vector<Sums> m_sums;       // likewise
};

}  // namespace tovi
