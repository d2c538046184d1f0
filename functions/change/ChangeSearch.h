// Finds the changes of a pixel in the models that a change analysis has fitted to its time series.
#pragma once

#include "functions/change/DetectChangeFunctionArguments.h"

namespace tovi {

// An interval that includes its ends. NaN counts as inside, and an end that is NaN is no limit.
struct Interval {
  double low, high;

  bool Contains(double value) const { return !(value < low) && !(value > high); }
};
inline bool Passes(const std::optional<Interval>& filter, double value) { return !filter || filter->Contains(value); }

struct ChangeSearch {
  toviChangeType type = toviLatestChange;
  double tolerance = 0;           // values count as equal up to this difference
  std::optional<Interval> times;  // in days
  // For segments of LandTrendr only.
  toviSegmentDate segmentDate = toviSegmentStart;
  toviChangeDirection direction = toviAllChanges;
  std::optional<Interval> durations, magnitudes, startValues, endValues;  // durations in days
};

// Returns the bands that a search needs, in a change-analysis raster with this number of bands.
std::vector<std::int32_t> BandsForModelChanges(toviChangeType type, std::int32_t bands);
std::vector<std::int32_t> BandsForSegmentChanges();

// The values of one pixel: for each band that the functions above return, one value per slice.
using Histories = std::span<const std::span<const double>>;

// The next two functions write the days of the changes, in the order that the search's type defines, to the first
// results. For toviNumberOfChanges, they write the number of changes to all results. The other results are unchanged.
// Slices with a missing value in one of the bands are skipped; with too few slices there is no result.

// Finds changes between the models of CCDC, which apply until the next one begins.
void FindModelChanges(const ChangeSearch& search, std::span<const double> times, Histories bands,
                      std::span<double> results);
// Finds changes among the segments of LandTrendr, which last from one vertex to the next. Throws ResultError
// E_UNEXPECTED for an unknown direction, and for a segment without duration if segments are ordered by speed.
void FindSegmentChanges(const ChangeSearch& search, std::span<const double> times, Histories bands,
                        std::span<double> results);

}  // namespace tovi
