#include "functions/change/ChangeSearch.h"

#include <compare>

namespace tovi {
namespace {

// Returns the slices that have a value in every band.
std::vector<std::size_t> CompleteSlices(Histories bands) {
  std::vector<std::size_t> slices;
  for (std::size_t i = 0; i < bands[0].size(); ++i)
    if (std::ranges::none_of(bands, [i](std::span<const double> band) { return std::isnan(band[i]); }))
      slices.push_back(i);
  return slices;
}

void PutNumber(std::size_t number, std::span<double> results) {
  std::ranges::fill(results, static_cast<double>(number));
}

struct Change {
  double rank;        // the sort key
  double start, end;  // in days

  std::weak_ordering operator<=>(const Change& other) const {  // equal ranks are ordered by time
    if (const auto order = std::weak_order(rank, other.rank); order != 0) return order;
    if (const auto order = std::weak_order(start, other.start); order != 0) return order;
    return std::weak_order(end, other.end);
  }
};

// Writes the dates of the first changes in the requested order.
void PutDates(const ChangeSearch& search, std::vector<Change>& changes, std::span<double> results) {
  const toviChangeType type = search.type;
  const bool isAscending = type == toviEarliestChange || type == toviShortestChange || type == toviSlowestChange;
  if (isAscending) std::ranges::sort(changes, std::less<>());
  else std::ranges::sort(changes, std::greater<>());
  for (std::size_t k = 0; k < std::min(results.size(), changes.size()); ++k)
    results[k] = search.segmentDate == toviSegmentStart ? changes[k].start : changes[k].end;
}

// ---- Models

constexpr std::size_t modelBands = ccdcRmse;  // all bands of a model before its error (RMSE)

// Returns the value that the model of a slice predicts for a day.
double Predict(Histories bands, std::size_t firstBand, std::size_t slice, double time) {
  double value = bands[firstBand + ccdcSlope][slice] * time + bands[firstBand + ccdcIntercept][slice];
  for (std::size_t harmonic = 1; harmonic <= ccdcHarmonics; ++harmonic) {
    const double angle = static_cast<double>(harmonic) * ccdcOmega * time;
    const std::size_t band = firstBand + 2 * (harmonic - 1);
    value += bands[band + ccdcSine1][slice] * std::sin(angle) + bands[band + ccdcCosine1][slice] * std::cos(angle);
  }
  return value;
}

// Returns the sum of the differences between two models' predictions for a day, over all modelled bands.
double Distance(Histories bands, std::size_t before, std::size_t after, double time) {
  double sum = 0;
  for (std::size_t first = 0; first + modelBands <= bands.size(); first += modelBands)
    sum += std::fabs(Predict(bands, first, before, time) - Predict(bands, first, after, time));
  return sum;
}

// Detects values that differ from the last detected one by more than the tolerance, also after many small steps.
class StepDetector {
 public:
  StepDetector(double first, double tolerance) : m_reference(first), m_tolerance(tolerance) {}
  bool IsStep(double value) {
    if (!(std::fabs(m_reference - value) > m_tolerance)) return false;
    m_reference = value;
    return true;
  }

 private:
  double m_reference;
  const double m_tolerance;
};

// Goes backwards in time, because StepDetector compares with the first value that it gets: here, the latest model.
std::vector<Change> ModelChangesFromEnd(const ChangeSearch& search, std::span<const double> times,
                                        std::span<const double> intercepts, std::span<const std::size_t> slices) {
  StepDetector detector(intercepts[slices.back()], search.tolerance);
  std::vector<Change> changes;
  for (std::size_t i = slices.size() - 1; i-- > 0;) {
    const double time = times[slices[i + 1]];  // when the later model begins
    if (detector.IsStep(intercepts[slices[i]]) && Passes(search.times, time))
      changes.push_back({static_cast<double>(i), time, time});
  }
  return changes;
}

std::vector<Change> ModelChanges(const ChangeSearch& search, std::span<const double> times, Histories bands,
                                 std::span<const double> intercepts, std::span<const std::size_t> slices) {
  StepDetector detector(intercepts[slices.front()], search.tolerance);
  std::vector<Change> changes;
  for (std::size_t i = 1; i < slices.size(); ++i) {
    const double time = times[slices[i]];
    if (!detector.IsStep(intercepts[slices[i]]) || !Passes(search.times, time)) continue;
    const bool isBySize = search.type == toviLargestChange;
    changes.push_back(
        {isBySize ? Distance(bands, slices[i - 1], slices[i], time) : static_cast<double>(i), time, time});
  }
  return changes;
}

// ---- Segments

struct Segment {
  double start, end, magnitude, startValue, endValue;

  double Duration() const { return end - start; }
};

bool HasDirection(const Segment& segment, toviChangeDirection direction) {
  switch (direction) {
    case toviAllChanges: return segment.magnitude != 0;
    case toviIncreases: return segment.magnitude > 0;
    case toviDecreases: return segment.magnitude < 0;
  }
  throw ResultError(E_UNEXPECTED);
}

bool PassesFilters(const ChangeSearch& search, const Segment& segment) {
  return HasDirection(segment, search.direction) && Passes(search.times, segment.start) &&
         Passes(search.times, segment.end) && Passes(search.durations, segment.Duration()) &&
         Passes(search.magnitudes, std::fabs(segment.magnitude)) && Passes(search.startValues, segment.startValue) &&
         Passes(search.endValues, segment.endValue);
}

// All slices of a segment have its magnitude. A segment ends where the next one starts, or at the last slice.
std::vector<Segment> FindSegments(const ChangeSearch& search, std::span<const double> times,
                                  std::span<const double> magnitudes, std::span<const double> fitted,
                                  std::span<const std::size_t> slices) {
  std::vector<Segment> segments;
  std::size_t start = slices.front();
  const auto endAt = [&](std::size_t end) {
    const Segment segment{times[start], times[end], magnitudes[start], fitted[start], fitted[end]};
    if (PassesFilters(search, segment)) segments.push_back(segment);
    start = end;
  };
  StepDetector detector(magnitudes[start], search.tolerance);
  for (const std::size_t slice : slices.subspan(1, slices.size() - 2))
    if (detector.IsStep(magnitudes[slice])) endAt(slice);
  endAt(slices.back());
  return segments;
}

double RankOf(const Segment& segment, std::size_t position, toviChangeType type) {
  switch (type) {
    case toviLargestChange: return std::fabs(segment.magnitude);
    case toviLongestChange:
    case toviShortestChange: return segment.Duration();
    case toviFastestChange:
    case toviSlowestChange:
      if (segment.Duration() == 0) throw ResultError(E_UNEXPECTED);
      return std::fabs(segment.magnitude / segment.Duration());
    default: return static_cast<double>(position);
  }
}

}  // namespace

std::vector<std::int32_t> BandsForModelChanges(toviChangeType type, std::int32_t bands) {
  if (type != toviLargestChange) return {ccdcIntercept};  // different models always differ in their intercept
  std::vector<std::int32_t> chosen;
  for (std::int32_t band = 0; band < bands; ++band)
    if (band % ccdcCoefficients != ccdcRmse) chosen.push_back(band);
  return chosen;
}

std::vector<std::int32_t> BandsForSegmentChanges() { return {landTrendrMagnitudeBand, landTrendrFittedValueBand}; }

void FindModelChanges(const ChangeSearch& search, std::span<const double> times, Histories bands,
                      std::span<double> results) {
  const bool isLatest = search.type == toviLatestChange;
  const std::size_t fewestSlices = isLatest ? 3 : 1;  // hosts expect no latest change among two slices
  const std::vector<std::size_t> slices = CompleteSlices(bands);
  if (slices.size() < fewestSlices) return;
  // `bands` are those of BandsForModelChanges.
  const std::span<const double> intercepts = bands[search.type == toviLargestChange ? ccdcIntercept : 0];
  std::vector<Change> changes = isLatest ? ModelChangesFromEnd(search, times, intercepts, slices)
                                         : ModelChanges(search, times, bands, intercepts, slices);
  if (search.type == toviNumberOfChanges) PutNumber(changes.size(), results);
  else PutDates(search, changes, results);
}

void FindSegmentChanges(const ChangeSearch& search, std::span<const double> times, Histories bands,
                        std::span<double> results) {
  const std::vector<std::size_t> slices = CompleteSlices(bands);
  if (slices.size() < 2) return;
  const std::vector<Segment> segments =
      FindSegments(search, times, /*magnitudes=*/bands[0], /*fitted=*/bands[1], slices);
  if (search.type == toviNumberOfChanges) return PutNumber(segments.size(), results);
  std::vector<Change> changes;
  for (std::size_t i = 0; i < segments.size(); ++i)
    changes.push_back({RankOf(segments[i], i, search.type), segments[i].start, segments[i].end});
  PutDates(search, changes, results);
}

}  // namespace tovi
