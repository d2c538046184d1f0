// The curves by which a range of values is spread over another one for display.
#pragma once

#include <optional>

#include "platform/host/pixels/PixelType.h"
#include "platform/host/rasters/Statistics.h"
#include "platform/pelmora/kernels/LookupTable.h"

namespace tovi {

// A value's share t of the way through a range, cut to 0 … 1 and bent to t^(1 / gamma), becomes the same share of the
// output range. An empty range is a step: 0 below it, 1 from it on. A gamma that is not positive counts as 1.
class LinearStretch {
 public:
  LinearStretch(PixelRange range, double gamma);
  // For whole numbers, of which about `count` will come: powers are then taken once for each value, if that is less.
  void PrepareForWholeNumbers(std::int64_t count);
  // NaN stays. `results` may be `values`.
  void Apply(const double* values, std::int64_t count, PixelRange output, double* results) const;

 private:
  PixelRange m_range;
  double m_exponent;
  std::optional<LookupTable> m_shares;
};

// The gamma that brings the mean to the middle of the stretch from minimum to maximum, within 0.1 … 10. It is 1 where
// the statistics do not tell.
double ComputeGamma(const BandStatistics& statistics);

// An S from (0, 0) to (1, 1), the steeper in its middle the higher the strength.
double Sigmoid(double x, std::int32_t strength);
// That S over the whole numbers from `low` to `high`, rounded. None for an empty range or more than 2^24 entries.
std::optional<LookupTable> ComputeSigmoidLUT(std::int32_t strength, double low, double high);

// The range without so many percent of the pixels at each end: from the first bin at which more than these are counted.
// None when the histogram is empty.
std::optional<PixelRange> PercentClip(const BandHistogram& histogram, double lowPercent, double highPercent);

}  // namespace tovi
