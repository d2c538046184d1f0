// The laws that random cells follow.
#pragma once

#include <cstdint>
#include <functional>
#include <span>

namespace tovi {

// Random numbers that depend on a seed only. Step k hashes the number k, as in Steele, Lea and Flood, "Fast splittable
// pseudorandom number generators" (2014), so any place in the sequence is reached at once.
class RandomGenerator {
 public:
  using RandomGeneratorType = std::uint32_t;  // each type is a family of sequences of its own

  explicit RandomGenerator(std::uint32_t seed = 1, RandomGeneratorType type = 1) noexcept
      : m_key(Mix(std::uint64_t{type} << 32 | seed)) {}

  // The uniform number of a step, never 0 or 1.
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
