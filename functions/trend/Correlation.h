// How strongly two series of values go together.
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
// Each value of the first series with the one that comes `lag` places later in the second; those without one are left
// out.
SeriesPairs PairsAtLag(std::span<const double> first, std::span<const double> second, std::int32_t lag);

struct Correlation {
  // From -1 to 1. NaN where there is none: when a series has one value throughout, unless by Kendall.
  double coefficient = std::numeric_limits<double>::quiet_NaN();
  std::size_t pairs = 0;
  double deviations =
      0;  // by Kendall: how many standard deviations it is from 0, where equal values make these smaller
};

// Keeps the room that it works in, so each thread has its own.
class Correlator {
 public:
  explicit Correlator(toviCorrelationMethod method) : m_method(method) {}

  // Those of which both values are there. They live until the next call.
  SeriesPairs WithoutGaps(const SeriesPairs& pairs);
  // Of pairs without NaN.
  Correlation Correlate(const SeriesPairs& pairs);
  // How probable a coefficient at least that far from 0 is among so many pairs that have nothing to do with each other.
  // NaN for none.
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
