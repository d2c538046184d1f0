/*
 * Remembers which swath cells each pixel of a block takes its values from, so that many slices can
 * be filled after a single search. `FindNearest` and `FindBetween` store cell numbers and extend a
 * window around the cells in use; `Fill` then copies or blends the series of those cells. The
 * search must come first, and the cells passed to `Fill` must be laid out as that window, with one
 * series per cell.
 */
#include "functions/multidimensional/SwathLookup.h"

#include "platform/host/pixels/PixelRows.h"
#include "platform/parallel/Threads.h"

namespace tovi {

// Extents are compared exactly, without tolerance; one that contains NaN equals nothing, not even
// itself.
bool SwathLookup::Block::IsSame(const Block& other) const {
  const WKSEnvelope &a = grid.extent, &b = other.grid.extent;
  return a.xmin == b.xmin && a.ymin == b.ymin && a.xmax == b.xmax && a.ymax == b.ymax &&
         grid.columns == other.grid.columns && grid.rows == other.grid.rows && column == other.column &&
         row == other.row && width == other.width && height == other.height;
}

// Counts the elements in use, not the capacity that the vectors reserve.
std::size_t SwathLookup::Bytes() const {
  return m_nearestCells.size() * sizeof(std::int64_t) + m_neighbours.size() * sizeof(Neighbours) +
         m_firstNeighbours.size() * sizeof(std::size_t);
}

// Cells are numbered row by row, so quotient and remainder give row and column. With 100 columns,
// cell 250 is at column 50 of row 2; adding cell 407, at column 7 of row 4, makes a window of 44
// columns and 3 rows that begins at column 7 and row 2.
void SwathLookup::ExtendWindow(std::int64_t cell) {
  const std::int64_t left = cell % m_columns, right = left + 1, top = cell / m_columns, bottom = top + 1;
  // No columns means that the window is still empty. It must begin at the first cell, or it would
  // also include everything from its initial position.
  if (m_window.columns == 0) m_window = {left, top, 0, 0};
  // Both ends must be computed before the origin moves, because they are derived from the old one.
  const std::int64_t end = std::max(m_window.column + m_window.columns, right);
  const std::int64_t below = std::max(m_window.row + m_window.rows, bottom);
  m_window.column = std::min(m_window.column, left);
  m_window.row = std::min(m_window.row, top);
  m_window.columns = static_cast<std::int32_t>(end - m_window.column);
  m_window.rows = static_cast<std::int32_t>(below - m_window.row);
}

HRESULT SwathLookup::FindNearest(const Block& block, std::int32_t columns,
                                 FunctionRef<HRESULT(const BlockPlace& place, PixelBlock& numbers)> find) {
  m_block = block;
  m_columns = columns;
  // The pixels carry cell numbers, not data; 64-bit floating point holds integers exactly up to
  // 2^53.
  const auto numbers = PixelBlock::Create(m_block.width, m_block.height, /*bands=*/1, rstF64);
  RETURN_IF_FAILED(find(Place(), *numbers));
  const BitMask isFound = numbers->Mask(0);
  for (std::int64_t i = 0; i < numbers->Count(); ++i) {
    const std::int64_t cell = isFound.IsValid(i) ? static_cast<std::int64_t>(numbers->Pixels<double>(0)[i]) : -1;
    // Entries are appended in pixel order, so the index is the pixel. This needs a lookup that has
    // no nearest cells yet. Pixels without a cell get -1 to keep the count right.
    m_nearestCells.push_back(cell);
    if (cell >= 0) ExtendWindow(cell);
  }
  return S_OK;
}

HRESULT SwathLookup::FindBetween(const Block& block, std::int32_t columns, std::span<const SwathPart> parts,
                                 const SwathGeometry& geometry) {
  m_block = block;
  m_columns = columns;
  std::mutex mutex;
  RETURN_IF_FAILED(ParallelRows(m_block.height, m_block.width, [&](std::int32_t top, std::int32_t bottom) -> HRESULT {
    std::vector<Neighbours> found;
    // `numbers` are cell numbers only if the parts have null `values`, which the caller must
    // ensure.
    const auto onPixel = [&](const PositionBetweenCells& at, const std::array<double, 4>& numbers) {
      Neighbours& four = found.emplace_back(Neighbours{std::int64_t{at.row} * m_block.width + at.column, {}, at});
      std::ranges::transform(numbers, four.cells.begin(),
                             [](double number) { return static_cast<std::int64_t>(number); });
    };
    RETURN_IF_FAILED(FindBetweenCells(parts, geometry, Place(), m_block.width, top, bottom, onPixel));
    // Ranges of rows finish in any order, so each collects its own list and holds the lock just to
    // append it.
    const std::lock_guard lock(mutex);
    m_neighbours.insert(m_neighbours.end(), found.begin(), found.end());
    return S_OK;
  }));
  // All entries of a pixel come from one range of rows, in the order of the cells. A stable sort
  // keeps that order, on which `FillFromFour` relies to let the last one win.
  std::ranges::stable_sort(m_neighbours, {}, &Neighbours::pixel);
  m_firstNeighbours.resize(static_cast<std::size_t>(std::int64_t{m_block.width} * m_block.height) + 1);
  for (const Neighbours& four : m_neighbours) {
    ++m_firstNeighbours[static_cast<std::size_t>(four.pixel) + 1];  // counts, which are added up below
    for (const std::int64_t cell : four.cells) ExtendWindow(cell);
  }
  // Turns counts into the start of each pixel's entries. Three pixels with 2, 0 and 1 entries have
  // 0, 2, 0, 1 before and 0, 2, 2, 3 after; the extra element at the end closes the last range.
  for (std::size_t i = 1; i < m_firstNeighbours.size(); ++i) m_firstNeighbours[i] += m_firstNeighbours[i - 1];
  return S_OK;
}

template <class T>
static std::int32_t GapsIn(std::span<const T> series) {
  std::int32_t gaps = 0;
  for (const T value : series) gaps += value != value;  // true for NaN
  return gaps;
}

// `Cell` must be the type in which `cells` is stored. Without a nearest cell, the whole series
// becomes NaN.
template <class Cell, class T>
std::int32_t SwathLookup::FillFromNearest(const PixelBlock& cells, std::int64_t pixel, std::span<T> series) const {
  const std::int64_t nearest = m_nearestCells.empty() ? -1 : m_nearestCells[static_cast<std::size_t>(pixel)];
  if (nearest < 0) std::ranges::fill(series, std::numeric_limits<T>::quiet_NaN());
  else std::copy_n(cells.Pixels<Cell>(0) + PositionInWindow(nearest) * series.size(), series.size(), series.data());
  return GapsIn<T>(series);
}

// Starts from the nearest cell, if those were searched for, and overwrites each slice that has a
// blended value. `cells` must hold doubles here, whatever `T` is.
template <class T>
std::int32_t SwathLookup::FillFromFour(const PixelBlock& cells, std::int64_t pixel, rstPixelType type,
                                       std::span<T> series) const {
  FillFromNearest<double>(cells, pixel, series);
  const auto place = static_cast<std::size_t>(pixel);
  // If the swath covers the pixel twice, the last value is used.
  for (std::size_t k = m_firstNeighbours[place]; k < m_firstNeighbours[place + 1]; ++k) {
    std::array<const double*, 4> values;
    std::ranges::transform(m_neighbours[k].cells, values.begin(), [&](std::int64_t cell) {
      return cells.Pixels<double>(0) + PositionInWindow(cell) * series.size();
    });
    VisitPixelType(type, [&]<class Stored>(Stored) {
      for (std::size_t i = 0; i < series.size(); ++i) {
        // A NaN in one of the four cells makes the result NaN even if its weight is 0, and the
        // slice keeps what it had. For an integer `type`, a blend of 12.6 becomes 13.
        const double value = m_neighbours[k].at.Blend(values[0][i], values[1][i], values[2][i], values[3][i]);
        if (value == value) series[i] = static_cast<T>(StoreValue<Stored>(value, Store::RoundClamp));
      }
    });
  }
  return GapsIn<T>(series);
}

HRESULT SwathLookup::Fill(const PixelBlock& cells, std::int32_t firstSlice, rstPixelType type, double missing,
                          PixelBlock& out) const {
  const auto fill = [&]<class T>(T) {
    const std::int32_t width = out.Width(), count = cells.SeriesLength();
    return ParallelRows(out, [&](std::int32_t top, std::int32_t bottom) -> HRESULT {
      BitMask mask = out.Mask(0);
      for (std::int64_t pixel = std::int64_t{top} * width; pixel < std::int64_t{bottom} * width; ++pixel) {
        if (pixel % width == 0 && IsCancelled()) return E_CANCELLED;
        const std::span series(out.Pixels<T>(0) + pixel * out.SeriesLength() + firstSlice,
                               static_cast<std::size_t>(count));
        const std::int32_t gaps = m_firstNeighbours.empty() ? FillFromNearest<T>(cells, pixel, series)
                                                            : FillFromFour(cells, pixel, type, series);
        // One value in any slice makes the pixel valid, and nothing here makes it invalid again,
        // so calls for other slices add up. With 1 gap in 4 slices, the pixel is valid and the gap
        // gets `missing`.
        if (gaps < count) mask.SetValid(pixel);
        if (gaps > 0 && !std::isnan(missing))
          for (T& value : series) value = value == value ? value : static_cast<T>(missing);
      }
      return S_OK;
    });
  };
  return out.Type() == rstF32 ? fill(float{}) : out.Type() == rstF64 ? fill(double{}) : E_INVALIDARG;
}

}  // namespace tovi
