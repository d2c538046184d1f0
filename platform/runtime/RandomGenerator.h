// Random numbers that depend on a seed only, from a sequence in which any place is reached at once. Step k hashes the
// number k, as in Steele, Lea and Flood, "Fast splittable pseudorandom number generators" (2014).
#pragma once

#include <cstdint>

namespace tovi {

// The operations draw one number each; RandomLaws.h has laws whose numbers take more than a formula. Parameters outside
// a law's range give NaN, or 0 where integers are drawn.
class RandomGenerator {
 public:
  using RandomGeneratorType = std::uint32_t;  // each type is a family of sequences of its own

  explicit RandomGenerator(std::uint32_t seed = 1, RandomGeneratorType type = 1) noexcept { Initialize(type, seed); }
  void Initialize(RandomGeneratorType type, std::uint32_t seed) noexcept;
  // Passes over so many steps. A normal number that is pending stays.
  void Discard(std::uint64_t steps) noexcept { m_step += steps; }

  // Each of these takes one step.
  double Uniform01() noexcept;  // never 0 or 1
  double Uniform(double low, double high) noexcept;
  std::int32_t Integer(std::int32_t low, std::int32_t high) noexcept;  // both included
  double Exponential(double mean) noexcept;
  std::int32_t Geometric(double probability) noexcept;  // failures before the first success

  // Normal numbers come in pairs (Box and Muller, 1958): the first takes two steps, the second is pending and takes
  // none.
  double Normal(double mean, double deviation) noexcept;
  bool HasPendingNormal() const noexcept { return m_hasPending; }

 private:
  std::uint64_t m_key = 0, m_step = 0;
  double m_pending = 0;  // of mean 0 and deviation 1
  bool m_hasPending = false;
};

}  // namespace tovi
