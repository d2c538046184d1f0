// Linear combinations of bands.
#pragma once

#include "platform/pelmora/loops/Maps.h"

namespace tovi {

// Adds value · weight to each sum.
void AddProducts(const double* values, double weight, double* sums, std::int64_t count);

// Computes the sum of value · weight for each pixel of the run. The first weight belongs to the input `firstInput`.
void WeightedSum(const Run<double>& run, std::int32_t firstInput, std::span<const double> weights, double* sums);

}  // namespace tovi
