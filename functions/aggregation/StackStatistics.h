// Where in a pixel's stack of values the one lies that is looked for, or how many values lie in a range.
#pragma once

#include "platform/pelmora/arguments/AggregationFunction.h"
#include "platform/pelmora/binding/PixelPrecision.h"
#include "platform/pelmora/inputs/Series.h"

namespace tovi {

struct StackStatistic {
  toviArgStatisticsType type = toviArgMax;
  // Whole numbers for integers, which a series may hold as floating-point numbers. The ends of the range are included.
  double low = std::numeric_limits<double>::lowest(), high = std::numeric_limits<double>::max();
  double value = std::numeric_limits<double>::max();
  PixelPrecision precision = {};      // in which values are compared with these numbers
  std::int32_t comparison = 0;        // a toviOccurrenceComparison
  std::int32_t undefinedClass = 100;  // of ties and of pixels without a value; below 0 they are invalid
  bool allowsTies = true;             // else the first occurrence counts, or the last
  bool usesLastOccurrence = false;
  bool ignoresNoData = false;             // else one missing value makes the pixel invalid
  std::vector<double> valuesOfPositions;  // written in place of positions, when there are any
};

// How the results are stored: counts that a type cannot hold as its largest number, positions and values with their low
// bits.
Store RuleOf(const StackStatistic& statistic);

// One layer of values for each position, or several for the same one.
struct StackLayer {
  const PixelBlock& block;
  std::int32_t band, position;
};
// Fills the first band of the block; the others become empty. All layers have one type and the block's size.
HRESULT ComputeStackStatistic(const StackStatistic& statistic, std::span<const StackLayer> layers, PixelBlock& out);

// For MapSeriesRuns: the position of a value is its place in the series.
void ComputeSeriesStatistic(const StackStatistic& statistic, const SeriesRun& run);

}  // namespace tovi
