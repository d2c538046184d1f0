/*
 * Builds a callable that fills a span with random values of one distribution. MakeRandomValues
 * picks the formula and does the slow preparation once, such as tabulating probabilities; the
 * callable keeps copies of what it needs and can then fill many spans. A value is computed from
 * the generator's numbers at or next to its own index, so it is the same in whichever span it is
 * requested. The parameters' ranges are not checked here.
 */
#include "functions/expression/RandomDistributions.h"

#include <algorithm>
#include <boost/math/distributions/binomial.hpp>
#include <boost/math/distributions/gamma.hpp>
#include <boost/math/distributions/negative_binomial.hpp>
#include <boost/math/distributions/poisson.hpp>
#include <boost/math/interpolators/cardinal_cubic_b_spline.hpp>
#include <cmath>
#include <limits>
#include <numbers>
#include <vector>

namespace tovi {
namespace {

constexpr double lowestInteger = std::numeric_limits<std::int32_t>::min();
constexpr double highestInteger = std::numeric_limits<std::int32_t>::max();

// Limits the value first, so that the result fits a 32-bit integer: -2.7 becomes -2, and 3e9
// becomes 2147483647.
double Truncated(double value) { return std::trunc(std::clamp(value, lowestInteger, highestInteger)); }

// The quantile of a discrete distribution is the smallest integer whose cumulative probability reaches the given one.
namespace policies = boost::math::policies;
using QuantilePolicy =
    policies::policy<policies::discrete_quantile<policies::integer_round_up>, policies::promote_double<false>,
                     policies::domain_error<policies::ignore_error>, policies::overflow_error<policies::ignore_error>,
                     policies::evaluation_error<policies::ignore_error>>;

// Computes each value from one uniform number.
template <class Formula>
RandomValues FromUniform(Formula formula) {
  return [formula](const RandomGenerator& generator, std::uint64_t number, std::span<double> out) {
    for (double& value : out) value = formula(generator.Uniform01(number++));
  };
}

RandomValues Constant(double value) {
  return FromUniform([=](double) { return value; });
}

// The Box-Muller transform (1958) computes two values from two uniform numbers.
RandomValues Normal(double mean, double deviation) {
  return [=](const RandomGenerator& generator, std::uint64_t number, std::span<double> out) {
    for (double& value : out) {
      // Both members of a pair compute the same radius and angle, so a span may start or end in
      // the middle of a pair. Value 7 has index 1 in the pair that starts at 6: it uses the
      // uniform numbers 6 and 7, and the sine.
      const std::uint64_t indexInPair = number++ % 2, firstOfPair = number - 1 - indexInPair;
      const double radius = std::sqrt(-2 * std::log(generator.Uniform01(firstOfPair)));
      const double angle = 2 * std::numbers::pi * generator.Uniform01(firstOfPair + 1);
      value = mean + deviation * (radius * (indexInPair == 0 ? std::cos(angle) : std::sin(angle)));
    }
  };
}

// Computing the quantiles of discrete distributions is slow, so the likely ones are looked up.
template <class Distribution>
RandomValues WholeNumbers(const Distribution& distribution) {
  constexpr double rare = 1e-7, mostEntries = 1 << 14;
  const double first = quantile(distribution, rare), last = quantile(distribution, 1 - rare);
  std::vector<double> reached;  // the cumulative probabilities of first, first + 1 and so on
  // A wider range leaves the table empty, and each value then takes the slow path. This limits the
  // table to 16384 entries.
  if (last - first < mostEntries)
    for (double value = first; value <= last; ++value) reached.push_back(cdf(distribution, value));
  // For a Poisson mean of 1, the table starts with 0.368 and 0.736 for the values 0 and 1, so u =
  // 0.5 finds the second entry and returns 1. Below `rare`, the value may be smaller than `first`,
  // and above the last entry the search would find nothing, so both tails compute the quantile.
  return FromUniform([=](double u) {
    const bool isKnown = u > rare && !reached.empty() && u <= reached.back();
    const double value = isKnown ? first + static_cast<double>(std::ranges::lower_bound(reached, u) - reached.begin())
                                 : quantile(distribution, u);
    return std::min(highestInteger, value);
  });
}

// Computing exact quantiles is slow, too. So a spline interpolates the logarithms of known ones, to ten digits.
RandomValues Gamma(double alpha, double scale) {
  constexpr double end = 16, step = 1.0 / 256;
  // The distribution has scale 1, and the result is multiplied by `scale` at the end.
  const boost::math::gamma_distribution<double, QuantilePolicy> distribution(alpha);
  std::vector<double> known;
  // Even steps in the log odds put many points into both tails. The step is a power of two, so the
  // loop reaches `end` exactly, with 8193 points. Quantiles that underflow to 0 are raised to the
  // smallest normal number, because the logarithm of 0 is infinite.
  for (double logOdds = -end; logOdds <= end; logOdds += step)
    known.push_back(
        std::log(std::max(quantile(distribution, 1 / (1 + std::exp(-logOdds))), std::numeric_limits<double>::min())));
  const boost::math::interpolators::cardinal_cubic_b_spline<double> spline(known.begin(), known.end(), -end, step);
  return FromUniform([=](double u) {
    // The spline only covers log odds between -16 and 16. Values of u within about 1.1e-7 of 0 or
    // 1 lie outside and get the exact quantile.
    const double logOdds = std::log(u / (1 - u));
    return scale * (std::fabs(logOdds) < end ? std::exp(spline(logOdds)) : quantile(distribution, u));
  });
}

}  // namespace

RandomValues MakeRandomValues(toviRandomDistribution distribution, double first, double second) {
  using namespace boost::math;
  switch (distribution) {
    case toviRandomUniform: return FromUniform([=](double u) { return first + u * (second - first); });
    case toviRandomUniformInteger:
      return FromUniform([low = Truncated(first), high = Truncated(second)](double u) {
        // Each integer gets an equal share of the range of u. From 1 to 6, u = 0.5 returns 1 +
        // floor(3) = 4. As u stays below 1, `high` is not exceeded.
        return low + std::floor(u * (high - low + 1));
      });
    case toviRandomNormal: return Normal(first, second);
    // Inverts the cumulative probability, with u in place of 1 - u, which has the same
    // distribution. The logarithm is finite because u is never 0.
    case toviRandomExponential: return FromUniform([=](double u) { return -first * std::log(u); });
    case toviRandomPoisson:
      if (first == 0) return Constant(0);
      return WholeNumbers(poisson_distribution<double, QuantilePolicy>(first));
    case toviRandomGamma: return Gamma(first, second);
    case toviRandomBinomial:
      if (second == 1) return Constant(Truncated(first));
      return WholeNumbers(binomial_distribution<double, QuantilePolicy>(Truncated(first), second));
    case toviRandomGeometric:  // failures before the first success
      // With a probability of 0.5, u = 0.2 gives 2.32 and so 2 failures. A probability of 1
      // divides by minus infinity, which gives 0.
      return FromUniform(
          [=](double u) { return std::min(std::floor(std::log(u) / std::log1p(-first)), highestInteger); });
    case toviRandomNegativeBinomial:
      return WholeNumbers(negative_binomial_distribution<double, QuantilePolicy>(first, second));
    default: break;
  }
  return FromUniform([](double u) { return u; });
}

}  // namespace tovi
