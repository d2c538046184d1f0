// Finds the position of a value in a pixel's stack of values, or counts the values in a range.
#pragma once

#include "platform/toolkit/arguments/AggregationFunction.h"
#include "platform/toolkit/binding/PixelPrecision.h"
#include "platform/toolkit/inputs/Series.h"

namespace tovi {

struct StackStatistic {
  toviArgStatisticsType type = toviArgMax;
  // The range for counts, including its ends, and the value to search for.
  double low = std::numeric_limits<double>::lowest(), high = std::numeric_limits<double>::max();
  double searchedValue = std::numeric_limits<double>::max();
  PixelPrecision precision = {};      // to which these numbers are rounded before they are compared with pixels
  std::int32_t comparison = 0;        // a toviOccurrenceComparison
  std::int32_t undefinedClass = 100;  // code of ties and of pixels without a value; if negative, they are NoData
  bool allowsTies = true;             // if false, the first or the last occurrence counts
  bool usesLastOccurrence = false;
  bool ignoresNoData = false;             // if false, one missing value makes the pixel NoData
  std::vector<double> valuesOfPositions;  // returned instead of positions, unless empty
};

// Returns how results are stored: counts are clamped to the type's range; positions and values keep their low bits.
Store RuleOf(const StackStatistic& statistic);

// Several layers may have the same position.
struct StackLayer {
  const PixelBlock& block;
  std::int32_t band, position;
};
// Fills the first band of the block and marks the others as NoData. All layers have the same type and the block's size.
HRESULT ComputeStackStatistic(const StackStatistic& statistic, std::span<const StackLayer> layers, PixelBlock& out);

// For MapSeriesRuns: the position of a value is its index in the series.
void ComputeSeriesStatistic(const StackStatistic& statistic, const SeriesRun& run);

}  // namespace tovi
