// Where in a pixel's stack of values the one lies that is looked for, or how many values lie in a range.
#pragma once

#include "platform/host/pixels/PixelRows.h"
#include "platform/pelmora/function/AggregationFunction.h"

namespace tovi {

struct StackStatistic {
  toviArgStatisticsType type = toviArgMax;
  double low = std::numeric_limits<double>::lowest(), high = std::numeric_limits<double>::max();  // both included
  double value = std::numeric_limits<double>::max();
  std::int32_t comparison = 0;        // a toviOccurrenceComparison
  std::int32_t undefinedClass = 100;  // of ties and of pixels without a value; below 0 they are invalid
  bool allowsTies = true;             // else the first occurrence counts, or the last
  bool usesLastOccurrence = false;
  bool ignoresNoData = false;  // else one missing value makes the pixel invalid
  // Stands for a missing value where pixels hold several. Where they hold one, masks tell.
  double noData = std::numeric_limits<double>::quiet_NaN();
  std::vector<double> valuesOfPositions;  // written in place of positions, when there are any
};

// Fills the first band of the block; the others become invalid. The stack of a pixel are its values in all bands of the
// inputs, in this order. The position of a value is that of its band, or with several values in each pixel that among
// these. The inputs have the size of the block, and one type and number of values.
HRESULT ComputeStackStatistic(const StackStatistic& statistic, std::span<const ComPtr<PixelBlock>> inputs,
                              PixelBlock& out);

}  // namespace tovi
