// Numbers of segments that hold in all blocks. With them a reader finds the parts of a segment outside its block.
#pragma once

#include "platform/pelmora/binding/Binding.h"

namespace tovi {

// Pixels of the output from the first to before the last.
struct PixelBox {
  std::int64_t left, top, right, bottom;
};

// A raster over the cells of a segmented one. Its square tiles say how far a reader looks for a segment.
class InterIndexRaster {
 public:
  // Opens the raster that the arguments name, else the one that lies beside the file of the segmented raster. It stays
  // closed when there is none, and when its cells are not those of the segmented raster.
  HRESULT Open(const Binding& binding, const Input& segments);
  bool IsOpen() const { return m_input.raster != nullptr; }

  // Fills an S32 block; 0 stands for no segment. E_FAIL for a number that the raster should not have.
  HRESULT Read(const Request& request, PixelBlock& numbers) const;
  // The tiles under a block and up to two more on each side, as long as one of the segments goes on there. What lies
  // further away does not count for a class: a sea would make each block read the whole raster.
  HRESULT FindSegments(const Request& request, const PixelBlock& block, std::span<const std::int32_t> sorted,
                       PixelBox& out) const;

 private:
  HRESULT ReadInfo();
  bool HasCellsOf(const Grid& segments) const;
  HRESULT GoesOn(const Request& request, const PixelBox& box, const PixelBox& all, std::span<const std::int32_t> sorted,
                 bool& out) const;

  Input m_input;
  std::int32_t m_tileSize = 0, m_segmentCount = 0;
};

// Replaces the number of each segment by its place in the list, counted from 1, and all other numbers by 0. False when
// only these are left.
bool NumbersToIndexes(std::span<const std::int32_t> sorted, PixelBlock& numbers);

}  // namespace tovi
