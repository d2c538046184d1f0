/*
 * Computes weighted sums of input bands over a run of pixels, adding one whole band at a time to
 * the sums.
 */
#include "functions/bands/WeightedSum.h"

namespace tovi {

ALSO_FOR_AVX2 void AddProducts(const double* __restrict values, double weight, double* __restrict sums,
                               std::int64_t count) {
  for (std::int64_t i = 0; i < count; ++i) sums[i] += values[i] * weight;
}

// Weights 2 and 3 with firstInput 1 give 2 · input 1 + 3 · input 2.
void WeightedSum(const Run<double>& run, std::int32_t firstInput, std::span<const double> weights, double* sums) {
  std::fill_n(sums, run.count, 0.0);
  std::int32_t input = firstInput;
  for (const double weight : weights) AddProducts(run.In(input++), weight, sums, run.count);
}

}  // namespace tovi
