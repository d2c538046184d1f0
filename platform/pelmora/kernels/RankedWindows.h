// Focal statistics that need all values of a window: the median, and the most and least frequent value. Each class
// takes the rows of the input one after the other, and knows the results of the windows that end in the last one.
#pragma once

#include <array>
#include <cmath>
#include <cstring>
#include <limits>
#include <vector>

#include "platform/host/pixels/PixelRows.h"
#include "platform/pelmora/kernels/FocalFilter.h"

namespace tovi {

// A missing cell, and the result of a window that has no others.
inline constexpr double missingCell = std::numeric_limits<double>::quiet_NaN();

// So many columns of a window's rows stay in the cache.
inline std::int64_t CachedColumns(const FocalFilter& filter) { return 6000 / filter.rows; }

// ---- small windows

// The median of windows of side × side cells, for many at once: numbers are ordered by exchanges that do not branch.
template <std::size_t side, class Number>
class MedianWindows {
 public:
  static std::int64_t StripWidth(const FocalFilter& filter) { return CachedColumns(filter); }

  MedianWindows(const FocalFilter&, std::size_t width, std::int64_t, std::int64_t)
      : m_width(width), m_cells(width + side - 1) {
    for (auto* const rows : {&m_rows, &m_sorted})
      for (std::vector<Number>& row : *rows) row.resize(m_cells + 2 * lanes);
  }

  void Take(const double* cells) {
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
    SelectMiddles(out);
    if (std::ranges::find(m_isWhole, false) != m_isWhole.end()) CorrectWindowsWithGaps(out);
  }

 private:
  // One number from each of several windows side by side, for the processor's vector instructions.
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

  FOR_WIDE_VECTORS void SortColumns() {
    for (std::size_t first = 0; first < m_cells; first += lanes) {
      Lanes column[side];
      for (std::size_t row = 0; row < side; ++row) Load(&m_rows[row][first], column[row]);
      Sort(column);
      for (std::size_t row = 0; row < side; ++row) std::memcpy(&m_sorted[row][first], &column[row], sizeof(Lanes));
    }
  }

  // With its columns and then its rows sorted, the cell in row r and column c, counted from 1, has at least r × c cells
  // of the window up to it, and as many from it on as the mirrored one. Few are left that can be in the middle.
  static constexpr bool CanBeMiddle(std::size_t row, std::size_t column) {
    constexpr std::size_t half = side * side / 2 + 1;
    return (row + 1) * (column + 1) <= half && (side - row) * (side - column) <= half;
  }
  static constexpr std::size_t CountCandidates() {
    std::size_t count = 0;
    for (std::size_t row = 0; row < side; ++row)
      for (std::size_t column = 0; column < side; ++column) count += CanBeMiddle(row, column);
    return count;
  }

  FOR_WIDE_VECTORS void SelectMiddles(double* out) const {
    constexpr std::size_t count = CountCandidates();
    for (std::size_t first = 0; first < m_width; first += lanes) {
      Lanes candidates[count];
      std::size_t found = 0;
      for (std::size_t row = 0; row < side; ++row) {
        Lanes cells[side];
        for (std::size_t column = 0; column < side; ++column) Load(&m_sorted[row][first + column], cells[column]);
        Sort(cells);
        for (std::size_t column = 0; column < side; ++column)
          if (CanBeMiddle(row, column)) candidates[found++] = cells[column];
      }
      // The least and the greatest of a little more than half of them are not the middle one, and make room for more.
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
    std::size_t afterGap = 0;  // the first column after the last gap
    for (std::size_t i = 0; i < m_cells; ++i) {
      for (const std::vector<Number>& row : m_rows)
        if (row[i] != row[i]) afterGap = i + 1;
      if (i + 1 >= side && afterGap > i + 1 - side) out[i + 1 - side] = MiddleOfValid(i + 1 - side);
    }
  }

  double MiddleOfValid(std::size_t first) const {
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
  std::array<std::vector<Number>, side> m_rows, m_sorted;  // the last rows in any order, and their columns sorted
  std::array<bool, side> m_isWhole{};
  std::size_t m_oldest = 0;
};

// ---- bytes

inline constexpr std::int64_t mostCountedCells = std::numeric_limits<std::int16_t>::max();

// After Perreault and Hébert, "Median filtering in constant time" (2007): each column of the window has a histogram,
// and a window's is that of its left neighbour with one column exchanged.
template <int lowest>
class CountedWindows {
 public:
  static std::int64_t StripWidth(const FocalFilter&) { return 256; }  // whose histograms stay in the cache

  CountedWindows(const FocalFilter& filter, std::size_t width, std::int64_t, std::int64_t)
      : m_filter(filter),
        m_columns(width + static_cast<std::size_t>(filter.columns) - 1),
        m_recent(m_columns.size() * static_cast<std::size_t>(filter.rows), none) {}

  void Take(const double* cells) {
    for (Histogram& column : m_columns) {
      const double cell = *cells++;
      const std::int16_t entering = cell == cell ? static_cast<std::int16_t>(cell - lowest) : none;
      column.Add(std::exchange(m_recent[m_oldest++], entering), -1);
      column.Add(entering, 1);
    }
    m_oldest %= m_recent.size();
  }

  void Results(double* out) const {
    if (m_filter.statistic == toviFocalMedian) SelectMiddles(out);
    else SelectByCount(out);
  }

 private:
  static constexpr std::int16_t none = -1;
  static constexpr std::int32_t binCount = 256, groupSize = 16, total = binCount + binCount / groupSize;

  // The counts of all values, then of groups of values, then of all together.
  struct Histogram {
    std::int16_t counts[total + groupSize];

    void Add(std::int16_t value, std::int16_t times) {
      if (value == none) return;
      for (const std::int32_t place : {std::int32_t{value}, binCount + value / groupSize, total})
        counts[place] = static_cast<std::int16_t>(counts[place] + times);
    }
  };

  // A group of counts at once.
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

  // Of the window's values, only the group that holds the middle is kept up to date.
  FOR_WIDE_VECTORS void SelectMiddles(double* out) const {
    const auto columns = static_cast<std::size_t>(m_filter.columns);
    const Histogram nothing{};
    Histogram window{};
    std::size_t ends[groupSize] = {};  // for each group, the column up to which it was counted
    const auto update = [&](std::int32_t group, std::size_t end) __attribute__((always_inline)) {
      const std::int32_t first = group * groupSize;
      std::size_t& next = ends[group];
      const bool isNew = next + columns <= end;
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
      if (2 * (passed + window.counts[value]) == count) {  // the middle lies between two values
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

  FOR_WIDE_VECTORS void SelectByCount(double* out) const {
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

  // Of several the smallest value.
  [[gnu::always_inline]] double MostOrLeastFrequent(const Histogram& window) const {
    constexpr std::int32_t never = std::numeric_limits<std::int32_t>::max();
    std::int32_t most = 0, least = never;
    if (m_filter.statistic == toviFocalMajority) {
      for (std::int32_t value = 0; value < binCount; ++value)
        most = std::max(most, window.counts[value] * binCount + (binCount - 1 - value));
      return binCount - 1 - most % binCount;
    }
    for (std::int32_t value = 0; value < binCount; ++value) {
      const std::int32_t count = window.counts[value];
      least = std::min(least, count == 0 ? never : count * binCount + value);
    }
    return least % binCount;
  }

  const FocalFilter& m_filter;
  std::vector<Histogram> m_columns;
  std::vector<std::int16_t> m_recent;  // the last rows, as a ring
  std::size_t m_oldest = 0;
};

// ---- short integers

// The median, after Huang, Yang and Tang, "A fast two-dimensional median filtering algorithm" (1979): a window's
// histogram is that of its left neighbour with one column of cells exchanged.
template <int lowest>
class SlidWindows {
 public:
  static std::int64_t StripWidth(const FocalFilter& filter) { return CachedColumns(filter); }

  SlidWindows(const FocalFilter& filter, std::size_t width, std::int64_t, std::int64_t)
      : m_columns(static_cast<std::size_t>(filter.columns)),
        m_rows(static_cast<std::size_t>(filter.rows)),
        m_width(width + m_columns - 1),
        m_recent(m_width * m_rows, none) {}

  void Take(const double* cells) {
    for (std::size_t i = 0; i < m_width; ++i)
      m_recent[i * m_rows + m_oldest] = cells[i] == cells[i] ? static_cast<std::int32_t>(cells[i]) - lowest : none;
    m_oldest = (m_oldest + 1) % m_rows;
  }

  void Results(double* out) {
    for (std::size_t i = 0; i < m_width; ++i) {
      CountColumn(i, 1);
      if (i >= m_columns) CountColumn(i - m_columns, -1);
      if (i + 1 < m_columns) continue;
      const std::int32_t lower = (m_total + 1) / 2, upper = m_total / 2 + 1;
      if (m_total == 0) *out++ = missingCell;
      else if (lower == upper) *out++ = ValueOfRank(lower) + lowest;
      else *out++ = (ValueOfRank(lower) + ValueOfRank(upper)) / 2.0 + lowest;
    }
    for (std::size_t i = m_width - m_columns; i < m_width; ++i) CountColumn(i, -1);
  }

 private:
  static constexpr std::int32_t none = -1, levels = 4, valuesOfGroup = 16;

  void CountColumn(std::size_t column, std::int16_t times) {
    for (std::size_t i = column * m_rows; i < (column + 1) * m_rows; ++i) {
      std::int32_t place = m_recent[i];
      if (place == none) continue;
      m_total += times;
      for (std::vector<std::int16_t>& level : m_counts) {
        std::int16_t& count = level[static_cast<std::size_t>(place)];
        count = static_cast<std::int16_t>(count + times);
        place /= valuesOfGroup;
      }
    }
  }

  std::int32_t ValueOfRank(std::int32_t rank) const {
    std::size_t place = 0;
    for (auto level = m_counts.rbegin(); level != m_counts.rend(); ++level)
      for (place *= valuesOfGroup; (*level)[place] < rank; ++place) rank -= (*level)[place];
    return static_cast<std::int32_t>(place);
  }

  const std::size_t m_columns, m_rows, m_width;
  std::vector<std::int32_t> m_recent;  // the last rows, as a ring; each column's cells lie together
  std::size_t m_oldest = 0;
  std::int32_t m_total = 0;
  // Of all values, of groups of 16 values, of groups of such groups …
  std::array<std::vector<std::int16_t>, levels> m_counts{
      std::vector<std::int16_t>(1 << 16), std::vector<std::int16_t>(1 << 12), std::vector<std::int16_t>(1 << 8),
      std::vector<std::int16_t>(1 << 4)};
};

// ---- all others

// How often each value occurs, in ascending order.
class ValueCounts {
 public:
  void Clear() {
    m_entries.clear();
    m_total = 0;
  }

  // Both lists ascend.
  void Exchange(std::span<const double> leaving, std::span<const double> entering) {
    m_next.clear();
    auto leaves = leaving.begin(), enters = entering.begin();
    const auto enter = [&](double value) {
      if (m_next.empty() || m_next.back().value != value) m_next.push_back({value, 0});
      ++m_next.back().count;
    };
    for (Entry entry : m_entries) {
      for (; enters != entering.end() && *enters < entry.value; ++enters) enter(*enters);
      for (; enters != entering.end() && *enters == entry.value; ++enters) ++entry.count;
      for (; leaves != leaving.end() && *leaves == entry.value; ++leaves) --entry.count;
      if (entry.count > 0) m_next.push_back(entry);
    }
    for (; enters != entering.end(); ++enters) enter(*enters);
    m_entries.swap(m_next);
    m_total += std::ssize(entering) - std::ssize(leaving);
  }

  double Result(toviFocalStatistic statistic) const {
    if (m_entries.empty()) return missingCell;
    if (statistic == toviFocalMajority) return std::ranges::max_element(m_entries, {}, &Entry::count)->value;
    if (statistic == toviFocalMinority) return std::ranges::min_element(m_entries, {}, &Entry::count)->value;
    auto middle = m_entries.begin();
    std::int64_t passed = middle->count;
    while (2 * passed < m_total) passed += (++middle)->count;
    return 2 * passed > m_total ? middle->value : middle->value / 2 + std::next(middle)->value / 2;
  }

 private:
  struct Entry {
    double value;
    std::int64_t count;
  };
  std::vector<Entry> m_entries, m_next;
  std::int64_t m_total = 0;
};

// For any numbers and windows. Each column of the window is kept sorted; a window is its left neighbour with one
// exchanged.
class TalliedWindows {
 public:
  static std::int64_t StripWidth(const FocalFilter& filter) { return CachedColumns(filter); }

  TalliedWindows(const FocalFilter& filter, std::size_t width, std::int64_t, std::int64_t)
      : m_filter(filter),
        m_sorted(width + static_cast<std::size_t>(filter.columns) - 1),
        m_recent(m_sorted.size() * static_cast<std::size_t>(filter.rows), missingCell) {}

  void Take(const double* cells) {
    for (std::vector<double>& column : m_sorted) {
      const double entering = *cells++ + 0.0;  // -0 becomes 0, so that a tally never has to choose between them
      const double leaving = std::exchange(m_recent[m_oldest++], entering);
      if (leaving == leaving) column.erase(std::ranges::lower_bound(column, leaving));
      if (entering == entering) column.insert(std::ranges::upper_bound(column, entering), entering);
    }
    m_oldest %= m_recent.size();
  }

  void Results(double* out) {
    const auto columns = static_cast<std::size_t>(m_filter.columns);
    m_values.Clear();
    for (std::size_t i = 0; i < m_sorted.size(); ++i) {
      m_values.Exchange(i < columns ? std::span<const double>() : m_sorted[i - columns], m_sorted[i]);
      if (i + 1 >= columns) *out++ = m_values.Result(m_filter.statistic);
    }
  }

 private:
  const FocalFilter& m_filter;
  std::vector<std::vector<double>> m_sorted;
  std::vector<double> m_recent;  // the last rows, as a ring
  std::size_t m_oldest = 0;
  ValueCounts m_values;
};

}  // namespace tovi
