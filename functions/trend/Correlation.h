// How strongly two series of values go together.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace tovi {

enum toviCorrelationMethod : std::int32_t { toviPearson, toviKendall, toviSpearman };

// Pairs of values, one of each series, in the order of the series.
struct SeriesPairs {
  std::span<const double> x, y;  // of one length

  std::size_t Count() const { return x.size(); }
};
// Each value of the first series with the one that comes `lag` places later in the second; those without one are left
// out.
SeriesPairs PairsAtLag(std::span<const double> first, std::span<const double> second, std::int32_t lag);

// Keeps the room that it works in, so each thread has its own.
class Correlator {
 public:
  explicit Correlator(toviCorrelationMethod method) : m_method(method) {}

  // Those of which both values are there. They live until the next call.
  SeriesPairs WithoutGaps(const SeriesPairs& pairs);
  // From -1 to 1, for at least two pairs without NaN. It is NaN where there is none: when a series has one value
  // throughout, unless by Kendall.
  double Coefficient(const SeriesPairs& pairs);
  // How probable a coefficient at least that far from 0 is among so many pairs that have nothing to do with each other.
  // NaN for none.
  double Probability(double coefficient, std::size_t pairs) const;

 private:
  struct Point {
    double x, y;
    auto operator<=>(const Point&) const = default;
  };

  double Kendall(const SeriesPairs& pairs);
  double Spearman(const SeriesPairs& pairs);
  void Rank(std::span<const double> values, std::vector<double>& ranks);

  toviCorrelationMethod m_method;
  std::vector<Point> m_points, m_merged;
  std::vector<std::size_t> m_order;
  std::vector<double> m_x, m_y, m_ranksOfX, m_ranksOfY;
};

}  // namespace tovi
