#include "platform/toolkit/kernels/FocalFilter.h"

#include <bit>

#include "platform/parallel/Threads.h"
#include "platform/toolkit/kernels/RankedWindows.h"

namespace tovi {
namespace {

// ---- ranking of numbers, for statistics that only depend on their order

struct Entry {
  std::uint64_t key;  // has the same order as the numbers
  std::size_t index;
};

constexpr std::uint64_t signBit = std::uint64_t{1} << 63;

std::uint64_t KeyOf(double number) {
  const auto bits = std::bit_cast<std::uint64_t>(number + 0.0);  // -0 becomes 0
  return bits & signBit ? ~bits : bits | signBit;
}
double NumberOf(std::uint64_t key) { return std::bit_cast<double>(key & signBit ? key ^ signBit : ~key); }

// Radix sort: sorts by one digit of the keys after the other, beginning with the lowest. Digits that are equal in all
// keys are skipped, which are most of them for integers and single precision.
void Sort(std::vector<Entry>& entries) {
  constexpr std::size_t digitBits = 11, digits = (64 + digitBits - 1) / digitBits, values = 1 << digitBits;
  const auto digitOf = [](std::uint64_t key, std::size_t digit) { return key >> digit * digitBits & (values - 1); };
  std::vector<std::array<std::size_t, values>> counts(digits);
  for (const Entry& entry : entries)
    for (std::size_t digit = 0; digit < digits; ++digit) ++counts[digit][digitOf(entry.key, digit)];
  std::vector<Entry> sorted(entries.size());
  for (std::size_t digit = 0; digit < digits; ++digit) {
    if (counts[digit][digitOf(entries[0].key, digit)] == entries.size()) continue;
    std::size_t before = 0;
    for (std::size_t& place : counts[digit]) before += std::exchange(place, before);
    for (const Entry& entry : entries) sorted[counts[digit][digitOf(entry.key, digit)]++] = entry;
    entries.swap(sorted);
  }
}

// Uses a lookup table for integers in a small range, like those of 8 and 16 bits. Returns false for all others.
bool RankByTable(std::span<double> numbers, std::vector<double>& distinct) {
  constexpr double longest = 1 << 16;
  double low = std::numeric_limits<double>::infinity(), high = -low;
  bool areWhole = true;
  for (const double number : numbers) {
    low = number < low ? number : low;
    high = number > high ? number : high;
    areWhole = areWhole && (number != number || number == std::trunc(number));
  }
  if (!areWhole || !(low <= high && high - low < longest)) return false;  // without any number, low is still above high
  // By the difference from `low`. At first, each number that occurs has a 1.
  std::vector<std::int32_t> ranks(static_cast<std::size_t>(high - low) + 1);
  for (const double number : numbers)
    if (number == number) ranks[static_cast<std::size_t>(number - low)] = 1;
  for (std::size_t i = 0; i < ranks.size(); ++i)
    if (ranks[i] != 0) {
      ranks[i] = static_cast<std::int32_t>(distinct.size());
      distinct.push_back(low + static_cast<double>(i));
    }
  for (double& number : numbers)
    if (number == number) number = ranks[static_cast<std::size_t>(number - low)];
  return true;
}

// Replaces each number by its rank among all distinct ones, starting at 0 for the lowest. Returns the distinct numbers
// in ascending order. NaN is ignored and not changed.
std::vector<double> RankNumbers(std::span<double> numbers) {
  std::vector<double> distinct;
  if (RankByTable(numbers, distinct)) return distinct;
  std::vector<Entry> entries;
  entries.reserve(numbers.size());
  for (std::size_t i = 0; i < numbers.size(); ++i)
    if (numbers[i] == numbers[i]) entries.push_back({KeyOf(numbers[i]), i});
  if (entries.empty()) return distinct;
  Sort(entries);
  for (std::uint64_t last = ~entries[0].key; const Entry& entry : entries) {  // so that the first key is new
    if (entry.key != last) distinct.push_back(NumberOf(entry.key));
    last = entry.key;
    numbers[entry.index] = static_cast<double>(distinct.size() - 1);
  }
  return distinct;
}

// ---- statistics that can be combined from those of two sets of cells

struct Minimum {
  double value;

  static Minimum Of(double cell) { return {cell}; }
  Minimum operator+(Minimum other) const { return {other.value < value || value != value ? other.value : value}; }
  double Result() const { return value; }
};

struct Maximum {
  double value;

  static Maximum Of(double cell) { return {cell}; }
  Maximum operator+(Maximum other) const { return {other.value > value || value != value ? other.value : value}; }
  double Result() const { return value; }
};

struct Mean {
  double sum, count;

  static Mean Of(double cell) { return {cell == cell ? cell : 0, cell == cell ? 1.0 : 0}; }
  Mean operator+(Mean other) const { return {sum + other.sum, count + other.count}; }
  double Result() const { return sum / count; }
};

// The sum of squared deviations from the mean, combined as in Chan, Golub and LeVeque, "Updating formulae and a
// pairwise algorithm for computing sample variances" (1979). So a plain at a high altitude has a deviation of exactly
// 0.
struct Deviation {
  double count, mean, squares;

  static Deviation Of(double cell) { return {cell == cell ? 1.0 : 0, cell == cell ? cell : 0, 0}; }
  Deviation operator+(Deviation other) const {
    const double both = count + other.count, share = other.count / std::max(both, 1.0), step = other.mean - mean;
    return {both, mean + step * share, squares + other.squares + step * (step * (count * share))};
  }
  double Result() const { return std::sqrt(squares / count); }
};

template <class Part>
ALSO_FOR_AVX2 void Join(const Part* a, const Part* b, std::size_t count, Part* out) {
  for (std::size_t i = 0; i < count; ++i) out[i] = a[i] + b[i];
}

std::size_t PlaceInSegment(std::int64_t position, std::int64_t length) {
  return static_cast<std::size_t>((position % length + length) % length);
}

// Gets the rows of the input one after the other, and computes the windows that end in the last one.
//
// Uses the method of van Herk, "A fast algorithm for local minimum and maximum filters on rectangular and octagonal
// kernels" (1992): each axis is divided into segments of the window's length, so that a window consists of the tail of
// one segment and the head of the next. Unlike a running sum, this never subtracts, so a huge value does not affect the
// precision of other windows. Segments are counted from the raster's corner, so that every block adds the same numbers
// in the same order.
template <class Part>
class JoinedWindows {
 public:
  static std::int64_t StripWidth(const FocalFilter& filter) { return CachedColumns(filter); }

  JoinedWindows(const FocalFilter& filter, std::size_t width, std::int64_t column, std::int64_t row)
      : m_columns(static_cast<std::size_t>(filter.columns)),
        m_rows(static_cast<std::size_t>(filter.rows)),
        m_width(width),
        m_firstColumn(PlaceInSegment(column, filter.columns)),
        m_nextRow(PlaceInSegment(row, filter.rows)) {}

  void AddRow(const double* cells) {
    Part* const row = &m_segment[m_nextRow * m_width];
    JoinAlongRow(cells, row);
    if (m_nextRow == 0) std::copy_n(row, m_width, m_head.data());
    else Join(m_head.data(), row, m_width, m_head.data());
    if (++m_nextRow < m_rows) return;
    for (Part* tail = row; tail != m_segment.data(); tail -= m_width)
      Join(tail - m_width, tail, m_width, tail - m_width);
    m_nextRow = 0;
  }

  ALSO_FOR_AVX2 void Results(double* out) const {
    const Part *const tail = &m_segment[m_nextRow * m_width], *const head = m_head.data();
    if (m_nextRow == 0)
      for (std::size_t i = 0; i < m_width; ++i) out[i] = tail[i].Result();
    else
      for (std::size_t i = 0; i < m_width; ++i) out[i] = (tail[i] + head[i]).Result();
  }

 private:
  ALSO_FOR_AVX2 void JoinAlongRow(const double* cells, Part* out) {
    // Up to this size, joining cell by cell is faster, because it is vectorised.
    constexpr std::size_t widestPlainWindow = 5;
    Part* const parts = m_cells.data();
    for (std::size_t i = 0; i < m_cells.size(); ++i) parts[i] = Part::Of(cells[i]);
    if (m_columns > widestPlainWindow) return JoinBySegments(parts, out);
    if (m_columns == 1) std::copy_n(parts, m_width, out);
    for (std::size_t i = 1; i < m_columns; ++i) Join(i == 1 ? parts : out, parts + i, m_width, out);
  }

  // `end` is the end of the segment in which the windows from `first` on begin.
  void JoinBySegments(const Part* parts, Part* out) const {
    for (std::size_t first = 0, end = m_columns - m_firstColumn; first < m_width; first = end, end += m_columns) {
      Part tail = Part::Of(missingCell), head = tail;
      for (std::size_t i = end; i-- > first;) {
        tail = parts[i] + tail;
        if (i < m_width) out[i] = tail;
      }
      for (std::size_t i = end; i < end + m_columns - 1 && i < m_cells.size(); ++i) {
        head = head + parts[i];
        if (i + 1 >= m_columns) out[i + 1 - m_columns] = out[i + 1 - m_columns] + head;
      }
    }
  }

  const std::size_t m_columns, m_rows, m_width, m_firstColumn;
  std::size_t m_nextRow;  // in its segment
  std::vector<Part> m_cells = std::vector<Part>(m_width + m_columns - 1);
  // The rows before m_nextRow belong to the current segment, and m_head is their sum. The rows from m_nextRow on
  // contain the tails of the previous segment: the sums from each row to its end.
  std::vector<Part> m_segment = std::vector<Part>(m_rows * m_width), m_head = std::vector<Part>(m_width);
};

// ---- processing a band

// A rectangle of one band of the output.
struct Strip {
  std::int32_t band;
  std::int64_t left, width, top, bottom;
};

template <class Windows>
HRESULT ComputeStrip(const FocalFilter& filter, const PixelBlock& in, std::int64_t column, std::int64_t row,
                     PixelBlock& out, const Strip& strip) {
  const Store rule = (IsInteger(out.Type()) ? Store::RoundClampToType : Store::RoundClamp).With(Store::NaN::Invalid);
  Windows windows(filter, static_cast<std::size_t>(strip.width), column + strip.left, row + strip.top);
  std::vector<double> results(static_cast<std::size_t>(strip.width));
  std::vector<double> cells(static_cast<std::size_t>(strip.width + filter.columns - 1));
  const std::int64_t end = strip.bottom + filter.rows - 1;
  const auto load = [&](std::int64_t inputRow, double* to) {
    LoadPixelsOrNaN(in, strip.band, inputRow * in.Width() + strip.left, std::ssize(cells), to);
  };
  std::vector<double> ranks;  // for windows that need ranks instead of values
  [[maybe_unused]] const auto ranksOf = [&](std::int64_t inputRow) {
    return &ranks[static_cast<std::size_t>(inputRow - strip.top) * cells.size()];
  };
  if constexpr (requires { windows.SetValues(ranks); }) {
    ranks.resize(static_cast<std::size_t>(end - strip.top) * cells.size());
    for (std::int64_t inputRow = strip.top; inputRow < end; ++inputRow) load(inputRow, ranksOf(inputRow));
    windows.SetValues(RankNumbers(ranks));
  }
  for (std::int64_t inputRow = strip.top; inputRow < end; ++inputRow) {
    if (IsCancelled()) return E_CANCELLED;
    if (ranks.empty()) load(inputRow, cells.data());
    windows.AddRow(ranks.empty() ? cells.data() : ranksOf(inputRow));
    const std::int64_t outputRow = inputRow - (filter.rows - 1);
    if (outputRow < strip.top) continue;
    windows.Results(results.data());
    if (filter.onlyFillsGaps) {
      const std::int64_t centre = (outputRow + filter.Above()) * in.Width() + strip.left + filter.Left();
      LoadPixelsOrNaN(in, strip.band, centre, strip.width, cells.data());
      for (std::size_t i = 0; i < results.size(); ++i) results[i] = cells[i] == cells[i] ? cells[i] : results[i];
    }
    StorePixels(results.data(), out, strip.band, outputRow * out.Width() + strip.left, strip.width, rule);
  }
  return S_OK;
}

template <class Windows>
HRESULT ComputeBand(const FocalFilter& filter, const PixelBlock& in, std::int64_t column, std::int64_t row,
                    PixelBlock& out, std::int32_t band) {
  BitMask mask = out.Mask(band);
  if (filter.onlyFillsGaps) mask.SetAllValid();
  else mask.Copy(in.Mask(band), /*column=*/0, /*row=*/0, filter.Left(), filter.Above(), out.Width(), out.Height());

  // Strips are narrow enough for the rows of a window to stay in the cache. Each strip first needs some rows and
  // columns without results, so its size is at least that of a few windows.
  // Eight rows fill whole bytes of the mask, so threads never write the same byte.
  constexpr std::int64_t fewestWindows = 4, wholeMaskBytes = 8;
  const std::int64_t width = std::max(Windows::StripWidth(filter), fewestWindows * filter.columns);
  const auto computeRows = [&](std::int64_t top, std::int64_t bottom) -> HRESULT {
    for (std::int64_t left = 0; left < out.Width(); left += width) {
      const Strip strip{band, left, std::min(width, out.Width() - left), top, bottom};
      RETURN_IF_FAILED(ComputeStrip<Windows>(filter, in, column, row, out, strip));
    }
    return S_OK;
  };
  return ParallelParts(out.Height(), wholeMaskBytes, fewestWindows * filter.rows, computeRows);
}

// A function that computes a band of the output, like ComputeBand.
using BandFunction = HRESULT(const FocalFilter&, const PixelBlock&, std::int64_t, std::int64_t, PixelBlock&,
                             std::int32_t);

template <std::size_t side, class Number>
BandFunction* ChooseForSmallWindow(toviFocalStatistic statistic) {
  return statistic == toviFocalMedian ? &ComputeBand<MedianWindows<side, Number>>
                                      : &ComputeBand<FrequentWindows<side, Number>>;
}

BandFunction* ChooseForRanking(const FocalFilter& filter, rstPixelType input) {
  const bool fits = Holds(rstF32, input);  // single precision is faster
  if (filter.columns == 3 && filter.rows == 3)
    return fits ? ChooseForSmallWindow<3, float>(filter.statistic) : ChooseForSmallWindow<3, double>(filter.statistic);
  if (filter.columns == 5 && filter.rows == 5)
    return fits ? ChooseForSmallWindow<5, float>(filter.statistic) : ChooseForSmallWindow<5, double>(filter.statistic);
  if (std::int64_t{filter.columns} * filter.rows <= mostCountedCells) {
    if (input <= rstU8) return &ComputeBand<CountedWindows</*lowest=*/0>>;
    if (input == rstS8) return &ComputeBand<CountedWindows</*lowest=*/-128>>;
  }
  return filter.statistic == toviFocalMedian ? &ComputeBand<SlidingWindows<MedianCounts>>
                                             : &ComputeBand<SlidingWindows<ScoredCounts>>;
}

BandFunction* ChooseBandFunction(const FocalFilter& filter, rstPixelType input) {
  switch (filter.statistic) {
    case toviFocalMinimum: return &ComputeBand<JoinedWindows<Minimum>>;
    case toviFocalMaximum: return &ComputeBand<JoinedWindows<Maximum>>;
    case toviFocalMean: return &ComputeBand<JoinedWindows<Mean>>;
    case toviFocalStandardDeviation: return &ComputeBand<JoinedWindows<Deviation>>;
    default: return ChooseForRanking(filter, input);
  }
}

}  // namespace

HRESULT FocalFilter::Compute(const PixelBlock& in, std::int64_t column, std::int64_t row, PixelBlock& out) const {
  for (const PixelBlock* block : {&in, &std::as_const(out)})
    if (!IsReal(block->Type()) || block->SeriesLength() != 1) return E_NOTIMPL;
  if (in.Width() != out.Width() + columns - 1 || in.Height() != out.Height() + rows - 1 || in.Bands() < out.Bands())
    return E_INVALIDARG;
  for (std::int32_t band = 0; band < out.Bands() && out.Count() > 0; ++band)
    RETURN_IF_FAILED(ChooseBandFunction(*this, in.Type())(*this, in, column, row, out, band));
  return S_OK;
}

}  // namespace tovi
