// Finds the range that contains a value. The time hardly depends on the number of ranges.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

namespace tovi {

class RangeIndex {
 public:
  static constexpr std::int32_t noRange = -1;

  // Includes `low`, but not `high`.
  struct Range {
    double low, high;
    std::int32_t label;
  };
  // If ranges overlap, the first one is used.
  explicit RangeIndex(std::span<const Range> ranges);

  // Returns the label of the range; `noRange` for values outside all ranges and for NaN.
  std::int32_t Find(double value) const {
    const std::size_t bucket = BucketOf(value);
    std::uint32_t piece = m_firstEdges[bucket];
    if (const std::uint32_t end = m_firstEdges[bucket + 1]; piece != end) {
      const double* const edges = m_edges.data();
      const auto isPassed = [value](double edge) { return edge <= value; };
      piece = static_cast<std::uint32_t>(std::partition_point(edges + piece, edges + end, isPassed) - edges);
    }
    return m_labels[piece];
  }

 private:
  void LabelPieces(std::span<const Range> ranges);
  void FillBuckets();

  // Never decreases if the value increases, which is all that the search requires.
  std::size_t BucketOf(double value) const {
    double bucket = (value - m_start) * m_bucketsPerUnit;
    bucket = bucket > 0 ? bucket : 0;  // also for NaN
    return static_cast<std::uint32_t>(bucket < m_lastBucket ? bucket : m_lastBucket);
  }

  // The edges divide all numbers into pieces: piece i ends before edge i.
  std::vector<double> m_edges;
  std::vector<std::int32_t> m_labels;
  // The index of the first edge in each bucket. Buckets have the same size, and are so many that most of them contain
  // no edge and need no search.
  std::vector<std::uint32_t> m_firstEdges;
  double m_start = 0, m_bucketsPerUnit = 0, m_lastBucket = 0;
};

}  // namespace tovi
