/*
 * Computes each random number from a key and a step counter alone, so Discard only has to add to
 * the counter. Initialize must set the key before numbers are drawn; the laws then transform what
 * Uniform01 returns.
 */
#include "platform/runtime/RandomGenerator.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

namespace tovi {
namespace {

constexpr double notANumber = std::numeric_limits<double>::quiet_NaN();

// Each operation can be undone, so different inputs give different results, and each pair of type
// and seed gets its own key.
std::uint64_t Mix(std::uint64_t z) noexcept {
  z ^= z >> 30;
  z *= 0xBF58476D1CE4E5B9;
  z ^= z >> 27;
  z *= 0x94D049BB133111EB;
  return z ^ z >> 31;
}

std::int32_t Whole(double value) noexcept {
  if (std::isnan(value)) return 0;
  constexpr double low = std::numeric_limits<std::int32_t>::min(), high = std::numeric_limits<std::int32_t>::max();
  return static_cast<std::int32_t>(std::clamp(value, low, high));
}

}  // namespace

void RandomGenerator::Initialize(RandomGeneratorType type, std::uint32_t seed) noexcept {
  m_key = Mix(std::uint64_t{type} << 32 | seed);
  m_step = 0;
  m_hasPending = false;
}

double RandomGenerator::Uniform01() noexcept {
  const std::uint64_t bits = Mix(m_key + ++m_step * 0x9E3779B97F4A7C15);
  // Keeps 52 bits and adds a half, so results run from 2^-53 to 1 - 2^-53 and their logarithm is
  // finite.
  return (static_cast<double>(bits >> 12) + 0.5) * 0x1p-52;
}

double RandomGenerator::Uniform(double low, double high) noexcept {
  const double u = Uniform01();
  return low <= high ? low + u * (high - low) : notANumber;
}

std::int32_t RandomGenerator::Integer(std::int32_t low, std::int32_t high) noexcept {
  // Drawn before the range is checked, so bad parameters take a step too.
  const double u = Uniform01();
  return low <= high ? Whole(low + std::floor(u * (static_cast<double>(high) - low + 1))) : 0;
}

double RandomGenerator::Normal(double mean, double deviation) noexcept {
  double standard = m_pending;
  if (!m_hasPending) {
    const double radius = std::sqrt(-2 * std::log(Uniform01())), angle = 2 * std::numbers::pi * Uniform01();
    standard = radius * std::cos(angle);
    m_pending = radius * std::sin(angle);
  }
  // The stored number is unscaled, so the second call may use another mean and deviation.
  m_hasPending = !m_hasPending;
  return deviation >= 0 ? mean + deviation * standard : notANumber;
}

double RandomGenerator::Exponential(double mean) noexcept {
  const double u = Uniform01();
  return mean >= 0 ? -mean * std::log(u) : notANumber;
}

std::int32_t RandomGenerator::Geometric(double probability) noexcept {
  const double u = Uniform01();
  return probability > 0 && probability <= 1 ? Whole(std::floor(std::log(u) / std::log1p(-probability))) : 0;
}

}  // namespace tovi
