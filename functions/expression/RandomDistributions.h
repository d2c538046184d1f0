// The laws that random cells follow.
#pragma once

#include <functional>
#include <span>

#include "platform/runtime/RandomGenerator.h"

namespace tovi {

enum toviRandomDistribution : std::int32_t {
  toviRandomUniform01 = 0,
  toviRandomUniform = 1,
  toviRandomUniformInteger = 2,
  toviRandomNormal = 3,
  toviRandomExponential = 4,
  toviRandomPoisson = 5,
  toviRandomGamma = 6,
  toviRandomBinomial = 7,
  toviRandomGeometric = 8,
  toviRandomNegativeBinomial = 9,
};

// Gives the values of a sequence from this number on. They depend on the generator and their number only.
using RandomValues = std::function<void(const RandomGenerator&, std::uint64_t number, std::span<double> out)>;

// Both parameters are those of the law, in its order and within its range; what it does not have is ignored. An unknown
// law is Uniform01.
RandomValues ValuesOfLaw(toviRandomDistribution law, double first, double second);

}  // namespace tovi
