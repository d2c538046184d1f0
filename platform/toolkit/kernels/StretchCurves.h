// The curves that map a range of values to another one for display.
#pragma once

#include "platform/host/pixels/PixelType.h"
#include "platform/host/rasters/Statistics.h"
#include "platform/toolkit/kernels/LookupTable.h"

namespace tovi {

// The relative position t of a value in a range is clamped to 0 … 1, transformed by a gamma or a sigmoid, and then used
// as the position in the output range. An empty range is a step: 0 below it, and 1 from it on.
class StretchCurve {
 public:
  // Uses t^(1 / gamma). A gamma that is not positive is replaced by 1.
  static StretchCurve OfGamma(PixelRange range, double gamma) { return {range, gamma > 0 ? 1 / gamma : 1, {}}; }
  static StretchCurve OfSigmoid(PixelRange range, std::int32_t strength) { return {range, 1, strength}; }
  // Call it before processing about `count` integers: it computes a table of the curve if that is faster.
  void PrepareForWholeNumbers(std::int64_t count);
  // NaN is not changed. `results` may be the same array as `values`.
  void Apply(const double* values, std::int64_t count, PixelRange output, double* results) const;

 private:
  StretchCurve(PixelRange range, double exponent, std::optional<std::int32_t> sigmoid)
      : m_range(range), m_exponent(exponent), m_sigmoidStrength(sigmoid) {}
  bool IsStraight() const { return m_exponent == 1 && !m_sigmoidStrength; }
  void ApplyCurve(double* shares, std::int64_t count) const;

  PixelRange m_range;
  double m_exponent;
  std::optional<std::int32_t> m_sigmoidStrength;  // empty for a gamma
  std::optional<LookupTable> m_curveTable;        // from integers to 0 … 1; empty if it is not used
};

// An S-shaped curve from (0, 0) to (1, 1). The higher the strength, the steeper its middle.
double Sigmoid(double x, std::int32_t strength);

// Returns the gamma that maps the mean to the middle of the output range, limited to 0.1 … 10. 1 if the mean is unknown
// or outside the range.
double ComputeGamma(double mean, PixelRange range);

// Returns the range without these percentages of the pixels at each end: it begins at the first bin where the
// cumulative count exceeds them. Empty if the histogram is empty.
std::optional<PixelRange> PercentClip(const BandHistogram& histogram, double lowPercent, double highPercent);

}  // namespace tovi
