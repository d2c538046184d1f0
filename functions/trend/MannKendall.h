// The Mann-Kendall test for a trend of any shape in a series, and Sen's slope.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace tovi {

// The score is the number of rising pairs minus that of falling ones (Mann 1945, Kendall 1975). Scores and variances of
// independent series add up (Hirsch, Slack and Smith 1982).
struct MannKendallScore {
  double score = 0, variance = 0;

  double Z() const;  // standardised, with the correction for continuity
};

// Tests one or several series, such as all Januaries and all Februaries, whose values are compared only within their
// series. Takes O(n log n) time and O(n) memory. Contains working memory, so each thread needs its own.
class MannKendallTest {
 public:
  void Start();
  void AddSeries(std::span<const double> series);  // NaN for a missing value, which keeps its place

  bool HasPairs() const { return m_pairCount > 0; }
  const MannKendallScore& Score() const { return m_score; }
  // Returns the median of the slopes between all pairs (Sen 1968), as the change from one element of a series to the
  // next. There must be at least one pair.
  double MedianSlope();

 private:
  struct Point {
    double position, value;
  };
  // The points of all series, sorted for a slope: by where a line with this slope through the point meets the y-axis.
  // If they are sorted again for a larger slope, two points are swapped if their own slope is between the two.
  using Order = std::vector<Point>;
  struct Range;

  // The slope must be at least that of the current order. Returns how many pairs are swapped. If a point moves before
  // others, calls onMove(others, point): the slopes of these pairs are between the earlier slope and the new one.
  template <class OnMove>
  std::int64_t SortForSlope(Order& order, double slope, const OnMove& onMove);
  std::int64_t SortForSlope(Order& order, double slope);
  void ListSlopes(const Range& range, std::int64_t sampleSize);
  bool Split(double slope, Range& range, double& median);

  MannKendallScore m_score;
  std::int64_t m_pairCount = 0;
  Order m_points, m_sorted, m_buffer;     // the latter two are working memory
  std::vector<std::size_t> m_seriesEnds;  // where the points of each series end
  std::vector<double> m_slopes;
};

}  // namespace tovi
