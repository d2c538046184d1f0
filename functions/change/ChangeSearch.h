// Finds the changes of a pixel in the models that an analysis has made of its history.
#pragma once

#include "functions/change/DetectChangeFunctionArguments.h"

namespace tovi {

// Both ends belong to it. What is no number passes.
struct Interval {
  double low, high;

  bool Admits(double value) const { return !(value < low) && !(value > high); }
};
inline bool Passes(const std::optional<Interval>& filter, double value) { return !filter || filter->Admits(value); }

struct ChangeSearch {
  toviChangeType type = toviLatestChange;
  double tolerance = 0;           // values that differ by no more are equal
  std::optional<Interval> times;  // in days
  // For lasting changes only.
  toviSegmentDate date = toviSegmentStart;
  toviChangeDirection direction = toviAllChanges;
  std::optional<Interval> durations, magnitudes, startValues, endValues;  // durations in days
};

// The bands of a change-analysis raster of so many bands that a search looks at.
std::vector<std::int32_t> BandsForModelChanges(toviChangeType type, std::int32_t bands);
std::vector<std::int32_t> BandsForSegmentChanges();

// Of one pixel: for each of those bands its values, one for each slice.
using Histories = std::span<const std::span<const double>>;

// The first results are the days of the changes that are found, in the order of the search's type, or all results are
// their number; the others stay as they are. Slices without a value in one of the bands do not count; without enough
// slices there is no result.

// Between the models of CCDC, which hold until the next one begins.
void FindModelChanges(const ChangeSearch& search, std::span<const double> times, Histories bands,
                      std::span<double> results);
// The segments of LandTrendr, which last from one turn to the next. Throws ResultError E_UNEXPECTED for an unknown
// direction, and for a change without duration where the speed is asked for.
void FindSegmentChanges(const ChangeSearch& search, std::span<const double> times, Histories bands,
                        std::span<double> results);

}  // namespace tovi
