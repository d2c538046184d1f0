#include "platform/host/geometry/PolygonRasterizer.h"

#include <ogr_geometry.h>

#include "platform/host/geometry/Shape.h"

namespace tovi {

PolygonRasterizer::PolygonRasterizer(IGeometry* area) {
  std::vector<Edge> edges;
  double totalHeight = 0;
  m_low = std::numeric_limits<double>::infinity();
  m_high = -m_low;
  m_left = m_low;
  m_right = m_high;
  std::size_t polygons = 0;
  const auto addRing = [&](const OGRLinearRing& ring) {
    const int count = ring.getNumPoints();
    for (int i = 0; i < count; ++i) {
      // Begins at the lower end, so that neighbours cross a shared edge at exactly the same x, whatever its direction.
      const int next = (i + 1) % count;
      const int a = ring.getY(i) < ring.getY(next) ? i : next, b = a == i ? next : i;
      const double low = ring.getY(a), high = ring.getY(b), slope = (ring.getX(b) - ring.getX(a)) / (high - low);
      if (!(low < high) || !std::isfinite(high - low) || !std::isfinite(slope)) continue;
      edges.push_back({low, high, ring.getX(a), slope, polygons});
      totalHeight += high - low;
      m_low = std::min(m_low, low);
      m_high = std::max(m_high, high);
      m_left = std::min({m_left, ring.getX(a), ring.getX(b)});
      m_right = std::max({m_right, ring.getX(a), ring.getX(b)});
    }
  };
  const auto add = [&](const auto& self, const OGRGeometry& part) -> void {
    const OGRwkbGeometryType type = wkbFlatten(part.getGeometryType());
    if (type == wkbPolygon) {
      for (const OGRLinearRing* ring : *part.toPolygon()) addRing(*ring);
      ++polygons;
    } else if (OGR_GT_IsSubClassOf(type, wkbGeometryCollection)) {
      for (const OGRGeometry* member : *part.toGeometryCollection()) self(self, *member);
    }
  };
  if (const auto shape = OgrGeometry(area)) add(add, *shape);
  if (edges.empty()) return;

  // Strips are as high as the mean edge, so an edge touches two of them on average, and there are no more strips than
  // edges. The edges are sorted by strip: first counted, then copied.
  m_stripHeight = std::max(totalHeight, m_high - m_low) / static_cast<double>(edges.size());
  m_stripStarts.resize(StripOf(m_high) + 2);  // all strips, and the end of the last one
  for (const Edge& edge : edges)
    for (std::size_t strip = StripOf(edge.low); strip <= StripOf(edge.high); ++strip) ++m_stripStarts[strip + 1];
  for (std::size_t strip = 1; strip < m_stripStarts.size(); ++strip) m_stripStarts[strip] += m_stripStarts[strip - 1];
  m_edges.resize(m_stripStarts.back());
  std::vector<std::size_t> next = m_stripStarts;
  for (const Edge& edge : edges)
    for (std::size_t strip = StripOf(edge.low); strip <= StripOf(edge.high); ++strip) m_edges[next[strip]++] = edge;
}

void PolygonRasterizer::FindCrossings(double y, std::vector<Crossing>& crossings) const {
  crossings.clear();
  if (!(y >= m_low && y < m_high)) return;
  const std::size_t strip = StripOf(y);
  for (std::size_t i = m_stripStarts[strip]; i < m_stripStarts[strip + 1]; ++i) {
    const Edge& edge = m_edges[i];
    if (y >= edge.low && y < edge.high) crossings.push_back({edge.polygon, edge.x + (y - edge.low) * edge.slope});
  }
  std::sort(crossings.begin(), crossings.end());
}

}  // namespace tovi
