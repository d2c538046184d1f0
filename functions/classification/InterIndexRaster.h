// An "inter-index raster" has segment numbers that are the same in all blocks, so that the parts of a segment outside a
// block can be found.
#pragma once

#include "platform/toolkit/binding/Binding.h"

namespace tovi {

// A window in the columns and rows of the request's grid. `right` and `bottom` are outside.
struct PixelBox {
  std::int64_t left, top, right, bottom;
};

// A raster of segment numbers with the same cells as the segmented raster. Segments are searched in its square tiles.
class InterIndexRaster {
 public:
  // Opens the raster of the argument or, without one, the one beside the file of the segmented raster. Stays closed if
  // there is none, or if its cells are not those of the segmented raster.
  HRESULT Open(const Binding& binding, const Input& segments);
  bool IsOpen() const { return m_input.raster != nullptr; }

  // Fills an S32 block, in which 0 means no segment. Returns E_FAIL if a number is too large.
  HRESULT Read(const Request& request, PixelBlock& numbers) const;
  // Returns the tiles under a block, and up to two more on each side as long as one of the segments continues there.
  // Pixels further away do not affect the class, because a sea would make each block read the whole raster. The numbers
  // of the segments must be in ascending order.
  HRESULT FindBoxOfSegments(const Request& request, const PixelBlock& block,
                            std::span<const std::int32_t> segmentNumbers, PixelBox& out) const;

 private:
  HRESULT ReadInfo();
  bool HasCellsOf(const Grid& segments) const;
  HRESULT DoSegmentsContinue(const Request& request, const PixelBox& box, const PixelBox& whole,
                             std::span<const std::int32_t> segmentNumbers, bool& out) const;

  Input m_input;
  std::int32_t m_tileSize = 0, m_segmentCount = 0;
};

// Replaces each number by its position in the ascending list, counted from 1, or by 0 if it is not there. Returns false
// if all pixels become 0.
bool NumbersToIndexes(std::span<const std::int32_t> segmentNumbers, PixelBlock& numbers);

}  // namespace tovi
