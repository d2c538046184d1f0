// Computes a statistic of the rectangle of cells around each pixel.
#pragma once

#include "platform/host/pixels/PixelBlock.h"

namespace tovi {

enum toviFocalStatistic : std::int32_t {
  toviFocalMinimum = 1,
  toviFocalMaximum,
  toviFocalMean,
  toviFocalStandardDeviation,  // divided by n, not n - 1
  toviFocalMedian,             // for an even count, the mean of the two in the middle
  toviFocalMajority,           // the most frequent value; if there are several, the smallest
  toviFocalMinority,           // the least frequent value; if there are several, the smallest
};

// Invalid cells are ignored. An invalid pixel stays invalid, unless `onlyFillsGaps` is set: then valid pixels are not
// changed, and the others are computed if they have a valid neighbour.
struct FocalFilter {
  toviFocalStatistic statistic = toviFocalMean;
  std::int32_t columns = 3, rows = 3;
  bool onlyFillsGaps = false;

  // Number of cells in the window before its pixel. A window of even size has one more after it.
  std::int32_t Left() const { return (columns - 1) / 2; }
  std::int32_t Above() const { return (rows - 1) / 2; }

  // `in` must contain the cells of all windows, and begins at (column, row) of its raster. Both blocks must have real
  // pixels. Results are rounded, and do not depend on how the raster is divided into blocks. For minimum, maximum, mean
  // and standard deviation, the time does not depend on the window's size.
  HRESULT Compute(const PixelBlock& in, std::int64_t column, std::int64_t row, PixelBlock& out) const;
};

}  // namespace tovi
