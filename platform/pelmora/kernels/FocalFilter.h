// A statistic of the rectangle of cells around each pixel.
#pragma once

#include "platform/host/pixels/PixelBlock.h"

namespace tovi {

enum toviFocalStatistic : std::int32_t {
  toviFocalMinimum = 1,
  toviFocalMaximum,
  toviFocalMean,
  toviFocalStandardDeviation,  // over n
  toviFocalMedian,             // of an even count the mean of the middle two
  toviFocalMajority,           // the most frequent value; of several the smallest
  toviFocalMinority,
};

// Only valid cells count. A pixel that is invalid stays so, unless the filter only fills: then valid pixels stay as
// they are, and the others are computed where they have a valid neighbour.
struct FocalFilter {
  toviFocalStatistic statistic = toviFocalMean;
  std::int32_t columns = 3, rows = 3;
  bool fillsOnly = false;

  // Cells of the window before its pixel. An even size has one more after it.
  std::int32_t Left() const { return (columns - 1) / 2; }
  std::int32_t Above() const { return (rows - 1) / 2; }

  // `in` holds the cells of all windows, the first one at (column, row) of its raster. Both blocks have real pixels.
  // Results are rounded, and do not depend on how the raster is cut into blocks. Minimum, maximum, mean and deviation
  // take the same time for any size of window.
  HRESULT Compute(const PixelBlock& in, std::int64_t column, std::int64_t row, PixelBlock& out) const;
};

}  // namespace tovi
