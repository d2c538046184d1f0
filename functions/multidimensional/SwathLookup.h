// Stores from which cells of a swath the pixels of a block get their values. This is found once for all slices, because
// it only differs between them where cells have no value.
#pragma once

#include "functions/multidimensional/SwathGrid.h"

namespace tovi {

class SwathLookup {
 public:
  struct Block {
    Grid grid;
    std::int64_t column, row;  // of its first pixel on the grid
    std::int32_t width, height;
    bool IsSame(const Block& other) const;
  };

  // Each pixel gets the value of one cell or of none. `find` stores the numbers of the cells as pixels. `columns` is
  // the number of columns of the swath. If FindBetween is called afterwards, this result is only used for pixels beyond
  // the outermost cells and beside missing ones.
  HRESULT FindNearest(const Block& block, std::int32_t columns,
                      FunctionRef<HRESULT(const BlockPlace& place, PixelBlock& numbers)> find);
  // Each pixel gets its value from the four neighbouring cells around it, like in GridSwathCells. `parts` contain the
  // cells near the block, without values.
  HRESULT FindBetween(const Block& block, std::int32_t columns, std::span<const SwathPart> parts,
                      const SwathGeometry& geometry);

  const Block& ForBlock() const { return m_block; }
  std::size_t Bytes() const;
  // The smallest window of the swath that contains all found cells. Empty if there are none.
  const CubeWindow& Window() const { return m_window; }
  // Writes some slices into the series of a floating-point block, beginning at `firstSlice`. `cells` has the values of
  // these slices in the window, with NaN if there is none. Their type is that of the block after FindNearest, and F64
  // after FindBetween, whose results are rounded to `type`. Pixels without a value get `missing`.
  HRESULT Fill(const PixelBlock& cells, std::int32_t firstSlice, rstPixelType type, double missing,
               PixelBlock& out) const;

 private:
  struct Neighbours {
    std::int64_t pixel;                 // number in the block
    std::array<std::int64_t, 4> cells;  // numbers in the swath
    PositionBetweenCells at;
  };

  BlockPlace Place() const { return {m_block.grid, m_block.column, m_block.row}; }
  void ExtendWindow(std::int64_t cell);
  std::size_t PositionInWindow(std::int64_t cell) const {
    return static_cast<std::size_t>((cell / m_columns - m_window.row) * m_window.columns + cell % m_columns -
                                    m_window.column);
  }
  // Fills the series of a pixel, and returns how many of its values are NaN.
  template <class Cell, class T>
  std::int32_t FillFromNearest(const PixelBlock& cells, std::int64_t pixel, std::span<T> series) const;
  template <class T>
  std::int32_t FillFromFour(const PixelBlock& cells, std::int64_t pixel, rstPixelType type, std::span<T> series) const;

  Block m_block{};
  std::int64_t m_columns = 1;
  CubeWindow m_window{};

  std::vector<std::int64_t> m_nearestCells;  // for each pixel; -1 for none

  std::vector<Neighbours> m_neighbours;  // ordered by pixel; if a swath covers a pixel twice, the last ones are used
  std::vector<std::size_t> m_firstNeighbours;  // for each pixel, a position in m_neighbours; then the end
};

}  // namespace tovi
