#include "functions/expression/RandomDistributions.h"

#include "platform/host/pixels/Store.h"
#include "platform/runtime/RandomLaws.h"

namespace tovi {
namespace randdist {
namespace {

std::int32_t Truncated(double value) { return StoreValue<std::int32_t>(value, Store::TruncateClamp); }

// A law states how one value is drawn; the loop over a run of cells then calls no virtual function.
template <class Law>
struct Distribution : IRandomDistribution {
  void Draw(RandomGenerator& generator, std::span<double> out) const final {
    for (double& value : out) value = static_cast<const Law*>(this)->Next(generator);
  }
};

struct Uniform01 final : Distribution<Uniform01> {
  double Next(RandomGenerator& generator) const { return generator.Uniform01(); }
};

struct Uniform final : Distribution<Uniform> {
  Uniform(double first, double second) : minimum(first), maximum(second) {}
  double Next(RandomGenerator& generator) const { return generator.Uniform(minimum, maximum); }
  double minimum, maximum;
};

struct UniformInteger final : Distribution<UniformInteger> {
  UniformInteger(double first, double second) : minimum(Truncated(first)), maximum(Truncated(second)) {}
  double Next(RandomGenerator& generator) const { return generator.Integer(minimum, maximum); }
  std::int32_t minimum, maximum;
};

struct Normal final : Distribution<Normal> {
  Normal(double first, double second) : mean(first), deviation(second) {}
  double Next(RandomGenerator& generator) const { return generator.Normal(mean, deviation); }

  // A pending value costs no step, each pair after it costs two, and a single one at the end leaves its partner
  // pending.
  void Skip(RandomGenerator& generator, std::uint64_t count) const override {
    if (count > 0 && generator.HasPendingNormal()) {
      Next(generator);
      --count;
    }
    generator.Discard(count / 2 * 2);
    if (count % 2 == 1) Next(generator);
  }
  double mean, deviation;
};

struct Exponential final : Distribution<Exponential> {
  explicit Exponential(double first) : mean(first) {}
  double Next(RandomGenerator& generator) const { return generator.Exponential(mean); }
  double mean;
};

// Poisson, binomial and negative binomial numbers.
struct WholeNumbers final : Distribution<WholeNumbers> {
  explicit WholeNumbers(WholeNumberLaw numbers) : law(std::move(numbers)) {}
  double Next(RandomGenerator& generator) const { return law.Quantile(generator.Uniform01()); }
  WholeNumberLaw law;
};

struct Gamma final : Distribution<Gamma> {
  Gamma(double alpha, double beta) : law(alpha, beta) {}
  double Next(RandomGenerator& generator) const { return law.Quantile(generator.Uniform01()); }
  GammaLaw law;
};

struct Geometric final : Distribution<Geometric> {
  explicit Geometric(double first) : probability(first) {}
  double Next(RandomGenerator& generator) const { return generator.Geometric(probability); }
  double probability;
};

}  // namespace
}  // namespace randdist

std::unique_ptr<const IRandomDistribution> MakeDistribution(toviRandomDistribution law, double first, double second) {
  using namespace randdist;
  switch (law) {
    case toviRandomUniform:
      if (first == 0 && second == 1) break;
      return std::make_unique<Uniform>(first, second);
    case toviRandomUniformInteger: return std::make_unique<UniformInteger>(first, second);
    case toviRandomNormal: return std::make_unique<Normal>(first, second);
    case toviRandomExponential: return std::make_unique<Exponential>(first);
    case toviRandomPoisson: return std::make_unique<WholeNumbers>(WholeNumberLaw::Poisson(first));
    case toviRandomGamma: return std::make_unique<Gamma>(first, second);
    case toviRandomBinomial: return std::make_unique<WholeNumbers>(WholeNumberLaw::Binomial(Truncated(first), second));
    case toviRandomGeometric: return std::make_unique<Geometric>(first);
    case toviRandomNegativeBinomial:
      return std::make_unique<WholeNumbers>(WholeNumberLaw::NegativeBinomial(first, second));
    default: break;
  }
  return std::make_unique<Uniform01>();
}

}  // namespace tovi
