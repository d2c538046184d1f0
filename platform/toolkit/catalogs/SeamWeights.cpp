#include "platform/toolkit/catalogs/SeamWeights.h"

#include <ogr_geometry.h>

#include "platform/host/geometry/PolygonRasterizer.h"
#include "platform/host/geometry/Shape.h"

namespace tovi {
namespace {

struct PixelPoint {
  double column, row;
};

// Computes the distances of pixels from the nearest edge of an area, up to the width of a seam. Outlines may have many
// thousands of edges. So neighbouring edges are grouped into boxes, and these into larger ones, and only few edges are
// tested for each pixel.
class EdgeDistances {
 public:
  EdgeDistances(const Grid& grid, std::int32_t width, const WKSEnvelope& outline)
      : m_grid(grid),
        m_first(PixelOf(outline.xmin, outline.ymax)),
        m_last(PixelOf(outline.xmax, outline.ymin)),
        m_reach(width) {}

  void AddRing(const OGRLinearRing& ring) {
    const int count = ring.getNumPoints();
    for (int i = 0; i + 1 < count; ++i) {
      const PixelPoint a = PixelOf(ring.getX(i), ring.getY(i)), b = PixelOf(ring.getX(i + 1), ring.getY(i + 1));
      if (IsOnOutline(a, b)) continue;
      const double dx = b.column - a.column, dy = b.row - a.row, square = dx * dx + dy * dy;
      m_edges.push_back({a, dx, dy, square > 0 ? 1 / square : 0});
    }
  }
  void PutIntoBoxes() {
    std::vector<Box> boxes;
    for (std::size_t i = 0; i < m_edges.size(); ++i) {
      if (i % edgesPerBox == 0) boxes.emplace_back();
      const Edge& edge = m_edges[i];
      boxes.back().Add({edge.start.column, edge.start.row});
      boxes.back().Add({edge.start.column + edge.dx, edge.start.row + edge.dy});
    }
    while (boxes.size() > 1) {
      std::vector<Box> pairs((boxes.size() + 1) / 2);
      for (std::size_t i = 0; i < boxes.size(); ++i) {
        pairs[i / 2].Add(boxes[i].low);
        pairs[i / 2].Add(boxes[i].high);
      }
      m_levels.push_back(std::exchange(boxes, std::move(pairs)));
    }
    if (!boxes.empty()) m_levels.push_back(std::move(boxes));
  }
  // The result is rounded to 1/1024 pixel, because coordinates relative to another block differ in their last digits,
  // and a blended value halfway between two integers must not. `nearest` is the nearest edge of the previous pixel: it
  // is also close to this one, so that most edges can be skipped.
  double Distance(double column, double row, std::size_t& nearest) const {
    double square = m_reach * m_reach;
    if (nearest < m_edges.size()) square = std::min(square, m_edges[nearest].SquareTo(column, row));
    if (!m_levels.empty()) Search(m_levels.size() - 1, /*box=*/0, {column, row}, square, nearest);
    return std::floor(std::sqrt(square) * 1024 + 0.5) / 1024;
  }

 private:
  static constexpr std::size_t edgesPerBox = 4;

  struct Edge {
    PixelPoint start;
    double dx, dy, scale;  // `scale` is 1 / length², or 0 for a single point

    double SquareTo(double column, double row) const {
      const double x = column - start.column, y = row - start.row;
      const double along = std::min(1.0, std::max(0.0, (x * dx + y * dy) * scale));
      const double offX = x - along * dx, offY = y - along * dy;
      return offX * offX + offY * offY;
    }
  };
  struct Box {
    static constexpr double far = std::numeric_limits<double>::infinity();
    PixelPoint low{far, far}, high{-far, -far};

    void Add(PixelPoint point) {
      low = {std::min(low.column, point.column), std::min(low.row, point.row)};
      high = {std::max(high.column, point.column), std::max(high.row, point.row)};
    }
    double SquareTo(PixelPoint point) const {
      const double x = std::max({low.column - point.column, point.column - high.column, 0.0});
      const double y = std::max({low.row - point.row, point.row - high.row, 0.0});
      return x * x + y * y;
    }
  };

  // Returns the position relative to the centre of the first pixel.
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

  // Searches a box for an edge that is nearer than the nearest one so far.
  void Search(std::size_t level, std::size_t box, PixelPoint pixel, double& square, std::size_t& nearest) const {
    if (level == 0) {
      const std::size_t end = std::min(m_edges.size(), (box + 1) * edgesPerBox);
      for (std::size_t i = box * edgesPerBox; i < end; ++i) {
        const double squareToEdge = m_edges[i].SquareTo(pixel.column, pixel.row);
        if (squareToEdge >= square) continue;
        square = squareToEdge;
        nearest = i;
      }
      return;
    }
    const std::vector<Box>& inside = m_levels[level - 1];
    std::size_t first = 2 * box, second = first + 1;
    double toFirst = inside[first].SquareTo(pixel), toSecond = Box::far;
    if (second < inside.size()) toSecond = inside[second].SquareTo(pixel);
    if (toSecond < toFirst) {
      std::swap(first, second);
      std::swap(toFirst, toSecond);
    }
    if (toFirst < square) Search(level - 1, first, pixel, square, nearest);
    if (toSecond < square) Search(level - 1, second, pixel, square, nearest);
  }

  const Grid& m_grid;
  PixelPoint m_first, m_last;  // corners of the outline; NaN if there is none
  double m_reach;              // the width of the seam
  std::vector<Edge> m_edges;
  // The boxes of the first level contain the edges, and the last level is a single box.
  std::vector<std::vector<Box>> m_levels;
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
  distances.PutIntoBoxes();
  PolygonRasterizer(area).ForEachRun(
      grid, 0, 0, grid.columns, grid.rows, [&](std::int32_t row, std::int32_t first, std::int32_t end) {
        const auto line = static_cast<std::size_t>(row) * static_cast<std::size_t>(grid.columns);
        std::size_t nearest = std::numeric_limits<std::size_t>::max();  // none yet
        for (std::int32_t column = first; column < end; ++column)
          weights[line + static_cast<std::size_t>(column)] =
              std::min(1.0, distances.Distance(column, row, nearest) / width);
      });
  return weights;
}

}  // namespace tovi
