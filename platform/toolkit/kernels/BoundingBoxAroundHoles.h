// Finds the part of a block that still has invalid pixels while several inputs fill it. Further inputs are only read
// there, and not at all if the block is full.
#pragma once

#include <array>

#include "platform/host/pixels/PixelBlock.h"

namespace tovi {

class BoundingBoxAroundHoles {
 public:
  enum Bands { FirstBand, AllBands };  // whose masks are used; with AllBands, a hole is invalid in at least one band

  BoundingBoxAroundHoles(const PixelBlock& block, Bands bands);

  // Searches for holes up to a column and a row of the block. Holes can only disappear, so a later search of the same
  // part is limited to the previous box, and skipped if the box's sides are unchanged. S_FALSE if there are no holes.
  HRESULT Compute(const PixelBlock* block, std::int32_t lastColumn, std::int32_t lastRow);

  // All four are inclusive. The sides are rounded to whole bytes of the mask, eight pixels, except for the first and
  // the last column of the search.
  struct Box {
    std::int32_t firstColumn, lastColumn, firstRow, lastRow;
    bool operator==(const Box&) const = default;
  };
  const Box& Holes() const { return m_holes; }  // only after S_OK

 private:
  // The byte of the masks that determined a side of the box, with its value at that time.
  struct DecidingByte {
    std::int64_t byte;
    int valid;
  };

  Box None() const { return {m_columns, -1, m_rows, -1}; }

  Bands m_usedMasks;
  std::int32_t m_bandCount, m_columns, m_rows;
  Box m_searched{-1, -1, -1, -1}, m_holes;
  enum Side : std::size_t { Left, Right, Top, Bottom, sideCount };
  std::array<DecidingByte, sideCount> m_decidingBytes{};
};

}  // namespace tovi
