// Linear combinations of bands.
#pragma once

#include "platform/toolkit/loops/Maps.h"

namespace tovi {

// Adds value · weight to each sum.
ALSO_FOR_AVX2 inline void AddProducts(const double* __restrict values, double weight, double* __restrict sums,
                                      std::int64_t count) {
  for (std::int64_t i = 0; i < count; ++i) sums[i] += values[i] * weight;
}

// Computes the sum of value · weight for each pixel of the run. The first weight belongs to the input `firstInput`.
inline void WeightedSum(const Run<double>& run, std::int32_t firstInput, std::span<const double> weights,
                        double* sums) {
  std::fill_n(sums, run.count, 0.0);
  std::int32_t input = firstInput;
  for (const double weight : weights) AddProducts(run.In(input++), weight, sums, run.count);
}

}  // namespace tovi
