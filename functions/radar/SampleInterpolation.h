// Interpolates radar images by cubic convolution over 6 × 6 pixels. Missing pixels are NaN. If the result is not
// between the two nearest values, it is computed by cubic convolution over 4 values. If this result is not between them
// either, it is interpolated linearly.
//
// Keys, "Cubic Convolution Interpolation for Digital Image Processing", 1981.
#pragma once

#include <cmath>
#include <cstddef>
#include <limits>

namespace tovi {

// The weights of six values in a row, for a position between the third and the fourth. `fraction` is its distance from
// the third.
struct CubicWeights {
  explicit CubicWeights(double t) : fraction(t) {
    const auto cubic = [](double a, double b, double c, double d, double x) { return ((a * x + b) * x + c) * x + d; };
    const auto inner = [&](double s) { return cubic(4.0 / 3, -7.0 / 3, 0, 1, s); };
    const auto middle = [&](double s) { return cubic(-7.0 / 12, 3, -59.0 / 12, 2.5, s); };
    const auto outer = [&](double s) { return cubic(1.0 / 12, -2.0 / 3, 1.75, -1.5, s); };
    const auto innerOfFour = [&](double s) { return cubic(1.5, -2.5, 0, 1, s); };
    const auto outerOfFour = [&](double s) { return cubic(-0.5, 2.5, -4, 2, s); };
    six[0] = outer(t + 2);
    six[1] = middle(t + 1);
    six[2] = inner(t);
    six[3] = inner(1 - t);
    six[4] = middle(2 - t);
    six[5] = outer(3 - t);
    four[0] = outerOfFour(t + 1);
    four[1] = innerOfFour(t);
    four[2] = innerOfFour(1 - t);
    four[3] = outerOfFour(2 - t);
  }

  double fraction, six[6], four[4];
};

namespace detail {

inline bool IsBetween(double value, double a, double b) { return (value - a) * (value - b) < 0; }

// Returns the other value if one is missing.
inline double Mix(double a, double b, double fraction) {
  if (std::isnan(a)) return b;
  return std::isnan(b) ? a : a * (1 - fraction) + b * fraction;
}

}  // namespace detail

// Interpolates between the middle ones of four values. A missing value at an end is extrapolated.
inline double CubicConvolution4(const CubicWeights& weights, const double* s) {
  double first = s[0], last = s[3];
  if (std::isnan(first)) first = 3 * s[1] - 3 * s[2] + last;
  else if (std::isnan(last)) last = 3 * s[2] - 3 * s[1] + first;
  const double* const w = weights.four;
  const double result = w[0] * first + w[1] * s[1] + w[2] * s[2] + w[3] * last;
  if (std::isnan(result)) return std::numeric_limits<double>::quiet_NaN();
  return detail::IsBetween(result, s[1], s[2]) ? result : s[2] * weights.fraction + (1 - weights.fraction) * s[1];
}

inline double CubicConvolution6(const CubicWeights& weights, const double* s) {
  const double* const w = weights.six;
  const double result = w[0] * s[0] + w[1] * s[1] + w[2] * s[2] + w[3] * s[3] + w[4] * s[4] + w[5] * s[5];
  return detail::IsBetween(result, s[2], s[3]) ? result : CubicConvolution4(weights, s + 1);
}

// `pixel` is the one above and to the left of the position. There must be two rows and columns before it, and three
// after it. Returns NaN if all four pixels around the position are missing.
inline double InterpolateSample(const double* pixel, std::ptrdiff_t stride, const CubicWeights& across,
                                const CubicWeights& down) {
  double rows[6];
  for (int i = 0; i < 6; ++i) rows[i] = CubicConvolution6(across, pixel + (i - 2) * stride - 2);
  const double result = CubicConvolution6(down, rows);
  if (!std::isnan(result)) return result;
  const double* const below = pixel + stride;
  return detail::Mix(detail::Mix(pixel[0], below[0], down.fraction), detail::Mix(pixel[1], below[1], down.fraction),
                     across.fraction);
}

// Positions in consecutive columns. Each has its own distance from the pixel above and to its left.
struct PositionsInRow {
  static constexpr std::size_t count = 16;
  double across[count], down[count];
};
// Computes exactly the results of InterpolateSample for all `count` positions, so the pixels around them must exist.
// Returns false, and undefined values in `out`, if one of these pixels is missing.
bool InterpolateSamples(const double* pixel, std::ptrdiff_t stride, const PositionsInRow& positions, double* out);

}  // namespace tovi
