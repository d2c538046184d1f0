// Wider pixel types, or warnings, for results that do not fit the function's own pixel type.
#pragma once

#include "platform/toolkit/inputs/Input.h"

namespace tovi {

class Binding;
class BoundArguments;

// The advice replaces the usual one if another type is not the remedy, like "float(A) / B keeps their fractions."
void WarnOfLostFractions(const BoundArguments& binding, TextView advice = {});

// Call this after Describe. If the output has an integer type that cannot hold results in this range, takes a wider
// type or warns.
void WarnOfClippedResults(const Binding& binding, PixelRange results);

// Returns the range of the sum of such pixels, each multiplied by one of the weights.
PixelRange RangeOfSums(std::span<const double> weights, rstPixelType pixels);

inline constexpr std::size_t manyNumbers = 1000;  // assumed if it is unknown how many values are added
// Calls WarnOfClippedResults with the range of the sum of `count` values of the inputs' type. Call this after Describe.
void WarnOfLimitedSums(const Binding& binding, rstPixelType ofInputs, std::size_t count = manyNumbers);

}  // namespace tovi
