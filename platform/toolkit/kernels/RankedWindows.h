// Focal statistics that need all values of a window: the median, and the most and least frequent value. Each class gets
// the rows of the input one after the other, and computes the results of the windows that end in the last one. Blocks
// are divided into strips from top to bottom: StripWidth returns the best width, and the constructor gets the actual
// one.
#pragma once

#include <array>

#include "platform/host/pixels/PixelRows.h"
#include "platform/toolkit/kernels/FocalFilter.h"

namespace tovi {

// Missing cells are NaN. So is the result of a window with only missing cells.
inline constexpr double missingCell = std::numeric_limits<double>::quiet_NaN();

// Returns how many columns of a window's rows fit into the cache, which has room for 6000 numbers.
inline std::int64_t CachedColumns(const FocalFilter& filter) { return 6000 / filter.rows; }

// ---- small windows

// Computes the median of windows of side × side cells, for many at once: values are sorted by exchanges without
// branches.
template <std::size_t side, class Number>
class MedianWindows {
 public:
  static std::int64_t StripWidth(const FocalFilter& filter) { return CachedColumns(filter); }

  MedianWindows(const FocalFilter&, std::size_t width, std::int64_t /*column*/, std::int64_t /*row*/)
      : m_width(width), m_cells(width + side - 1) {
    for (auto* const rows : {&m_rows, &m_sorted})
      for (std::vector<Number>& row : *rows) row.resize(m_cells + 2 * lanes);
  }

  void AddRow(const double* cells) {
    std::vector<Number>& row = m_rows[m_oldest];
    bool isWhole = true;
    for (std::size_t i = 0; i < m_cells; ++i) {
      row[i] = static_cast<Number>(cells[i] + 0.0);  // -0 becomes 0
      isWhole = isWhole && cells[i] == cells[i];
    }
    m_isWhole[m_oldest] = isWhole;
    m_oldest = (m_oldest + 1) % side;
  }

  void Results(double* out) {
    SortColumns();
    SelectMedians(out);
    if (std::ranges::find(m_isWhole, false) != m_isWhole.end()) CorrectWindowsWithGaps(out);
  }

 private:
  // One number from each of several adjacent windows, for SIMD instructions.
  static constexpr std::size_t lanes = 8;
  using Lanes [[gnu::vector_size(lanes * sizeof(Number))]] = Number;

  [[gnu::always_inline]] static void Load(const Number* from, Lanes& to) { std::memcpy(&to, from, sizeof(Lanes)); }
  [[gnu::always_inline]] static void Exchange(Lanes& low, Lanes& high) {
    const Lanes a = low, b = high;
    low = b < a ? b : a;
    high = b < a ? a : b;
  }
  [[gnu::always_inline]] static void Sort(Lanes* numbers) {
    for (std::size_t end = side; end > 1; --end)
      for (std::size_t i = 1; i < end; ++i) Exchange(numbers[i - 1], numbers[i]);
  }

  ALSO_FOR_AVX2 void SortColumns() {
    for (std::size_t first = 0; first < m_cells; first += lanes) {
      Lanes column[side];
      for (std::size_t row = 0; row < side; ++row) Load(&m_rows[row][first], column[row]);
      Sort(column);
      for (std::size_t row = 0; row < side; ++row) std::memcpy(&m_sorted[row][first], &column[row], sizeof(Lanes));
    }
  }

  // After sorting the columns and then the rows, at least r × c cells of the window are not greater than the cell in
  // row r and column c, starting at 1. The same holds for cells that are not smaller, with the mirrored cell. So only
  // few cells can be the median.
  static constexpr bool CanBeMedian(std::size_t row, std::size_t column) {
    constexpr std::size_t half = side * side / 2 + 1;
    return (row + 1) * (column + 1) <= half && (side - row) * (side - column) <= half;
  }
  static constexpr std::size_t CountCandidates() {
    std::size_t count = 0;
    for (std::size_t row = 0; row < side; ++row)
      for (std::size_t column = 0; column < side; ++column) count += CanBeMedian(row, column);
    return count;
  }

  ALSO_FOR_AVX2 void SelectMedians(double* out) const {
    constexpr std::size_t count = CountCandidates();
    for (std::size_t first = 0; first < m_width; first += lanes) {
      Lanes candidates[count];
      std::size_t found = 0;
      for (std::size_t row = 0; row < side; ++row) {
        Lanes cells[side];
        for (std::size_t column = 0; column < side; ++column) Load(&m_sorted[row][first + column], cells[column]);
        Sort(cells);
        for (std::size_t column = 0; column < side; ++column)
          if (CanBeMedian(row, column)) candidates[found++] = cells[column];
      }
      // Among a little more than half of the candidates, the smallest and the largest cannot be the median. They are
      // replaced by further ones.
      std::size_t next = count / 2 + 2;
      for (std::size_t held = next; held > 2; --held) {
        for (std::size_t i = 1; i < held; ++i) Exchange(candidates[0], candidates[i]);
        for (std::size_t i = 1; i + 1 < held; ++i) Exchange(candidates[i], candidates[held - 1]);
        if (held > 3) candidates[0] = candidates[next++];
      }
      for (std::size_t i = 0; i < std::min(lanes, m_width - first); ++i) out[first + i] = candidates[1][i];
    }
  }

  void CorrectWindowsWithGaps(double* out) const {
    std::size_t afterGap = 0;  // the column after the last gap
    for (std::size_t i = 0; i < m_cells; ++i) {
      for (const std::vector<Number>& row : m_rows)
        if (row[i] != row[i]) afterGap = i + 1;
      if (i + 1 >= side && afterGap > i + 1 - side) out[i + 1 - side] = MedianOfValid(i + 1 - side);
    }
  }

  double MedianOfValid(std::size_t first) const {
    std::array<Number, side * side> numbers;
    auto end = numbers.begin();
    for (const std::vector<Number>& row : m_rows)
      for (std::size_t i = first; i < first + side; ++i)
        if (row[i] == row[i]) *end++ = row[i];
    const std::ptrdiff_t count = end - numbers.begin();
    if (count == 0) return missingCell;
    std::sort(numbers.begin(), end);
    const auto upper = numbers.begin() + count / 2;
    return count % 2 == 1 ? *upper : double{upper[-1]} / 2 + double{*upper} / 2;
  }

  const std::size_t m_width, m_cells;
  // The last rows in any order, and the same with sorted columns.
  std::array<std::vector<Number>, side> m_rows, m_sorted;
  std::array<bool, side> m_isWhole{};
  std::size_t m_oldest = 0;
};

// Computes the most or the least frequent value of windows of side × side cells by comparing each cell with all others.
// If there are several, returns the smallest.
template <std::size_t side, class Number>
class FrequentWindows {
 public:
  static std::int64_t StripWidth(const FocalFilter& filter) { return CachedColumns(filter); }

  FrequentWindows(const FocalFilter& filter, std::size_t width, std::int64_t /*column*/, std::int64_t /*row*/)
      : m_wantsRare(filter.statistic == toviFocalMinority), m_width(width) {
    for (std::vector<Number>& row : m_rows) row.resize(width + side - 1 + lanes);
  }

  void AddRow(const double* cells) {
    std::vector<Number>& row = m_rows[m_oldest];
    for (std::size_t i = 0; i < m_width + side - 1; ++i) row[i] = static_cast<Number>(cells[i] + 0.0);  // -0 becomes 0
    m_oldest = (m_oldest + 1) % side;
  }

  ALSO_FOR_AVX2 void Results(double* out) const {
    constexpr std::size_t count = side * side;
    for (std::size_t first = 0; first < m_width; first += lanes) {
      Lanes cells[count], best = Lanes{} + static_cast<Number>(missingCell);
      for (std::size_t i = 0; i < count; ++i)
        std::memcpy(&cells[i], &m_rows[i / side][first + i % side], sizeof(Lanes));
      Counts highest{};
      for (const Lanes& cell : cells) {
        Counts score{};  // 0 for a missing cell, because NaN is not equal to itself
        for (const Lanes& other : cells) score -= cell == other;  // equal lanes give -1
        if (m_wantsRare) score = (score > 0) & (static_cast<Whole>(count + 1) - score);
        const Counts isBetter = (score > highest) | ((score == highest) & (cell < best));
        best = isBetter ? cell : best;
        highest = isBetter ? score : highest;
      }
      for (std::size_t i = 0; i < std::min(lanes, m_width - first); ++i) out[first + i] = best[i];
    }
  }

 private:
  static constexpr std::size_t lanes = 8;
  using Whole = std::conditional_t<sizeof(Number) == 4, std::int32_t, std::int64_t>;
  using Lanes [[gnu::vector_size(lanes * sizeof(Number))]] = Number;
  using Counts [[gnu::vector_size(lanes * sizeof(Number))]] = Whole;

  const bool m_wantsRare;
  const std::size_t m_width;
  std::array<std::vector<Number>, side> m_rows;  // the last rows, in any order
  std::size_t m_oldest = 0;
};

// ---- bytes

inline constexpr std::int64_t mostCountedCells = std::numeric_limits<std::int16_t>::max();  // in a window of bytes

// Uses the method of Perreault and Hébert, "Median filtering in constant time" (2007): each column of the window has a
// histogram. The histogram of a window is that of its left neighbour with one column replaced. `lowest` is the lowest
// value of the pixel type: 0 for U8, -128 for S8.
template <int lowest>
class CountedWindows {
 public:
  static std::int64_t StripWidth(const FocalFilter&) { return 256; }  // their histograms stay in the cache

  CountedWindows(const FocalFilter& filter, std::size_t width, std::int64_t /*column*/, std::int64_t /*row*/)
      : m_filter(filter),
        m_columns(width + static_cast<std::size_t>(filter.columns) - 1),
        m_lastRows(m_columns.size() * static_cast<std::size_t>(filter.rows), none) {}

  void AddRow(const double* cells) {
    for (Histogram& column : m_columns) {
      const double cell = *cells++;
      const std::int16_t entering = cell == cell ? static_cast<std::int16_t>(cell - lowest) : none;
      column.Add(std::exchange(m_lastRows[m_oldest++], entering), -1);
      column.Add(entering, 1);
    }
    m_oldest %= m_lastRows.size();
  }

  void Results(double* out) const {
    if (m_filter.statistic == toviFocalMedian) SelectMedians(out);
    else SelectByCount(out);
  }

 private:
  static constexpr std::int16_t none = -1;
  static constexpr std::int32_t binCount = 256, groupSize = 16, total = binCount + binCount / groupSize;

  // The counts of all values, followed by those of groups of values, and the total.
  struct Histogram {
    std::int16_t counts[total + groupSize];  // the total begins a group, too, see Exchange

    void Add(std::int16_t value, std::int16_t times) {
      if (value == none) return;
      for (const std::int32_t place : {std::int32_t{value}, binCount + value / groupSize, total})
        counts[place] = static_cast<std::int16_t>(counts[place] + times);
    }
  };

  // A group of counts that is processed at once.
  using Group [[gnu::vector_size(groupSize * sizeof(std::int16_t))]] = std::int16_t;

  [[gnu::always_inline]] static void Exchange(std::int16_t* sums, const std::int16_t* entering,
                                              const std::int16_t* leaving) {
    Group sum, in, out;
    std::memcpy(&sum, sums, sizeof(Group));
    std::memcpy(&in, entering, sizeof(Group));
    std::memcpy(&out, leaving, sizeof(Group));
    sum += in - out;
    std::memcpy(sums, &sum, sizeof(Group));
  }

  // Only the group of values that contains the median is kept up to date.
  ALSO_FOR_AVX2 void SelectMedians(double* out) const {
    const auto columns = static_cast<std::size_t>(m_filter.columns);
    const Histogram nothing{};
    Histogram window{};
    std::size_t ends[binCount / groupSize] = {};  // for each group, the column up to which it was counted
    const auto update = [&](std::int32_t group, std::size_t end) __attribute__((always_inline)) {
      const std::int32_t first = group * groupSize;
      std::size_t& next = ends[group];
      const bool isNew = next + columns <= end;  // none of the counted columns is still in the window
      if (isNew) std::fill_n(window.counts + first, groupSize, std::int16_t{0});
      if (isNew) next = end - columns;
      for (; next < end; ++next) {
        const Histogram& leaving = isNew || next < columns ? nothing : m_columns[next - columns];
        Exchange(window.counts + first, m_columns[next].counts + first, leaving.counts + first);
      }
    };
    for (std::size_t i = 0; i < m_columns.size(); ++i) {
      const Histogram& leaving = i < columns ? nothing : m_columns[i - columns];
      for (const std::int32_t part : {binCount, total})
        Exchange(window.counts + part, m_columns[i].counts + part, leaving.counts + part);
      if (i + 1 < columns) continue;
      const std::int32_t count = window.counts[total], half = (count + 1) / 2;
      if (count == 0) {
        *out++ = missingCell;
        continue;
      }
      std::int32_t group = 0, passed = 0;
      while (passed + window.counts[binCount + group] < half) passed += window.counts[binCount + group++];
      update(group, i + 1);
      std::int32_t value = group * groupSize;
      while (passed + window.counts[value] < half) passed += window.counts[value++];
      std::int32_t upper = value;
      if (2 * (passed + window.counts[value]) == count) {  // the median is between two values
        const std::int32_t end = (group + 1) * groupSize;
        for (++upper; upper < end && window.counts[upper] == 0;) ++upper;
        if (upper == end) {
          for (++group; window.counts[binCount + group] == 0;) ++group;
          update(group, i + 1);
          for (upper = group * groupSize; window.counts[upper] == 0;) ++upper;
        }
      }
      *out++ = (value + upper) / 2.0 + lowest;
    }
  }

  ALSO_FOR_AVX2 void SelectByCount(double* out) const {
    const auto columns = static_cast<std::size_t>(m_filter.columns);
    const Histogram nothing{};
    Histogram window{};
    for (std::size_t i = 0; i < m_columns.size(); ++i) {
      const Histogram& leaving = i < columns ? nothing : m_columns[i - columns];
      for (std::int32_t part = 0; part <= total; part += groupSize)
        Exchange(window.counts + part, m_columns[i].counts + part, leaving.counts + part);
      if (i + 1 >= columns) *out++ = window.counts[total] == 0 ? missingCell : MostOrLeastFrequent(window) + lowest;
    }
  }

  // If there are several, returns the smallest value.
  [[gnu::always_inline]] double MostOrLeastFrequent(const Histogram& window) const {
    std::int32_t best = 0;
    const auto consider = [&](std::int32_t value, std::int32_t score) {
      best = std::max(best, score * binCount + (binCount - 1 - value));
    };
    if (m_filter.statistic == toviFocalMajority)
      for (std::int32_t value = 0; value < binCount; ++value) consider(value, window.counts[value]);
    else
      for (std::int32_t value = 0; value < binCount; ++value)
        consider(value, -(window.counts[value] > 0) & (std::int32_t{mostCountedCells} + 1 - window.counts[value]));
    return binCount - 1 - best % binCount;
  }

  const FocalFilter& m_filter;
  std::vector<Histogram> m_columns;
  std::vector<std::int16_t> m_lastRows;  // as a ring buffer
  std::size_t m_oldest = 0;
};

// ---- all other windows

// A tree of numbers: one for each place, which is the index of a distinct value, one for each group of places, one for
// each group of these groups, and so on.
struct Levels {
  static constexpr std::size_t groupSize = 16;

  explicit Levels(std::size_t places) {
    do {
      places = std::max<std::size_t>((places + groupSize - 1) / groupSize, 1);
      numbers.emplace_back(places * groupSize);
    } while (places > 1);
  }

  std::vector<std::vector<std::int32_t>> numbers;
};

// Counts how often each value occurs in a window. The sums of groups are used to find the median.
class MedianCounts {
 public:
  MedianCounts(toviFocalStatistic, std::size_t places) : m_sums(places) {}

  void Add(std::size_t place, std::int32_t times) {
    m_total += times;
    for (std::vector<std::int32_t>& level : m_sums.numbers) {
      level[place] += times;
      place /= Levels::groupSize;
    }
  }

  double Result(const std::vector<double>& values) const {
    if (m_total == 0) return missingCell;
    const std::size_t lower = PlaceOfRank((m_total + 1) / 2);
    const std::size_t upper = m_total % 2 == 1 ? lower : PlaceOfRank(m_total / 2 + 1);
    return lower == upper ? values[lower] : values[lower] / 2 + values[upper] / 2;
  }

 private:
  std::size_t PlaceOfRank(std::int32_t rank) const {
    std::size_t place = 0;
    for (auto level = m_sums.numbers.rbegin(); level != m_sums.numbers.rend(); ++level)
      for (place *= Levels::groupSize; (*level)[place] < rank; ++place) rank -= (*level)[place];
    return place;
  }

  Levels m_sums;
  std::int32_t m_total = 0;
};

// Counts values, and stores the highest score of each group, to find the most or the least frequent value.
class ScoredCounts {
 public:
  ScoredCounts(toviFocalStatistic statistic, std::size_t places)
      : m_wantsRare(statistic == toviFocalMinority), m_best(places) {}

  void Add(std::size_t place, std::int32_t times) {
    std::int32_t& score = m_best.numbers[0][place];
    const std::int32_t before = score, count = (m_wantsRare && score > 0 ? rarest - score : score) + times;
    score = m_wantsRare && count > 0 ? rarest - count : count;
    if (score > before) Raise(place, score);
    else Lower(place, before);
  }

  // If there are several, returns the smallest value.
  double Result(const std::vector<double>& values) const {
    const std::int32_t best = std::ranges::max(m_best.numbers.back());
    if (best == 0) return missingCell;
    std::size_t place = 0;
    for (auto level = m_best.numbers.rbegin(); level != m_best.numbers.rend(); ++level)
      for (place *= Levels::groupSize; (*level)[place] != best;) ++place;
    return values[place];
  }

 private:
  static constexpr std::int32_t rarest = std::numeric_limits<std::int32_t>::max();

  void Raise(std::size_t place, std::int32_t score) {
    for (std::size_t level = 1; level < m_best.numbers.size(); ++level) {
      std::int32_t& best = m_best.numbers[level][place /= Levels::groupSize];
      if (best >= score) return;
      best = score;
    }
  }

  void Lower(std::size_t place, std::int32_t before) {
    for (std::size_t level = 1; level < m_best.numbers.size(); ++level) {
      const std::size_t group = place / Levels::groupSize;
      std::int32_t& best = m_best.numbers[level][group];
      if (best != before) return;
      const std::int32_t* const scores = &m_best.numbers[level - 1][group * Levels::groupSize];
      std::int32_t left = 0;
      for (std::size_t i = 0; i < Levels::groupSize; ++i) left = std::max(left, scores[i]);
      if (left == before) return;
      best = left;
      place = group;
    }
  }

  bool m_wantsRare;
  Levels m_best;  // a value's score is its count or, if m_wantsRare, rarest - count
};

// For any values and window sizes. Uses the method of Huang, Yang and Tang, "A fast two-dimensional median filtering
// algorithm" (1979): the histogram of a window is that of its left neighbour with one column of cells replaced.
template <class Counts>
class SlidingWindows {
 public:
  static std::int64_t StripWidth(const FocalFilter& filter) { return CachedColumns(filter); }

  SlidingWindows(const FocalFilter& filter, std::size_t width, std::int64_t /*column*/, std::int64_t /*row*/)
      : m_statistic(filter.statistic),
        m_columns(static_cast<std::size_t>(filter.columns)),
        m_rows(static_cast<std::size_t>(filter.rows)),
        m_width(width + m_columns - 1),
        m_lastRows(m_width * m_rows, none) {}

  // Sets the distinct values. The cells that AddRow receives are indices into them.
  void SetValues(std::vector<double> values) {
    m_values = std::move(values);
    m_counts = Counts(m_statistic, m_values.size());
  }

  void AddRow(const double* places) {
    for (std::size_t i = 0; i < m_width; ++i)
      m_lastRows[i * m_rows + m_oldest] = places[i] == places[i] ? static_cast<std::int32_t>(places[i]) : none;
    m_oldest = (m_oldest + 1) % m_rows;
  }

  void Results(double* out) {
    const std::vector<std::int32_t> nothing(m_rows, none);
    for (std::size_t i = 0; i < m_width + m_columns; ++i) {
      const std::int32_t* const entering = i < m_width ? &m_lastRows[i * m_rows] : nothing.data();
      const std::int32_t* const leaving = i < m_columns ? nothing.data() : &m_lastRows[(i - m_columns) * m_rows];
      for (std::size_t row = 0; row < m_rows; ++row) {
        if (entering[row] == leaving[row]) continue;
        if (entering[row] != none) m_counts.Add(static_cast<std::size_t>(entering[row]), 1);
        if (leaving[row] != none) m_counts.Add(static_cast<std::size_t>(leaving[row]), -1);
      }
      if (i + 1 >= m_columns && i < m_width) *out++ = m_counts.Result(m_values);
    }
  }

 private:
  static constexpr std::int32_t none = -1;

  const toviFocalStatistic m_statistic;
  const std::size_t m_columns, m_rows, m_width;
  std::vector<std::int32_t> m_lastRows;  // as a ring buffer; the cells of each column are adjacent
  std::size_t m_oldest = 0;
  std::vector<double> m_values;
  Counts m_counts{m_statistic, 0};
};

}  // namespace tovi
