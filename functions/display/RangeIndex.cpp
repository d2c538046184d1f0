#include "functions/display/RangeIndex.h"

#include <cmath>
#include <numeric>

namespace tovi {

RangeIndex::RangeIndex(std::span<const Range> ranges) {
  std::vector<Range> filled;
  std::ranges::copy_if(ranges, std::back_inserter(filled), [](const Range& range) { return range.low < range.high; });
  for (const Range& range : filled) m_edges.insert(m_edges.end(), {range.low, range.high});
  std::ranges::sort(m_edges);
  m_edges.erase(std::unique(m_edges.begin(), m_edges.end()), m_edges.end());
  LabelPieces(filled);
  FillBuckets();
}

// Labels each piece once. `next` contains for each unlabelled piece its own index, and for each labelled piece the
// index of a later one, so that further ranges skip it.
void RangeIndex::LabelPieces(std::span<const Range> ranges) {
  m_labels.assign(m_edges.size() + 1, noRange);
  std::vector<std::size_t> next(m_labels.size() + 1);  // the last element marks the end
  std::iota(next.begin(), next.end(), 0);
  const auto nextFree = [&](std::size_t piece) {
    while (next[piece] != piece) {
      next[piece] = next[next[piece]];
      piece = next[piece];
    }
    return piece;
  };
  const auto pieceOf = [&](double value) {
    return static_cast<std::size_t>(std::ranges::upper_bound(m_edges, value) - m_edges.begin());
  };
  for (const Range& range : ranges) {
    const std::size_t end = pieceOf(range.high);
    for (std::size_t piece = nextFree(pieceOf(range.low)); piece < end; piece = nextFree(piece)) {
      m_labels[piece] = range.label;
      next[piece] = piece + 1;
    }
  }
}

void RangeIndex::FillBuckets() {
  constexpr std::size_t bucketsForEachEdge = 16, fewest = 1 << 10, most = 1 << 20;
  // Buckets do not extend to the outermost edges. If these are far away, all others would be in a single bucket.
  constexpr std::size_t outermost = 4;
  const std::size_t count = std::clamp(m_edges.size() * bucketsForEachEdge, fewest, most);
  const std::size_t skipped = std::min(outermost, m_edges.size() / 4);
  const double length = m_edges.empty() ? 0 : m_edges[m_edges.size() - 1 - skipped] - m_edges[skipped];
  m_lastBucket = static_cast<double>(count - 1);
  if (const double scale = (m_lastBucket - 3) / length; scale > 0 && std::isfinite(scale)) {
    m_bucketsPerUnit = scale;
    m_start = m_edges[skipped] - 1.5 / scale;  // 1.5 buckets on each side are for values outside
  }
  m_firstEdges.assign(count + 1, 0);
  for (const double edge : m_edges) ++m_firstEdges[BucketOf(edge) + 1];
  std::partial_sum(m_firstEdges.begin(), m_firstEdges.end(), m_firstEdges.begin());
}

}  // namespace tovi
