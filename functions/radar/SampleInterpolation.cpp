/*
 * Interpolates 16 neighbouring positions at once, by the same rules as the scalar functions of the
 * header, but with selections in place of early returns. The distances become weights, which are
 * stored by weight first and position second, so that each inner loop runs over adjacent
 * positions. Six rows of pixels are convolved across, and their results are then convolved down.
 * Missing pixels are tracked apart from the values, and the result tells the caller whether the
 * output may be used.
 */
#include "functions/radar/SampleInterpolation.h"

#include "platform/host/pixels/PixelRows.h"

namespace tovi {
namespace {

constexpr std::size_t positionCount = PositionsInRow::count;

// The CubicWeights of many positions.
struct WeightsInRow {
  double fraction[positionCount], six[6][positionCount], four[4][positionCount];
};

ALSO_FOR_AVX2 void FindWeights(const double* fractions, WeightsInRow& out) {
  for (std::size_t i = 0; i < positionCount; ++i) {
    const CubicWeights weights(fractions[i]);
    out.fraction[i] = fractions[i];
    for (std::size_t k = 0; k < 6; ++k) out.six[k][i] = weights.six[k];
    for (std::size_t k = 0; k < 4; ++k) out.four[k][i] = weights.four[k];
  }
}

// CubicConvolution6 without branches. The six values for a position are `step` apart.
ALSO_FOR_AVX2 void Convolve(const WeightsInRow& weights, const double* values, std::size_t step,
                            double* __restrict out) {
  const double(&w)[6][positionCount] = weights.six;
  const double(&v)[4][positionCount] = weights.four;
  for (std::size_t i = 0; i < positionCount; ++i) {
    // Position i starts i values further on. Across, `step` is 1, and position 3 uses the values 3
    // to 8. Down, `step` is 16, and it uses 3, 19, 35, 51, 67 and 83, one from each row.
    const double* const s = values + i;
    const double a = s[0], b = s[step], c = s[2 * step], d = s[3 * step], e = s[4 * step], f = s[5 * step];
    const double bySix = w[0][i] * a + w[1][i] * b + w[2][i] * c + w[3][i] * d + w[4][i] * e + w[5][i] * f;
    const double byFour = v[0][i] * b + v[1][i] * c + v[2][i] * d + v[3][i] * e;
    const double linear = d * weights.fraction[i] + (1 - weights.fraction[i]) * c;
    // The product is negative only strictly between c and d. With c = 2, d = 4 and byFour = 5 it
    // is 3 × 1, so the linear value is taken, which is 2.5 for a fraction of 0.25.
    const double shorter = (byFour - c) * (byFour - d) < 0 ? byFour : linear;
    out[i] = (bySix - c) * (bySix - d) < 0 ? bySix : shorter;
  }
}

}  // namespace

ALSO_FOR_AVX2 bool InterpolateSamples(const double* pixel, std::ptrdiff_t stride, const PositionsInRow& positions,
                                      double* out) {
  WeightsInRow across, down;
  FindWeights(positions.across, across);
  FindWeights(positions.down, down);
  double rows[6][positionCount], missing[positionCount] = {};
  for (std::ptrdiff_t row = 0; row < 6; ++row) {
    // Starts two rows and two columns before `pixel`, so that the third value of position 0 in the
    // third row is `pixel` itself.
    const double* const first = pixel + (row - 2) * stride - 2;
    Convolve(across, first, /*step=*/1, rows[row]);
    // The first and the last columns of all positions together cover every column. 0 × NaN is NaN.
    for (std::size_t i = 0; i < positionCount; ++i) missing[i] += 0 * first[i] + 0 * first[i + 5];
  }
  Convolve(down, rows[0], positionCount, out);
  // A sum of zeros stays 0, while one NaN makes it NaN, which is not equal to 0. An infinite pixel
  // also gives NaN here, so it counts as missing.
  return std::all_of(missing, missing + positionCount, [](double sum) { return sum == 0; });
}

}  // namespace tovi
