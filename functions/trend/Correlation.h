// Correlation of two series of values.
#pragma once

#include <cstdint>
#include <limits>
#include <span>
#include <vector>

namespace tovi {

enum toviCorrelationMethod : std::int32_t { toviPearson, toviKendall, toviSpearman };

// Pairs of values, one of each series, in the order of the series.
struct SeriesPairs {
  std::span<const double> x, y;  // of one length

  std::size_t Count() const { return x.size(); }
};
// Pairs each value of the first series with the value `lag` positions later in the second. Leaves out values without a
// partner.
SeriesPairs PairsAtLag(std::span<const double> first, std::span<const double> second, std::int32_t lag);

struct Correlation {
  // From -1 to 1. NaN if there is none, or if a series is constant, except for Kendall's method.
  double coefficient = std::numeric_limits<double>::quiet_NaN();
  std::size_t pairs = 0;
  double deviationsFromZero = 0;  // only for Kendall: the score divided by its standard deviation
};

// Contains working memory, so each thread needs its own.
class Correlator {
 public:
  explicit Correlator(toviCorrelationMethod method) : m_method(method) {}

  // Returns the pairs without NaN. They are valid until the next call.
  SeriesPairs WithoutGaps(const SeriesPairs& pairs);
  // The pairs must not contain NaN.
  Correlation Correlate(const SeriesPairs& pairs);
  // Returns the p-value: how probable a coefficient at least that far from 0 is if the series are independent. NaN if
  // there is no coefficient.
  double Probability(const Correlation& correlation) const;

 private:
  struct Point {
    double x, y;
    auto operator<=>(const Point&) const = default;
  };

  Correlation Kendall(const SeriesPairs& pairs);
  double Spearman(const SeriesPairs& pairs);
  void Rank(std::span<const double> values, std::vector<double>& ranks);

  toviCorrelationMethod m_method;
  std::vector<Point> m_points, m_merged;
  std::vector<std::size_t> m_order;
  std::vector<double> m_x, m_y, m_ranksOfX, m_ranksOfY;
};

}  // namespace tovi
