#include "functions/trend/Correlation.h"

#include <cmath>
#include <numeric>

#include "functions/trend/CountingSort.h"
#include "platform/toolkit/numerics/Probabilities.h"

namespace tovi {
namespace {

constexpr double undefined = std::numeric_limits<double>::quiet_NaN();

bool HasOneValue(std::span<const double> values) {
  return std::ranges::adjacent_find(values, std::not_equal_to()) == values.end();
}

double Mean(std::span<const double> values) {
  return std::accumulate(values.begin(), values.end(), 0.0) / static_cast<double>(values.size());
}

double Pearson(const SeriesPairs& pairs) {
  // The mean of equal values may differ from them by rounding errors, which would correlate.
  if (HasOneValue(pairs.x) || HasOneValue(pairs.y)) return undefined;
  const double meanX = Mean(pairs.x), meanY = Mean(pairs.y);
  double covariance = 0, varianceX = 0, varianceY = 0;  // multiplied by the number of pairs
  for (std::size_t i = 0; i < pairs.Count(); ++i) {
    const double x = pairs.x[i] - meanX, y = pairs.y[i] - meanY;
    covariance += y * x;
    varianceX += x * x;
    varianceY += y * y;
  }
  const double scale = std::sqrt(varianceX * varianceY);
  return scale > 0 && std::isfinite(scale) ? std::clamp(covariance / scale, -1.0, 1.0) : undefined;
}

// Numbers of pairs and triples of equal values.
struct Ties {
  std::int64_t pairs = 0;
  double triples = 0;  // each counts six times, once in every order

  // Counts the pairs and triples of a value with the equal ones before it.
  void AddValue(std::int64_t equalBefore) {
    pairs += equalBefore;
    triples += 3.0 * static_cast<double>(equalBefore) * static_cast<double>(equalBefore - 1);
  }
};

template <class Points, class Equal>
Ties CountTies(const Points& sorted, const Equal& isEqual) {
  Ties ties;
  std::int64_t run = 0;
  for (std::size_t i = 1; i < sorted.size(); ++i) {
    run = isEqual(sorted[i - 1], sorted[i]) ? run + 1 : 0;
    ties.AddValue(run);
  }
  return ties;
}

// Returns the variance of Kendall's score (rising pairs minus falling ones) if the series are independent: M. G.
// Kendall, "Rank Correlation Methods", 1970. `all` are the ties of a constant series.
double VarianceOfScore(const Ties& all, const Ties& x, const Ties& y) {
  const auto pairs = static_cast<double>(all.pairs);
  const double ofPairs = static_cast<double>(all.pairs - x.pairs) * static_cast<double>(all.pairs - y.pairs) / pairs;
  if (all.triples == 0) return ofPairs;
  return ofPairs + (all.triples - x.triples) * (all.triples - y.triples) / (9 * all.triples);
}

}  // namespace

SeriesPairs PairsAtLag(std::span<const double> first, std::span<const double> second, std::int32_t lag) {
  const auto rest = [](std::span<const double> values, std::int64_t from) {
    return values.subspan(std::min(values.size(), static_cast<std::size_t>(std::max<std::int64_t>(from, 0))));
  };
  const std::span<const double> x = rest(first, -std::int64_t{lag}), y = rest(second, lag);
  const std::size_t count = std::min(x.size(), y.size());
  return {x.first(count), y.first(count)};
}

SeriesPairs Correlator::WithoutGaps(const SeriesPairs& pairs) {
  const auto isMissing = [](double value) { return value != value; };
  if (std::ranges::none_of(pairs.x, isMissing) && std::ranges::none_of(pairs.y, isMissing)) return pairs;
  m_x.clear();
  m_y.clear();
  for (std::size_t i = 0; i < pairs.Count(); ++i)
    if (!isMissing(pairs.x[i]) && !isMissing(pairs.y[i])) {
      m_x.push_back(pairs.x[i]);
      m_y.push_back(pairs.y[i]);
    }
  return {m_x, m_y};
}

Correlation Correlator::Correlate(const SeriesPairs& pairs) {
  if (pairs.Count() < 2) return {};
  if (m_method != toviPearson && m_method != toviSpearman) return Kendall(pairs);  // also for unknown methods
  return {.coefficient = m_method == toviPearson ? Pearson(pairs) : Spearman(pairs), .pairs = pairs.Count()};
}

// Kendall's tau-a: the concordant pairs minus the discordant ones, as a share of all.
Correlation Correlator::Kendall(const SeriesPairs& pairs) {
  m_points.resize(pairs.Count());
  for (std::size_t i = 0; i < pairs.Count(); ++i) m_points[i] = {pairs.x[i], pairs.y[i]};
  std::ranges::sort(m_points, [](const Point& a, const Point& b) { return a.x != b.x ? a.x < b.x : a.y < b.y; });
  const auto alwaysEqual = [](const Point&, const Point&) { return true; };
  const Ties all = CountTies(m_points, alwaysEqual),
             ofX = CountTies(m_points, [](const Point&a, const Point&b) { return a.x == b.x; }),
             ofBoth = CountTies(m_points, [](const Point&a, const Point&b) { return a == b; });
  const std::int64_t falling =
      SortAndCountSwaps(std::span(m_points), m_merged, [](const Point& a, const Point& b) { return a.y < b.y; });
  const Ties ofY = CountTies(m_points, [](const Point& a, const Point& b) { return a.y == b.y; });
  const auto score = static_cast<double>(all.pairs - ofX.pairs - ofY.pairs + ofBoth.pairs - 2 * falling);
  return {.coefficient = score / static_cast<double>(all.pairs),
          .pairs = pairs.Count(),
          .deviationsFromZero = score == 0 ? 0 : score / std::sqrt(VarianceOfScore(all, ofX, ofY))};
}

// Equal values get the mean of their ranks.
double Correlator::Spearman(const SeriesPairs& pairs) {
  Rank(pairs.x, m_ranksOfX);
  Rank(pairs.y, m_ranksOfY);
  return Pearson({m_ranksOfX, m_ranksOfY});
}

void Correlator::Rank(std::span<const double> values, std::vector<double>& ranks) {
  m_order.resize(values.size());
  ranks.resize(values.size());
  std::iota(m_order.begin(), m_order.end(), std::size_t{0});
  std::ranges::sort(m_order, {}, [&](std::size_t i) { return values[i]; });
  for (std::size_t first = 0, end = 0; first < m_order.size(); first = end) {
    while (end < m_order.size() && values[m_order[end]] == values[m_order[first]]) ++end;
    const double rank = 0.5 * static_cast<double>(first + end + 1);  // the mean of first + 1 to end
    for (std::size_t i = first; i < end; ++i) ranks[m_order[i]] = rank;
  }
}

double Correlator::Probability(const Correlation& correlation) const {
  const double coefficient = correlation.coefficient;
  if (std::isnan(coefficient)) return undefined;
  if (m_method != toviPearson && m_method != toviSpearman) return BothTailsOfNormal(correlation.deviationsFromZero);
  if (correlation.pairs <= 2) return 1;  // two points always lie on a line, so they say nothing
  const double square = coefficient * coefficient, freedom = static_cast<double>(correlation.pairs - 2);
  return square < 1 ? BothTailsOfStudent(coefficient * std::sqrt(freedom / (1 - square)), freedom) : 0;
}

}  // namespace tovi
