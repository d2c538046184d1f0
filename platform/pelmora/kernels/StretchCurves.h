// The curves by which a range of values is spread over another one for display.
#pragma once

#include "platform/host/pixels/PixelType.h"
#include "platform/host/rasters/Statistics.h"
#include "platform/pelmora/kernels/LookupTable.h"

namespace tovi {

// A value's share t of the way through a range, cut to 0 … 1 and bent, becomes the same share of the output range. An
// empty range is a step: 0 below it, 1 from it on.
class StretchCurve {
 public:
  // t^(1 / gamma). A gamma that is not positive counts as 1.
  static StretchCurve OfGamma(PixelRange range, double gamma) { return {range, gamma > 0 ? 1 / gamma : 1, {}}; }
  static StretchCurve OfSigmoid(PixelRange range, std::int32_t strength) { return {range, 1, strength}; }
  // For whole numbers, of which about `count` will come: powers are then taken once for each value, if that is less.
  void PrepareForWholeNumbers(std::int64_t count);
  // NaN stays. `results` may be `values`.
  void Apply(const double* values, std::int64_t count, PixelRange output, double* results) const;

 private:
  StretchCurve(PixelRange range, double exponent, std::optional<std::int32_t> sigmoid)
      : m_range(range), m_exponent(exponent), m_sigmoid(sigmoid) {}
  bool IsStraight() const { return m_exponent == 1 && !m_sigmoid; }
  void Bend(double* shares, std::int64_t count) const;

  PixelRange m_range;
  double m_exponent;
  std::optional<std::int32_t> m_sigmoid;
  std::optional<LookupTable> m_shares;
};

// An S from (0, 0) to (1, 1), the steeper in its middle the higher the strength.
double Sigmoid(double x, std::int32_t strength);

// The gamma that brings the mean to the middle of the stretch of this range, within 0.1 … 10. It is 1 for a mean that
// is unknown or outside.
double ComputeGamma(double mean, PixelRange range);

// The range without so many percent of the pixels at each end: from the first bin at which more than these are counted.
// None when the histogram is empty.
std::optional<PixelRange> PercentClip(const BandHistogram& histogram, double lowPercent, double highPercent);

}  // namespace tovi
