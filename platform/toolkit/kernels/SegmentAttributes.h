// Finds the segments of a segmented raster, and computes their attributes for a classifier.
#pragma once

#include "platform/host/documents/Json.h"
#include "platform/host/pixels/PixelBlock.h"

namespace tovi {

struct SegmentIndexes {
  std::int32_t count = 1;                 // all indices are smaller; there is no segment with index 0
  std::int64_t largest = 0;               // number of pixels of the largest segment
  std::vector<std::int64_t> firstPixels;  // of each segment, by index
};

// A segment is a set of valid pixels that are equal in all bands, and connected by their sides or corners, like those
// of the mean shift algorithm. Fills band 0 of an S32 block with the indices 1, 2, … in the order of the segments'
// first pixels. Pixels without a segment get 0 and are invalid.
HRESULT CreateIndexBlockFromSegmentBlock(const PixelBlock& segments, PixelBlock& indexes, SegmentIndexes& out);

// The attributes that a classifier was trained with.
struct UsedAttributes {
  bool colour = false, imageMean = false, imageDeviation = false, pixelCount = false, compactness = false;
  std::int32_t segmentBands = 0, imageBands = 0;  // which the segmented raster and the image must have

  // Reads "SegmentAttributes" in the definition of a classifier. E_INVALIDARG if it contains no attribute.
  HRESULT ReadFromJson(IJSONObject* definition);
  bool NeedImage() const { return imageMean || imageDeviation; }
  std::int32_t NumActiveCols() const;  // number of values that describe a segment
};

// Collects attributes block by block.
class SegmentAttributes {
 public:
  // For segments with indices below `count`.
  SegmentAttributes(const UsedAttributes& used, std::int32_t count);

  // Adds the pixels of an index block. If it has a border, only those inside are added: the border is needed to find
  // the edges of segments. The other blocks have no border; `image` may be null if no attribute needs it. E_BAND_COUNT
  // if a block has another number of bands than the classifier, E_FAIL for an index that is too high.
  HRESULT Add(const PixelBlock& indexes, const PixelBlock& segments, const PixelBlock* image, std::int32_t border = 0);

  // Whether the segment has pixels, including valid ones in each band of the image if that is needed.
  bool IsKnown(std::int32_t index) const;
  // Returns the attributes of one segment: its colour, the mean of each band of the image, their standard deviations,
  // its number of pixels, and its compactness, 4π · pixels / edges², which is π/4 for a square. All are 0 for an index
  // without pixels.
  void GetActiveAttributes(std::int32_t index, std::vector<double>& out) const;

 private:
  struct Shape {
    std::int64_t pixels = 0, edges = 0;  // the edges are the sides of pixels along the outline
  };
  // Sums of differences from the first value. They are small if the segment is homogeneous, which avoids rounding
  // errors.
  struct Sums {
    std::int64_t count = 0;
    double first = 0, differences = 0, squares = 0;
  };
  void AddEdges(const PixelBlock& indexes, std::int32_t border);
  void AddImage(const std::int32_t* indexes, std::int64_t stride, const PixelBlock& image);

  const UsedAttributes m_used;
  std::vector<Shape> m_shapes;
  std::vector<double> m_segmentColours;  // all bands of each segment
  std::vector<Sums> m_imageSums;         // all bands of each segment
};

}  // namespace tovi
