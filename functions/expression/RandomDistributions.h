// The laws that random cells follow. A law turns the steps of a generator into values, and can pass over any number of
// them, so that a read starts anywhere in the sequence and gets the values that a read from its start would get there.
#pragma once

#include <memory>
#include <span>

#include "platform/runtime/RandomGenerator.h"

namespace tovi {

// All state is in the generator: reads share a distribution, and each has its own generator.
struct IRandomDistribution {
  virtual ~IRandomDistribution() = default;
  virtual void Draw(RandomGenerator& generator, std::span<double> out) const = 0;  // the next values
  // As if so many values had been drawn. Most laws take one step for each.
  virtual void Skip(RandomGenerator& generator, std::uint64_t count) const { generator.Discard(count); }
};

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

// Both parameters are those of the law, in its order; what it does not have is ignored. An unknown law is Uniform01.
std::unique_ptr<const IRandomDistribution> MakeDistribution(toviRandomDistribution law, double first, double second);

}  // namespace tovi
