#include "platform/toolkit/kernels/StretchCurves.h"

#include <numeric>

#include "platform/host/pixels/PixelRows.h"

namespace tovi {

// Converts values to their relative positions in the range, from 0 to 1.
static ALSO_FOR_AVX2 void ToShares(const double* values, std::int64_t count, PixelRange range, double* shares) {
  if (range.low == range.high) {
    for (std::int64_t i = 0; i < count; ++i)
      shares[i] = values[i] < range.low ? 0 : values[i] >= range.low ? 1 : values[i];  // keeps NaN
    return;
  }
  // Halving the values is exact, and keeps differences finite even for the widest range.
  const double start = range.low * 0.5, length = range.high * 0.5 - start;
  for (std::int64_t i = 0; i < count; ++i) {
    double share = (values[i] * 0.5 - start) / length;
    share = share < 0 ? 0 : share;
    shares[i] = share > 1 ? 1 : share;
  }
}

// Converts relative positions to values of the output range.
static ALSO_FOR_AVX2 void SpreadShares(double* shares, std::int64_t count, PixelRange output) {
  const double length = output.high - output.low;
  for (std::int64_t i = 0; i < count; ++i) shares[i] = output.low + shares[i] * length;
}

// Creates a table of the curve for the integers from `first` to `last`.
static LookupTable ComputeSigmoidLUT(PixelRange range, std::int32_t strength, double first, double last) {
  return {first, last, [&](double value) {
            ToShares(&value, /*count=*/1, range, &value);
            return Sigmoid(value, strength);
          }};
}
static LookupTable ComputeGammaLUT(PixelRange range, double exponent, double first, double last) {
  return {first, last, [&](double value) {
            ToShares(&value, /*count=*/1, range, &value);
            return std::pow(value, exponent);
          }};
}

static double Logistic(double x) { return 1 / (1 + std::exp(-x)); }

// Returns the number of bins before the one where the cumulative count exceeds `cut`, or before the last one.
template <class Iterator>
static double BinsWithin(Iterator bin, Iterator end, double cut) {
  double passed = 0;
  for (double running = *bin; running <= cut && ++bin != end; running += *bin) ++passed;
  return passed;
}

void StretchCurve::ApplyCurve(double* shares, std::int64_t count) const {
  if (IsStraight()) return;
  for (std::int64_t i = 0; i < count; ++i)
    shares[i] = m_sigmoidStrength ? Sigmoid(shares[i], *m_sigmoidStrength) : std::pow(shares[i], m_exponent);
}

void StretchCurve::PrepareForWholeNumbers(std::int64_t count) {
  constexpr std::int64_t mostEntries = (1 << 16) + 1;
  const double first = std::ceil(m_range.low) - 1, last = std::ceil(m_range.high);  // used for all values beyond, too
  if (IsStraight() || !(first < last && last - first < static_cast<double>(std::min(count, mostEntries)))) return;
  m_curveTable = m_sigmoidStrength ? ComputeSigmoidLUT(m_range, *m_sigmoidStrength, first, last)
                                   : ComputeGammaLUT(m_range, m_exponent, first, last);
}

void StretchCurve::Apply(const double* values, std::int64_t count, PixelRange output, double* results) const {
  if (m_curveTable) {
    m_curveTable->Apply(values, count, results);
  } else {
    ToShares(values, count, m_range, results);
    ApplyCurve(results, count);
  }
  SpreadShares(results, count, output);
}

double Sigmoid(double x, std::int32_t strength) {
  constexpr double weakestGain = 4;
  const double gain = weakestGain + std::max(strength, 0);
  const double start = Logistic(-gain / 2), end = Logistic(gain / 2);
  return (Logistic(gain * (x - 0.5)) - start) / (end - start);
}

double ComputeGamma(double mean, PixelRange range) {
  constexpr double lowest = 0.1, highest = 10;
  const double share = (mean - range.low) / (range.high - range.low);
  if (!(share > 0 && share < 1)) return 1;
  return std::clamp(std::log(share) / std::log(0.5), lowest, highest);
}

std::optional<PixelRange> PercentClip(const BandHistogram& histogram, double lowPercent, double highPercent) {
  const std::vector<double>& counts = histogram.counts;
  const double total = std::accumulate(counts.begin(), counts.end(), 0.0);
  if (!(total > 0)) return std::nullopt;
  const double width = (histogram.high - histogram.low) / static_cast<double>(counts.size());
  const double low = histogram.low + width * BinsWithin(counts.begin(), counts.end(), total * lowPercent / 100);
  const double high = histogram.high - width * BinsWithin(counts.rbegin(), counts.rend(), total * highPercent / 100);
  const bool hasBinForEachValue = width == 1 && histogram.low == std::floor(histogram.low);  // each bin is [v, v + 1)
  return PixelRange{low, std::max(low, hasBinForEachValue ? high - 1 : high)};
}

}  // namespace tovi
