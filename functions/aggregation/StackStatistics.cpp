#include "functions/aggregation/StackStatistics.h"

#include <cstring>

#include "functions/aggregation/ArgStatisticsFunctionArguments.h"
#include "platform/pelmora/parallel/Threads.h"

namespace tovi {
namespace {

// In place of a position.
constexpr std::int32_t tied = -1, nothingFound = -2;

// A number of the arguments as the values are compared with it: whole for integers, and in no case limited to their
// range.
template <class T>
double ComparableTo(double number) {
  if constexpr (std::is_integral_v<T>) return std::trunc(number);
  else return static_cast<T>(number);
}

struct Outcome {
  double value = 0;
  bool isValid = true;
};

Outcome OutcomeOf(const StackStatistic& statistic, std::int32_t position) {
  if (position < 0) return {std::max(statistic.undefinedClass, 0) + 0.0, statistic.undefinedClass >= 0};
  const std::vector<double>& values = statistic.valuesOfPositions;
  if (values.empty()) return {position + 0.0};
  if (position >= std::ssize(values)) return {0, false};
  return {values[static_cast<std::size_t>(position)]};
}

// What each statistic does for one pixel: it starts anew, takes the values that are there, forgets what it has not
// finished when a value is missing that may not be, and tells the outcome.

class Position {
 public:
  explicit Position(const StackStatistic& statistic) : m_statistic(statistic) {}
  void Start() { m_found = nothingFound; }
  void Miss() {}

 protected:
  void TakeAgain(std::int32_t position) {
    if (m_statistic.allowsTies) m_found = tied;
    else if (m_statistic.usesLastOccurrence) m_found = position;
  }

  const StackStatistic& m_statistic;
  std::int32_t m_found = nothingFound;
};

// A NaN that comes first stays, since nothing compares as better.
template <class T, class Better>
class Extremum : public Position {
 public:
  using Position::Position;
  void Take(T value, std::int32_t position) {
    if (m_found == nothingFound || Better()(value, m_best)) {
      m_best = value;
      m_found = position;
    } else if (value == m_best) {
      TakeAgain(position);
    }
  }
  Outcome End() const { return OutcomeOf(m_statistic, m_found); }

 private:
  T m_best{};
};

template <class T>
class Occurrence : public Position {
 public:
  explicit Occurrence(const StackStatistic& statistic)
      : Position(statistic), m_wanted(ComparableTo<T>(statistic.value)) {}
  void Take(T value, std::int32_t position) {
    if (!Matches(value)) return;
    if (m_found == nothingFound) m_found = position;
    else TakeAgain(position);
  }
  Outcome End() const { return m_found == nothingFound ? Outcome{0, false} : OutcomeOf(m_statistic, m_found); }

 private:
  bool Matches(double value) const {
    switch (m_statistic.comparison) {
      case toviEqualTo: return value == m_wanted;
      case toviLessThan: return value < m_wanted;
      case toviGreaterThan: return value > m_wanted;
      default: return false;
    }
  }
  const double m_wanted;
};

// The middle value, of an even number the upper one of the two. Equal values keep their order, NaN comes last.
template <class T>
class Median {
 public:
  explicit Median(const StackStatistic& statistic) : m_statistic(statistic) {}
  void Start() { m_values.clear(); }
  void Take(T value, std::int32_t position) { m_values.push_back({value, std::ssize(m_values), position}); }
  void Miss() {}
  Outcome End() {
    if (m_values.empty()) return {0, false};
    const auto middle = m_values.begin() + std::ssize(m_values) / 2;
    std::nth_element(m_values.begin(), middle, m_values.end());
    return OutcomeOf(m_statistic, middle->position);
  }

 private:
  struct Taken {
    T value;
    std::ptrdiff_t order;
    std::int32_t position;

    bool operator<(const Taken& other) const {
      if (value < other.value) return true;
      if (other.value < value) return false;
      const bool isNumber = value == value, isOtherNumber = other.value == other.value;
      return isNumber == isOtherNumber ? order < other.order : isNumber;
    }
  };
  const StackStatistic& m_statistic;
  std::vector<Taken> m_values;
};

template <class T>
class InRange {
 public:
  explicit InRange(const StackStatistic& statistic)
      : m_low(ComparableTo<T>(statistic.low)), m_high(ComparableTo<T>(statistic.high)) {}

 protected:
  bool Holds(double value) const { return value >= m_low && value <= m_high; }

 private:
  const double m_low, m_high;
};

template <class T>
class Duration : public InRange<T> {
 public:
  using InRange<T>::InRange;
  void Start() { m_longest = m_run = 0; }
  void Take(T value, std::int32_t) {
    m_run = this->Holds(value) ? m_run + 1 : 0;
    m_longest = std::max(m_longest, m_run);
  }
  void Miss() { m_run = 0; }
  Outcome End() const { return {static_cast<double>(m_longest)}; }

 private:
  std::int64_t m_longest = 0, m_run = 0;
};

template <class T>
class RangeCount : public InRange<T> {
 public:
  using InRange<T>::InRange;
  void Start() { m_count = 0; }
  void Take(T value, std::int32_t) { m_count += this->Holds(value); }
  void Miss() { m_count = 0; }
  Outcome End() const { return {static_cast<double>(m_count)}; }

 private:
  std::int64_t m_count = 0;
};

// ---- The loop that all of them share

template <class T>
struct Plane {
  const T* values;
  BitMask mask;
};

template <class T>
struct Stack {
  std::vector<Plane<T>> planes;
  std::int64_t valuesInPixel;
  bool hasNoData = false;
  T noData{};
  bool ignoresNoData;
};

template <class T>
Stack<T> StackOf(const StackStatistic& statistic, std::span<const ComPtr<PixelBlock>> inputs) {
  Stack<T> stack{.planes = {}, .valuesInPixel = 1, .ignoresNoData = statistic.ignoresNoData};
  for (const auto& input : inputs)
    for (std::int32_t band = 0; band < input->Bands(); ++band)
      stack.planes.push_back({input->template Pixels<T>(band), input->Mask(band)});
  if (inputs.empty()) return stack;
  stack.valuesInPixel = inputs.front()->SeriesLength();
  if (const rstPixelType type = inputs.front()->Type(); IsInteger(type)) {
    const PixelRange range = QueryMinMax(type);
    stack.hasNoData = statistic.noData >= range.low && statistic.noData <= range.high;
  } else {
    stack.hasNoData = statistic.noData == statistic.noData;
  }
  if (stack.hasNoData) stack.noData = static_cast<T>(statistic.noData);
  return stack;
}

// Whether no value was missing that may not be.
template <class T, class Statistic>
bool Walk(const Stack<T>& stack, std::int64_t pixel, Statistic& statistic) {
  bool isComplete = true;
  std::int32_t place = -1;
  for (const Plane<T>& plane : stack.planes) {
    ++place;
    if (!plane.mask.IsValid(pixel)) continue;
    if (stack.valuesInPixel == 1) {
      statistic.Take(plane.values[pixel], place);
      continue;
    }
    const T* const values = plane.values + pixel * stack.valuesInPixel;
    for (std::int32_t i = 0; i < stack.valuesInPixel; ++i) {
      if (!stack.hasNoData || values[i] != stack.noData) {
        statistic.Take(values[i], i);
      } else if (!stack.ignoresNoData) {
        statistic.Miss();
        isComplete = false;
        break;
      }
    }
  }
  return isComplete;
}

// Counts that the block's type cannot hold become its largest number; positions and dimension values keep their low
// bits.
template <class T, class Statistic>
HRESULT Fill(const Stack<T>& stack, const Statistic& like, const Store& rule, PixelBlock& out) {
  constexpr bool isCount = std::is_base_of_v<InRange<T>, Statistic>;
  constexpr std::int64_t fewestPixels = 4096;  // that repay waking a thread
  BitMask mask = out.Mask(0);
  return ParallelParts(out.Count(), runLength, fewestPixels, [&](std::int64_t first, std::int64_t end) -> HRESULT {
    Statistic statistic = like;
    double results[runLength];
    bool isValid[runLength];
    for (; first < end; first += runLength) {
      if (IsCancelled()) return E_CANCELLED;
      const std::int64_t count = std::min(runLength, end - first);
      for (std::int64_t i = 0; i < count; ++i) {
        if (!mask.IsValid(first + i)) continue;
        statistic.Start();
        const bool isComplete = Walk(stack, first + i, statistic);
        const Outcome outcome = isComplete || isCount ? statistic.End() : Outcome{};
        results[i] = outcome.value;
        isValid[i] = outcome.isValid && isComplete;
      }
      StorePixels(results, out, 0, first, count, rule);
      for (std::int64_t i = 0; i < count; ++i)
        if (mask.IsValid(first + i) && !isValid[i]) mask.SetInvalid(first + i);
    }
    return S_OK;
  });
}

template <class T>
HRESULT FillWith(const StackStatistic& statistic, std::span<const ComPtr<PixelBlock>> inputs, PixelBlock& out) {
  const Stack<T> stack = StackOf<T>(statistic, inputs);
  const auto positions = [&](const auto& like) { return Fill(stack, like, Store::TruncateWrap, out); };
  const auto counts = [&](const auto& like) { return Fill(stack, like, Store::TruncateClamp, out); };
  switch (statistic.type) {
    case toviArgMax:
    case toviArgMaxValue: return positions(Extremum<T, std::greater<>>(statistic));
    case toviArgMin:
    case toviArgMinValue: return positions(Extremum<T, std::less<>>(statistic));
    case toviArgMedian:
    case toviArgMedianValue: return positions(Median<T>(statistic));
    case toviOccurrence:
    case toviOccurrenceValue: return positions(Occurrence<T>(statistic));
    case toviDuration: return counts(Duration<T>(statistic));
    case toviRangeCount: return counts(RangeCount<T>(statistic));
  }
  return E_NOTIMPL;
}

// The pixels that can have a result, by the masks of the inputs.
void SettleMask(bool ignoresNoData, std::span<const ComPtr<PixelBlock>> inputs, BitMask mask) {
  if (ignoresNoData) mask.SetAllInvalid();
  else mask.SetAllValid();
  for (const auto& input : inputs)
    for (std::int32_t band = 0; band < input->Bands(); ++band)
      if (ignoresNoData) mask.Union(input->Mask(band));
      else mask.Intersect(input->Mask(band));
}

}  // namespace

HRESULT ComputeStackStatistic(const StackStatistic& statistic, std::span<const ComPtr<PixelBlock>> inputs,
                              PixelBlock& out) {
  if (!IsReal(out.Type()) || out.SeriesLength() != 1) return E_NOTIMPL;
  if (out.Bands() == 0 || out.Count() == 0) return S_OK;
  out.Clear();
  SettleMask(statistic.ignoresNoData, inputs, out.Mask(0));
  HRESULT result = E_NOTIMPL;
  VisitPixelType(inputs.empty() ? rstU8 : inputs.front()->Type(),
                 [&]<class T>(T) { result = FillWith<T>(statistic, inputs, out); });
  return result;
}

}  // namespace tovi
