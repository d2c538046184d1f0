// Whether the values of a series tend to rise or fall, whatever the shape of the trend, and by how much.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace tovi {

// The score is the number of pairs that rise less the number that fall (Mann 1945, Kendall 1975). Scores and variances
// of independent series add up (Hirsch, Slack and Smith 1982).
struct MannKendallScore {
  double score = 0, variance = 0;

  double Z() const;  // standardised, with the correction for continuity
};

// Takes series whose values are compared among themselves only, such as the Januaries and the Februaries. Time grows
// with n log n, and memory with n. Keeps the room that it works in, so each thread has its own.
class MannKendallTest {
 public:
  void Start();
  void Take(std::span<const double> series);  // NaN for a missing value, which keeps its place

  bool HasPairs() const { return m_pairs > 0; }
  const MannKendallScore& Score() const { return m_score; }
  // The median of the slopes between all pairs, by their positions (Sen 1968). There is at least one pair.
  double MedianSlope();

 private:
  struct Point {
    double position, value;
  };
  // Points of all series, in the order that they have on lines of one slope. Pairs that change places when the slope
  // grows are those whose own slope lies between the old and the new one.
  using Order = std::vector<Point>;
  struct Range;

  template <class Pass>
  std::int64_t Turn(Order& order, double slope, const Pass& pass);
  std::int64_t Turn(Order& order, double slope);
  void ListSlopes(const Range& range, std::int64_t wanted);
  bool Split(double slope, Range& range, double& median);

  MannKendallScore m_score;
  std::int64_t m_pairs = 0;
  Order m_points, m_turned, m_room;
  std::vector<std::size_t> m_ends;  // of each series among the points
  std::vector<double> m_slopes;
};

}  // namespace tovi
