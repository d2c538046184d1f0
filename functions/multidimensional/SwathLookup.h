// Which cells of a swath the pixels of a block take their values from. It is the same in all slices, but where cells
// have no value, and so is found once.
#pragma once

#include "functions/multidimensional/SwathGrid.h"

namespace tovi {

class SwathLookup {
 public:
  struct Block {
    Grid grid;
    std::int64_t column, row;
    std::int32_t width, height;
    bool IsSame(const Block& other) const;
  };

  // `columns` are those of the swath. A pixel has the value of one cell, if any, whose number `find` gives it. Before
  // FindBetween, this is for pixels beyond the outermost cells and beside missing ones.
  HRESULT FindNearest(const Block& block, std::int32_t columns,
                      FunctionRef<HRESULT(const BlockPlace& place, PixelBlock& numbers)> find);
  // A pixel lies between four neighbours, as GridSwathCells has it. The cells are those near the block, without values.
  HRESULT FindBetween(const Block& block, std::int32_t columns, std::span<const SwathCells> cells,
                      const SwathMeasures& measures);

  const Block& Of() const { return m_block; }
  std::size_t Bytes() const;
  // The smallest window of the swath that has all these cells; without any it is empty.
  const CubeWindow& Window() const { return m_window; }
  // Fills in some slices of a floating block's series, from one on. `cells` has the window's values of these, with NaN
  // where there is none, in the block's type for the nearest and as F64 for the others, which are rounded to a type.
  // `missing` stands where a pixel gets no value.
  HRESULT Fill(const PixelBlock& cells, std::int32_t firstSlice, rstPixelType type, double missing,
               PixelBlock& out) const;

 private:
  struct Neighbours {
    std::int64_t pixel;                 // of the block
    std::array<std::int64_t, 4> cells;  // of the swath
    PlaceBetweenCells at;
  };

  BlockPlace Place() const { return {m_block.grid, m_block.column, m_block.row}; }
  void Widen(std::int64_t cell);
  std::size_t InWindow(std::int64_t cell) const {
    return static_cast<std::size_t>((cell / m_columns - m_window.row) * m_window.columns + cell % m_columns -
                                    m_window.column);
  }
  // How many gaps are left, with NaN.
  template <class Cell, class T>
  std::int32_t FillFromNearest(const PixelBlock& cells, std::int64_t pixel, std::span<T> series) const;
  template <class T>
  std::int32_t FillFromFour(const PixelBlock& cells, std::int64_t pixel, rstPixelType type, std::span<T> series) const;

  Block m_block{};
  std::int64_t m_columns = 1;
  CubeWindow m_window{};

  std::vector<std::int64_t> m_nearest;  // the cell of each pixel; -1 for none

  std::vector<Neighbours> m_neighbours;  // of pixel after pixel; where a swath covers one twice, the last ones count
  std::vector<std::size_t> m_first;      // where those of a pixel begin; one more for the end
};

}  // namespace tovi
