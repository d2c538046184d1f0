#include "functions/radar/SampleInterpolation.h"

#include "platform/host/pixels/PixelRows.h"

namespace tovi {
namespace {

constexpr std::size_t placesAtOnce = PlacesInRow::most;

// CubicWeights of many places.
struct WeightsInRow {
  double way[placesAtOnce], six[6][placesAtOnce], four[4][placesAtOnce];
};

FOR_WIDE_VECTORS void FindWeights(const double* ways, WeightsInRow& out) {
  for (std::size_t i = 0; i < placesAtOnce; ++i) {
    const CubicWeights weights(ways[i]);
    out.way[i] = ways[i];
    for (std::size_t k = 0; k < 6; ++k) out.six[k][i] = weights.six[k];
    for (std::size_t k = 0; k < 4; ++k) out.four[k][i] = weights.four[k];
  }
}

// CubicConvolution6 without branches. The six values of a place are `step` apart.
FOR_WIDE_VECTORS void Convolve(const WeightsInRow& weights, const double* values, std::size_t step,
                               double* __restrict out) {
  const double(&w)[6][placesAtOnce] = weights.six;
  const double(&v)[4][placesAtOnce] = weights.four;
  for (std::size_t i = 0; i < placesAtOnce; ++i) {
    const double* const s = values + i;
    const double a = s[0], b = s[step], c = s[2 * step], d = s[3 * step], e = s[4 * step], f = s[5 * step];
    const double bySix = w[0][i] * a + w[1][i] * b + w[2][i] * c + w[3][i] * d + w[4][i] * e + w[5][i] * f;
    const double byFour = v[0][i] * b + v[1][i] * c + v[2][i] * d + v[3][i] * e;
    const double straight = d * weights.way[i] + (1 - weights.way[i]) * c;
    const double shorter = (byFour - c) * (byFour - d) < 0 ? byFour : straight;
    out[i] = (bySix - c) * (bySix - d) < 0 ? bySix : shorter;
  }
}

}  // namespace

FOR_WIDE_VECTORS bool InterpolateSamples(const double* pixel, std::ptrdiff_t stride, const PlacesInRow& places,
                                         double* out) {
  WeightsInRow across, down;
  FindWeights(places.across, across);
  FindWeights(places.down, down);
  double rows[6][placesAtOnce], missing[placesAtOnce] = {};
  for (std::ptrdiff_t row = 0; row < 6; ++row) {
    const double* const first = pixel + (row - 2) * stride - 2;
    Convolve(across, first, 1, rows[row]);
    // The first and the last column of each place together cover all columns. 0 × NaN is NaN.
    for (std::size_t i = 0; i < placesAtOnce; ++i) missing[i] += 0 * first[i] + 0 * first[i + 5];
  }
  Convolve(down, rows[0], placesAtOnce, out);
  return std::all_of(missing, missing + placesAtOnce, [](double sum) { return sum == 0; });
}

}  // namespace tovi
