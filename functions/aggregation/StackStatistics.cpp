#include "functions/aggregation/StackStatistics.h"

#include "functions/aggregation/ArgStatisticsFunctionArguments.h"
#include "platform/parallel/Threads.h"

namespace tovi {
namespace {

constexpr std::int32_t tied = -1, nothingFound = -2;  // instead of a position

// The type for comparisons. Integers are compared as doubles, because the arguments may be outside their range.
template <class T>
using Comparable = std::conditional_t<std::is_integral_v<T>, double, T>;

// Prepares a value for comparison with numbers that users have typed. Only doubles may have to be rounded: a raster in
// single precision can be read as doubles.
template <class T>
Comparable<T> AsCompared(T value, const PixelPrecision& precision) {
  if constexpr (std::is_same_v<T, double>) return precision(value);
  else return value;
}

struct Outcome {
  double value = 0;
  bool isValid = true;
};

Outcome OutcomeOf(const StackStatistic& statistic, std::int32_t position) {
  if (position < 0) return {static_cast<double>(std::max(statistic.undefinedClass, 0)), statistic.undefinedClass >= 0};
  const std::vector<double>& values = statistic.valuesOfPositions;
  if (values.empty()) return {static_cast<double>(position)};
  if (position >= std::ssize(values)) return {0, false};
  const double value = values[static_cast<std::size_t>(position)];
  return {value, value == value};  // NaN: no value is known
}

// The methods of each statistic: Start begins a pixel, Add gets each of its valid values, and End returns its outcome.

class Position {
 public:
  explicit Position(const StackStatistic& statistic) : m_statistic(statistic) {}
  void Start() { m_found = nothingFound; }

 protected:
  void AddTie(std::int32_t position) {
    if (m_statistic.allowsTies) m_found = tied;
    else if (m_statistic.usesLastOccurrence) m_found = position;
  }

  const StackStatistic& m_statistic;
  std::int32_t m_found = nothingFound;
};

// A NaN that comes first is kept, because nothing compares as better.
template <class T, class Better>
class Extremum : public Position {
 public:
  using Position::Position;
  void Add(T value, std::int32_t position) {
    if (m_found == nothingFound || Better()(value, m_best)) {
      m_best = value;
      m_found = position;
    } else if (value == m_best) {
      AddTie(position);
    }
  }
  // Adds all values of a pixel, using SIMD. Returns false and adds none if there are few or one is NaN.
  bool AddAll(std::span<const T> values) {
    using Lanes [[gnu::vector_size(16)]] = T;
    using Flags = decltype(Lanes() == Lanes());
    constexpr std::size_t rows = 4, step = rows * sizeof(Lanes) / sizeof(T);  // number of values
    if (values.size() < step) return false;
    // The last step overlaps the previous one if the count is not a multiple of `step`.
    const auto load = [&](std::size_t first, Lanes* out) {
      std::memcpy(out, values.data() + std::min(first, values.size() - step), rows * sizeof(Lanes));
    };
    const auto holdsAny = [](Flags flags) {
      std::uint64_t bits[2];
      std::memcpy(bits, &flags, sizeof bits);
      return (bits[0] | bits[1]) != 0;
    };

    Lanes next[rows], best[rows];
    Flags gaps = {};
    load(0, best);
    for (std::size_t i = 0; i < values.size(); i += step) {
      load(i, next);
      for (std::size_t k = 0; k < rows; ++k) {
        gaps |= next[k] != next[k];
        best[k] = Better()(next[k], best[k]) ? next[k] : best[k];
      }
    }
    if (holdsAny(gaps)) return false;
    T bestOfLanes[step];
    std::memcpy(bestOfLanes, best, sizeof bestOfLanes);
    m_best = *std::ranges::min_element(bestOfLanes, Better());

    std::size_t before = 0;  // the number of values before the first best one
    for (Flags found = {}; before < values.size(); before += step) {
      load(before, next);
      for (const Lanes& lanes : next) found |= lanes == m_best;
      if (holdsAny(found)) break;
    }
    const auto first = std::find(values.begin() + static_cast<std::ptrdiff_t>(std::min(before, values.size() - step)),
                                 values.end(), m_best);
    m_found = static_cast<std::int32_t>(first - values.begin());
    if (!m_statistic.allowsTies && !m_statistic.usesLastOccurrence) return true;
    for (auto other = first + 1; other != values.end(); ++other)
      if (*other == m_best) this->AddTie(static_cast<std::int32_t>(other - values.begin()));
    return true;
  }
  Outcome End() const { return OutcomeOf(m_statistic, m_found); }

 private:
  T m_best{};
};

template <class T>
class Occurrence : public Position {
 public:
  explicit Occurrence(const StackStatistic& statistic)
      : Position(statistic), m_searched(static_cast<Comparable<T>>(statistic.precision(statistic.searchedValue))) {}
  void Add(T value, std::int32_t position) {
    if (!Matches(AsCompared(value, m_statistic.precision))) return;
    if (m_found == nothingFound) m_found = position;
    else AddTie(position);
  }
  Outcome End() const { return m_found == nothingFound ? Outcome{0, false} : OutcomeOf(m_statistic, m_found); }

 private:
  bool Matches(Comparable<T> value) const {
    switch (m_statistic.comparison) {
      case toviEqualTo: return value == m_searched;
      case toviLessThan: return value < m_searched;
      case toviGreaterThan: return value > m_searched;
      default: return false;
    }
  }
  const Comparable<T> m_searched;
};

// The median or, for an even number of values, the upper of the two in the middle. NaN comes last.
template <class T>
class Median {
 public:
  explicit Median(const StackStatistic& statistic) : m_statistic(statistic) {}
  void Start() { m_values.clear(); }
  void Add(T value, std::int32_t position) { m_values.push_back({value, std::ssize(m_values), position}); }
  Outcome End() {
    if (m_values.empty()) return {0, false};
    const auto middle = m_values.begin() + std::ssize(m_values) / 2;
    std::nth_element(m_values.begin(), middle, m_values.end());
    return OutcomeOf(m_statistic, middle->position);
  }

 private:
  struct Entry {
    T value;
    std::ptrdiff_t order;
    std::int32_t position;

    bool operator<(const Entry& other) const {
      if (value < other.value) return true;
      if (other.value < value) return false;
      const bool isNumber = value == value, isOtherNumber = other.value == other.value;
      return isNumber == isOtherNumber ? order < other.order : isNumber;
    }
  };
  const StackStatistic& m_statistic;
  std::vector<Entry> m_values;
};

template <class T>
class InRange {
 public:
  explicit InRange(const StackStatistic& statistic)
      : m_precision(statistic.precision),
        m_low(static_cast<Comparable<T>>(m_precision(statistic.low))),
        m_high(static_cast<Comparable<T>>(m_precision(statistic.high))) {}

 protected:
  bool Holds(T value) const {
    const Comparable<T> compared = AsCompared(value, m_precision);
    return compared >= m_low && compared <= m_high;
  }

 private:
  const PixelPrecision m_precision;
  const Comparable<T> m_low, m_high;
};

template <class T>
class Duration : public InRange<T> {
 public:
  using InRange<T>::InRange;
  void Start() { m_longest = m_run = 0; }
  void Add(T value, std::int32_t) {
    m_run = this->Holds(value) ? m_run + 1 : 0;
    m_longest = std::max(m_longest, m_run);
  }
  Outcome End() const { return {static_cast<double>(m_longest)}; }

 private:
  std::int64_t m_longest = 0, m_run = 0;
};

template <class T>
class RangeCount : public InRange<T> {
 public:
  using InRange<T>::InRange;
  void Start() { m_count = 0; }
  void Add(T value, std::int32_t) { m_count += this->Holds(value); }
  Outcome End() const { return {static_cast<double>(m_count)}; }

 private:
  std::int64_t m_count = 0;
};

// Calls `use` with the requested statistic for values of type T.
template <class T, class Use>
HRESULT VisitStatistic(const StackStatistic& statistic, const Use& use) {
  switch (statistic.type) {
    case toviArgMax:
    case toviArgMaxValue: return use(Extremum<T, std::greater<>>(statistic));
    case toviArgMin:
    case toviArgMinValue: return use(Extremum<T, std::less<>>(statistic));
    case toviArgMedian:
    case toviArgMedianValue: return use(Median<T>(statistic));
    case toviOccurrence:
    case toviOccurrenceValue: return use(Occurrence<T>(statistic));
    case toviLongestRun: return use(Duration<T>(statistic));
    case toviRangeCount: return use(RangeCount<T>(statistic));
  }
  return E_NOTIMPL;
}

// Marks the pixels that can have a result as valid.
void InitializeMask(bool ignoresNoData, std::span<const StackLayer> layers, BitMask mask) {
  if (ignoresNoData) mask.SetAllInvalid();
  else mask.SetAllValid();
  for (const StackLayer& layer : layers)
    if (ignoresNoData) mask.Union(layer.block.Mask(layer.band));
    else mask.Intersect(layer.block.Mask(layer.band));
}

template <class T>
struct Plane {
  const T* values;
  BitMask mask;
  std::int32_t position;
};

template <class T>
HRESULT FillFrom(const std::vector<Plane<T>>& planes, const StackStatistic& statistic, PixelBlock& out) {
  constexpr std::int64_t fewestPixels = 4096;  // fewer are not worth another thread
  const Store rule = RuleOf(statistic);
  return VisitStatistic<T>(statistic, [&](const auto& prototype) {
    return ParallelParts(out.Count(), pixelsPerRun, fewestPixels, [&](std::int64_t first, std::int64_t end) -> HRESULT {
      auto statisticOfThread = prototype;
      BitMask mask = out.Mask(0);
      double results[pixelsPerRun] = {};
      for (; first < end; first += pixelsPerRun) {
        if (IsCancelled()) return E_CANCELLED;
        const std::int64_t count = std::min(pixelsPerRun, end - first);
        for (std::int64_t i = 0; i < count; ++i) {
          if (!mask.IsValid(first + i)) continue;
          statisticOfThread.Start();
          for (const Plane<T>& plane : planes)
            if (plane.mask.IsValid(first + i)) statisticOfThread.Add(plane.values[first + i], plane.position);
          const Outcome outcome = statisticOfThread.End();
          results[i] = outcome.value;
          if (!outcome.isValid) mask.SetInvalid(first + i);
        }
        StorePixels(results, out, /*band=*/0, first, count, rule);
      }
      return S_OK;
    });
  });
}

// NaN means that the slice has no valid pixel. Returns false if a value is missing and gaps are not ignored.
template <class T, class Statistic>
bool AddSeries(const T* values, std::size_t length, bool ignoresGaps, Statistic& statistic) {
  if constexpr (requires { statistic.AddAll(std::span(values, length)); })
    if (statistic.AddAll(std::span(values, length))) return true;
  for (std::size_t i = 0; i < length; ++i)
    if (values[i] == values[i]) statistic.Add(values[i], static_cast<std::int32_t>(i));
    else if (!ignoresGaps) return false;
  return true;
}

template <class T>
void ComputeRun(const StackStatistic& statistic, const SeriesRun& run) {
  VisitStatistic<T>(statistic, [&](auto computation) {
    BitMask mask = run.mask;
    const PixelSeries& series = run.series.front();
    const T* values = static_cast<const T*>(series.values);
    for (std::int64_t i = 0; i < run.count; ++i, values += series.length) {
      if (!mask.IsValid(run.first + i)) continue;
      computation.Start();
      const bool isComplete = AddSeries(values, series.length, statistic.ignoresNoData, computation);
      const Outcome outcome = computation.End();
      run.results[i] = outcome.value;
      if (!isComplete || !outcome.isValid) mask.SetInvalid(run.first + i);
    }
    return S_OK;
  });
}

}  // namespace

Store RuleOf(const StackStatistic& statistic) {
  const bool isCount = statistic.type == toviLongestRun || statistic.type == toviRangeCount;
  return isCount ? Store::TruncateClamp : Store::TruncateWrap;
}

HRESULT ComputeStackStatistic(const StackStatistic& statistic, std::span<const StackLayer> layers, PixelBlock& out) {
  if (!IsReal(out.Type()) || out.SeriesLength() != 1) return E_NOTIMPL;
  out.Clear();
  if (out.Bands() == 0 || out.Count() == 0) return S_OK;
  InitializeMask(statistic.ignoresNoData, layers, out.Mask(0));
  HRESULT result = E_NOTIMPL;
  VisitPixelType(layers.empty() ? rstU8 : layers.front().block.Type(), [&]<class T>(T) {
    std::vector<Plane<T>> planes;
    for (const auto& [block, band, position] : layers)
      planes.push_back({block.template Pixels<T>(band), block.Mask(band), position});
    result = FillFrom(planes, statistic, out);
  });
  return result;
}

void ComputeSeriesStatistic(const StackStatistic& statistic, const SeriesRun& run) {
  if (run.series.front().areFloats) ComputeRun<float>(statistic, run);
  else ComputeRun<double>(statistic, run);
}

}  // namespace tovi
