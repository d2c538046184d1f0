// The part of a block that still has invalid pixels while one input after the other fills it. Later inputs are read
// only there, and none when the block is full.
#pragma once

#include <array>

#include "platform/host/pixels/PixelBlock.h"

namespace tovi {

class BoundingBoxAroundHoles {
 public:
  enum Bands { FirstBand, AllBands };  // whose masks count; of all, a pixel is a hole when one band lacks it

  BoundingBoxAroundHoles(const PixelBlock& block, Bands bands);

  // Looks for holes up to a column and a row of the block. Holes only ever disappear, so a later search for the same
  // part looks only into the box of the one before, and not even there while its sides still stand. S_FALSE when there
  // is none.
  HRESULT Compute(const PixelBlock* block, std::int32_t lastColumn, std::int32_t lastRow);

  // All four included. The sides are those of whole mask bytes, eight pixels, but for the first and last column that
  // were searched.
  struct Box {
    std::int32_t firstColumn, lastColumn, firstRow, lastRow;
    bool operator==(const Box&) const = default;
  };
  const Box& Holes() const { return m_holes; }  // only after S_OK

 private:
  // A byte of the masks, as it was when it moved a side of the box.
  struct Edge {
    std::int64_t byte;
    int valid;
  };

  Box None() const { return {m_columns, -1, m_rows, -1}; }

  Bands m_mode;
  std::int32_t m_bandCount, m_columns, m_rows;
  Box m_searched{-1, -1, -1, -1}, m_holes;
  std::array<Edge, 4> m_edges{};
};

}  // namespace tovi
