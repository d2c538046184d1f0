// Laws whose random numbers are found by their quantiles: the number that belongs to a uniform one. A law is prepared
// once, and then answers nearly as fast as a formula; threads share it.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

namespace tovi {

// The values that matter stand in a table: Chen and Asau, "On generating random variates from an empirical
// distribution" (1974). Parameters that a law does not allow give 0 always.
class WholeNumberLaw {
 public:
  static WholeNumberLaw Poisson(double mean);
  static WholeNumberLaw Binomial(std::int32_t trials, double probability);
  static WholeNumberLaw NegativeBinomial(double r, double probability);  // failures before success r

  // The smallest number that the law stays at or below with this probability.
  std::int32_t Quantile(double probability) const;

 private:
  using Function = std::function<double(double)>;
  explicit WholeNumberLaw(std::int32_t always) : m_first(always) {}
  template <class Law>
  explicit WholeNumberLaw(const Law& law);
  void Tabulate(const Function& distribution);

  Function m_quantile;  // exact and slow, for what the table leaves out; without it the law has one value
  std::int32_t m_first = 0;
  double m_below = 0;                  // the probability of all numbers before the first
  std::vector<double> m_reached;       // the distribution function from the first number on
  std::vector<std::int32_t> m_starts;  // for each equal part of the probabilities, where in the table it begins
};

// Polynomials run between exact quantiles, so that ten digits are right: Hörmann and Leydold, "Continuous random
// variate generation by fast numerical inversion" (2003).
class GammaLaw {
 public:
  explicit GammaLaw(double alpha, double scale = 1);  // NaN always when one of them is not above 0
  double Quantile(double probability) const;

 private:
  struct Node {  // a quantile with its first two derivatives
    double probability, value, slope, bend;
  };
  struct Piece {
    double begin, width;  // in probability
    double coefficients[6];
    double At(double probability) const;
  };
  double Exact(double probability) const;  // of scale 1
  Node NodeAt(double probability) const;
  bool Connect(const Node& left, const Node& right, int depth);

  double m_alpha, m_scale;
  std::vector<Piece> m_pieces;  // none: the law is too steep for them
};

}  // namespace tovi
