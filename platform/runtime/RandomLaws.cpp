/*
 * Prepares laws in their constructors so that Quantile rarely needs the slow Boost functions.
 * WholeNumberLaw tabulates the distribution function and an index into it; GammaLaw lays
 * polynomials between exact quantiles. Both leave the extreme tails to the exact computation, and
 * use it throughout if the preparation does not succeed. Quantile only reads what the constructor
 * built, which is why threads can share a law.
 */
#include "platform/runtime/RandomLaws.h"

#include <algorithm>
#include <bit>
#include <boost/math/distributions/binomial.hpp>
#include <boost/math/distributions/gamma.hpp>
#include <boost/math/distributions/negative_binomial.hpp>
#include <boost/math/distributions/poisson.hpp>
#include <cmath>
#include <limits>

namespace tovi {
namespace {

constexpr double rare = 1e-7;  // what is rarer than this is computed when it comes up

// Rules makes Boost return NaN or infinity instead of throwing, and converting those directly to
// an integer would be undefined.
std::int32_t WholeNumber(double value) {
  if (std::isnan(value)) return 0;
  constexpr double low = std::numeric_limits<std::int32_t>::min(), high = std::numeric_limits<std::int32_t>::max();
  return static_cast<std::int32_t>(std::clamp(value, low, high));
}

// The quantile of a law of whole numbers is the smallest one whose distribution function reaches the probability.
namespace policies = boost::math::policies;
using Rules =
    policies::policy<policies::discrete_quantile<policies::integer_round_up>,
                     policies::domain_error<policies::ignore_error>, policies::overflow_error<policies::ignore_error>,
                     policies::evaluation_error<policies::ignore_error>>;

}  // namespace

// ---- whole numbers

template <class Law>
WholeNumberLaw::WholeNumberLaw(const Law& law) : m_quantile([law](double p) { return quantile(law, p); }) {
  Tabulate([&](double value) { return cdf(law, value); });
}

void WholeNumberLaw::Tabulate(const Function& distribution) {
  constexpr double most = 1 << 14;
  const double first = m_quantile(rare), last = m_quantile(1 - rare);
  // Written as a negation so that NaN is rejected too. The table then stays empty, and Quantile
  // asks m_quantile each time.
  if (!(last - first < most && last < std::numeric_limits<std::int32_t>::max())) return;
  m_first = WholeNumber(first);
  m_below = first > 0 ? distribution(first - 1) : 0;
  for (double value = first; value <= last; ++value) m_reached.push_back(distribution(value));
  // A power of two makes the bounds of the parts exact in floating point, so the part found for a
  // probability never begins above it. Ten trials with probability 0.5 give 11 entries and 32
  // parts.
  m_starts.resize(std::bit_ceil(2 * m_reached.size()));
  std::size_t at = 0;
  for (std::size_t part = 0; part < m_starts.size(); ++part) {
    const double begin = static_cast<double>(part) / static_cast<double>(m_starts.size());
    while (at + 1 < m_reached.size() && m_reached[at] < begin) ++at;
    m_starts[part] = static_cast<std::int32_t>(at);
  }
}

std::int32_t WholeNumberLaw::Quantile(double probability) const {
  // Past this check the last entry reaches the probability, so the search below ends inside the
  // table.
  if (m_reached.empty() || probability <= m_below || probability > m_reached.back())
    return m_quantile ? WholeNumber(m_quantile(probability)) : m_first;
  const auto part = static_cast<std::size_t>(probability * static_cast<double>(m_starts.size()));
  // The limit matters for probability 1, which would give a part beyond the last. With the 32
  // parts above, 0.4 falls in part 12, which starts at entry 4; that reaches only 0.377, so the
  // answer is entry 5.
  auto at = static_cast<std::size_t>(m_starts[std::min(part, m_starts.size() - 1)]);
  while (m_reached[at] < probability) ++at;
  return m_first + static_cast<std::int32_t>(at);
}

WholeNumberLaw WholeNumberLaw::Poisson(double mean) {
  if (!(mean > 0)) return WholeNumberLaw(0);
  return WholeNumberLaw(boost::math::poisson_distribution<double, Rules>(mean));
}

WholeNumberLaw WholeNumberLaw::Binomial(std::int32_t trials, double probability) {
  if (!(trials > 0 && probability > 0 && probability <= 1)) return WholeNumberLaw(0);
  if (probability == 1) return WholeNumberLaw(trials);
  return WholeNumberLaw(boost::math::binomial_distribution<double, Rules>(trials, probability));
}

WholeNumberLaw WholeNumberLaw::NegativeBinomial(double r, double probability) {
  if (!(r > 0 && probability > 0 && probability < 1)) return WholeNumberLaw(0);
  return WholeNumberLaw(boost::math::negative_binomial_distribution<double, Rules>(r, probability));
}

// ---- gamma

GammaLaw::GammaLaw(double alpha, double scale) : m_alpha(alpha), m_scale(scale) {
  // A scale of NaN marks a law that is not allowed. For alpha 1 Quantile has a formula and needs
  // no pieces. If Connect gives up, the pieces laid so far are removed, since they would cover
  // only part of the range.
  constexpr int deepest = 40;
  if (!(alpha > 0 && scale > 0)) m_scale = std::numeric_limits<double>::quiet_NaN();
  else if (alpha != 1 && !Connect(NodeAt(rare), NodeAt(1 - rare), deepest)) m_pieces.clear();
}

double GammaLaw::Exact(double probability) const {
  return quantile(boost::math::gamma_distribution<double, Rules>(m_alpha), probability);
}

GammaLaw::Node GammaLaw::NodeAt(double probability) const {
  const double value = Exact(probability);
  const double density = pdf(boost::math::gamma_distribution<double, Rules>(m_alpha), value);
  // The slope of a quantile is 1 / density. Differentiating again, with the density's relative
  // slope (alpha - 1) / value - 1, gives the bend.
  return {probability, value, 1 / density, (1 - (m_alpha - 1) / value) / (density * density)};
}

double GammaLaw::Piece::At(double probability) const {
  const double t = (probability - begin) / width;
  const auto& c = coefficients;
  return c[0] + t * (c[1] + t * (c[2] + t * (c[3] + t * (c[4] + t * c[5]))));
}

// Lays a polynomial of fifth degree from one node to the other, or several where one is not exact enough.
bool GammaLaw::Connect(const Node& left, const Node& right, int depth) {
  constexpr std::size_t most = 1 << 13;
  constexpr double tolerance = 1e-11;
  if (depth == 0 || m_pieces.size() >= most || !(left.value > 0)) return false;
  const double width = right.probability - left.probability;
  const double slope = width * left.slope, bend = width * width * left.bend;
  // What the first three coefficients miss at the right node in value, slope and bend; the last
  // three make up for it, so neighbouring pieces join smoothly.
  const double rise = right.value - left.value - slope - bend / 2;
  const double turn = width * right.slope - slope - bend, change = width * width * right.bend - bend;
  const Piece piece{left.probability,
                    width,
                    {left.value, slope, bend / 2, 10 * rise - 4 * turn + change / 2, -15 * rise + 7 * turn - change,
                     6 * rise - 3 * turn + change / 2}};
  // The error is tested at the middle only, relative to the exact value there.
  const Node middle = NodeAt(left.probability + width / 2);
  if (std::fabs(piece.At(middle.probability) - middle.value) <= tolerance * middle.value) {
    m_pieces.push_back(piece);
    return true;
  }
  // The left half comes first, which keeps the pieces sorted by `begin`, as the search in Quantile
  // requires.
  return Connect(left, middle, depth - 1) && Connect(middle, right, depth - 1);
}

double GammaLaw::Quantile(double probability) const {
  if (std::isnan(m_scale)) return m_scale;
  if (m_alpha == 1) return -m_scale * std::log1p(-probability);
  if (m_pieces.empty() || probability <= rare || probability >= 1 - rare) return m_scale * Exact(probability);
  // The first piece begins at `rare` and the probability is above that, so there is a piece before
  // `next`, and it contains the probability.
  const auto next = std::ranges::upper_bound(m_pieces, probability, {}, &Piece::begin);
  return m_scale * std::prev(next)->At(probability);
}

}  // namespace tovi
