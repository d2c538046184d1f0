// The probability distributions of random cells.
#pragma once

#include <cstdint>
#include <functional>
#include <span>

namespace tovi {

// Generates random numbers that only depend on a seed. Step k hashes the number k, as in Steele, Lea and Flood, "Fast
// splittable pseudorandom number generators" (2014), so every position in the sequence can be computed directly.
class RandomGenerator {
 public:
  using RandomGeneratorType = std::uint32_t;  // each type has its own family of sequences

  explicit RandomGenerator(std::uint32_t seed = 1, RandomGeneratorType type = 1) noexcept
      : m_key(Mix(std::uint64_t{type} << 32 | seed)) {}

  // Returns the uniformly distributed number of a step, which is never 0 or 1.
  double Uniform01(std::uint64_t step) const noexcept {
    const std::uint64_t bits = Mix(m_key + (step + 1) * 0x9E3779B97F4A7C15);
    return (static_cast<double>(bits >> 12) + 0.5) * 0x1p-52;
  }

 private:
  static std::uint64_t Mix(std::uint64_t z) noexcept {
    z ^= z >> 30;
    z *= 0xBF58476D1CE4E5B9;
    z ^= z >> 27;
    z *= 0x94D049BB133111EB;
    return z ^ z >> 31;
  }

  std::uint64_t m_key;
};

// Each comment lists the parameters `first` and `second` of MakeRandomValues.
enum toviRandomDistribution : std::int32_t {
  toviRandomUniform01 = 0,
  toviRandomUniform = 1,           // lowest and highest value
  toviRandomUniformInteger = 2,    // lowest and highest integer, both included
  toviRandomNormal = 3,            // mean and standard deviation
  toviRandomExponential = 4,       // mean, not rate
  toviRandomPoisson = 5,           // mean
  toviRandomGamma = 6,             // shape and scale
  toviRandomBinomial = 7,          // number of trials and probability of success
  toviRandomGeometric = 8,         // probability of success; the values count the failures before it
  toviRandomNegativeBinomial = 9,  // successes and their probability; the values count the failures before them
};

// Writes consecutive values of a random sequence. `number` is the index of the first one. Each value only depends on
// the generator and on its index.
using RandomValues = std::function<void(const RandomGenerator&, std::uint64_t number, std::span<double> out)>;

// The parameters are those of the distribution, in its order and within its range; unused ones are ignored. An unknown
// distribution is treated as Uniform01.
RandomValues MakeRandomValues(toviRandomDistribution distribution, double first, double second);

}  // namespace tovi
