#include "platform/pelmora/catalogs/SeamWeights.h"

#include <ogr_geometry.h>

#include "platform/host/geometry/PolygonRasterizer.h"
#include "platform/host/geometry/Shape.h"

namespace tovi {
namespace {

struct PixelPoint {
  double column, row;
};

// Distances of pixels to the nearest edge of an area, as far as a seam is wide. Outlines may have many thousands of
// edges: a rectangle of pixels is halved until few are left that can be the nearest to one of them.
class EdgeDistances {
 public:
  EdgeDistances(const Grid& grid, std::int32_t width, const WKSEnvelope& outline)
      : m_grid(grid),
        m_first(PixelOf(outline.xmin, outline.ymax)),
        m_last(PixelOf(outline.xmax, outline.ymin)),
        m_reach(width),
        m_distances(static_cast<std::size_t>(grid.columns) * static_cast<std::size_t>(grid.rows), m_reach) {}

  void AddRing(const OGRLinearRing& ring) {
    const int count = ring.getNumPoints();
    for (int i = 0; i + 1 < count; ++i) {
      const PixelPoint a = PixelOf(ring.getX(i), ring.getY(i)), b = PixelOf(ring.getX(i + 1), ring.getY(i + 1));
      if (IsOnOutline(a, b)) continue;
      const double dx = b.column - a.column, dy = b.row - a.row, square = dx * dx + dy * dy;
      m_edges.push_back({a, dx, dy, square > 0 ? 1 / square : 0});
    }
  }
  void Compute() {
    std::vector<Candidate> all;
    for (const Edge& edge : m_edges) all.push_back({&edge});
    Divide({0, 0, m_grid.columns, m_grid.rows}, all);
  }
  // In multiples of 1/1024 pixel. Coordinates that are counted from the corner of another block differ in their last
  // digits, and a mixture that lies halfway between two integers must not.
  double Distance(std::size_t pixel) const { return std::floor(m_distances[pixel] * 1024 + 0.5) / 1024; }

 private:
  struct Edge {
    PixelPoint start;
    double dx, dy, scale;

    double SquareTo(double column, double row) const {
      const double x = column - start.column, y = row - start.row;
      const double along = std::min(1.0, std::max(0.0, (x * dx + y * dy) * scale));
      const double offX = x - along * dx, offY = y - along * dy;
      return offX * offX + offY * offY;
    }
  };
  struct Candidate {
    const Edge* edge;
    double distance = 0;  // from the middle of the rectangle
  };
  struct Rectangle {
    std::int32_t left, top, right, bottom;
  };

  // Counted from the centre of the first pixel.
  PixelPoint PixelOf(double x, double y) const {
    return {(x - m_grid.extent.xmin) / m_grid.CellWidth() - 0.5, (m_grid.extent.ymax - y) / m_grid.CellHeight() - 0.5};
  }
  bool IsOnOutline(PixelPoint a, PixelPoint b) const {
    const auto areNear = [](double p, double q, double side) {
      return std::fabs(p - side) < 0.5 && std::fabs(q - side) < 0.5;
    };
    return areNear(a.column, b.column, m_first.column) || areNear(a.column, b.column, m_last.column) ||
           areNear(a.row, b.row, m_first.row) || areNear(a.row, b.row, m_last.row);
  }

  void Divide(const Rectangle& place, std::vector<Candidate>& edges) {
    constexpr std::size_t few = 4;
    const std::int32_t width = place.right - place.left, height = place.bottom - place.top;
    if (width < 1 || height < 1) return;
    const double column = (place.left + place.right - 1) * 0.5, row = (place.top + place.bottom - 1) * 0.5;
    const double radius = std::hypot(width - 1, height - 1) * 0.5;  // to the centres of the corner pixels
    double nearest = m_reach + radius;
    for (Candidate& candidate : edges) {
      candidate.distance = std::sqrt(candidate.edge->SquareTo(column, row));
      nearest = std::min(nearest, candidate.distance + radius);
    }
    constexpr double slack = 1e-6;
    std::vector<Candidate> left;
    for (const Candidate& candidate : edges)
      if (candidate.distance <= nearest + radius + slack) left.push_back(candidate);
    if (left.empty()) return;
    if (left.size() <= few || width * height == 1) return Measure(place, left);
    const std::int32_t middle = width >= height ? place.left + width / 2 : place.top + height / 2;
    const bool isWide = width >= height;
    Divide(isWide ? Rectangle{place.left, place.top, middle, place.bottom}
                  : Rectangle{place.left, place.top, place.right, middle},
           left);
    Divide(isWide ? Rectangle{middle, place.top, place.right, place.bottom}
                  : Rectangle{place.left, middle, place.right, place.bottom},
           left);
  }
  void Measure(const Rectangle& place, const std::vector<Candidate>& edges) {
    for (std::int32_t row = place.top; row < place.bottom; ++row) {
      double* const line = &m_distances[static_cast<std::size_t>(row) * static_cast<std::size_t>(m_grid.columns)];
      for (std::int32_t column = place.left; column < place.right; ++column) {
        double square = m_reach * m_reach;
        for (const Candidate& candidate : edges) square = std::min(square, candidate.edge->SquareTo(column, row));
        line[column] = std::sqrt(square);
      }
    }
  }

  const Grid& m_grid;
  PixelPoint m_first, m_last;  // corners of the outline; NaN without one
  double m_reach;
  std::vector<Edge> m_edges;
  std::vector<double> m_distances;
};

void AddEdges(const OGRGeometry& area, EdgeDistances& distances) {
  const OGRwkbGeometryType type = wkbFlatten(area.getGeometryType());
  if (type == wkbPolygon)
    for (const OGRLinearRing* ring : *area.toPolygon()) distances.AddRing(*ring);
  else if (OGR_GT_IsSubClassOf(type, wkbGeometryCollection))
    for (const OGRGeometry* member : *area.toGeometryCollection()) AddEdges(*member, distances);
}

}  // namespace

std::vector<double> SeamWeights(const Grid& grid, IGeometry* area, std::int32_t width, const WKSEnvelope& outline) {
  std::vector<double> weights(static_cast<std::size_t>(grid.columns) * static_cast<std::size_t>(grid.rows));
  const std::shared_ptr<const OGRGeometry> shape = OgrGeometry(area);
  if (!shape) return weights;
  EdgeDistances distances(grid, width, outline);
  AddEdges(*shape, distances);
  distances.Compute();
  PolygonRasterizer(area).ForEachRun(
      grid, 0, 0, grid.columns, grid.rows, [&](std::int32_t row, std::int32_t first, std::int32_t end) {
        const auto line = static_cast<std::size_t>(row) * static_cast<std::size_t>(grid.columns);
        for (auto pixel = line + static_cast<std::size_t>(first); pixel < line + static_cast<std::size_t>(end); ++pixel)
          weights[pixel] = std::min(1.0, distances.Distance(pixel) / width);
      });
  return weights;
}

}  // namespace tovi
