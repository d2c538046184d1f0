// Many slices of a swath at once. Which cells a pixel takes its value from is the same in all of them, unless cells
// lack a value, and so is found once.
#pragma once

#include "functions/multidimensional/SwathGrid.h"

namespace tovi {

// For one block with a series in each pixel, while it is read.
class SwathLookup {
 public:
  SwathLookup(const BlockPlace& place, PixelBlock& out, double missing)
      : m_place(place), m_out(out), m_missing(missing) {}

  // A pixel has the value of the nearest cell with one, within the radius. The points are those of the cells near the
  // block, and have their numbers.
  HRESULT FindNearest(std::int32_t columns, std::vector<ScatteredPoint> cells, double radius);
  // A pixel lies between four neighbours, as GridSwathCells has it. Results are rounded to the type. The cells are
  // those near the block, without values.
  HRESULT FindBetween(std::int32_t columns, std::span<const SwathCells> cells, rstPixelType type);

  // The smallest window of the swath that has all these cells; without any it is empty.
  const CubeWindow& Window() const { return m_window; }
  // Fills in some slices of the series, from one on. `cells` has the window's values of these, with NaN where there is
  // none, in the block's type for the nearest and as F64 for the others.
  HRESULT Fill(const PixelBlock& cells, std::int32_t firstSlice) const;

 private:
  struct Neighbours {
    std::int64_t pixel, first;  // of the block; the first of the four in the swath
    PlaceBetweenCells at;
  };

  void Widen(std::int64_t firstCell, std::int64_t lastCell);
  std::size_t InWindow(std::int64_t cell) const {
    return static_cast<std::size_t>((cell / m_columns - m_window.row) * m_window.columns + cell % m_columns -
                                    m_window.column);
  }
  // How many gaps are left, with NaN.
  template <class T>
  std::int32_t FillFromNearest(const PixelBlock& cells, std::int64_t pixel, std::span<T> series) const;
  template <class T>
  std::int32_t FillFromFour(const PixelBlock& cells, std::int64_t pixel, std::span<T> series) const;

  const BlockPlace& m_place;
  PixelBlock& m_out;
  const double m_missing;      // stands in a series where a pixel has no value
  std::int64_t m_columns = 1;  // of the swath
  CubeWindow m_window{};

  PointIndex m_points;
  double m_radius = 0;
  std::vector<std::int64_t> m_nearest;  // the cell of each pixel; -1 for none

  rstPixelType m_type = rstUnknown;
  std::vector<Neighbours> m_neighbours;  // of pixel after pixel; where a swath covers one twice, the last ones count
  std::vector<std::size_t> m_first;      // where those of a pixel begin; one more for the end
};

}  // namespace tovi
