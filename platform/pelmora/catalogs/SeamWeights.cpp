#include "platform/pelmora/catalogs/SeamWeights.h"

#include <ogr_geometry.h>

#include "platform/host/geometry/PolygonRasterizer.h"
#include "platform/host/geometry/Shape.h"

namespace tovi {
namespace {

struct PixelPoint {
  double column, row;
};

// Squared distances to the nearest edge so far, as far as a seam is wide.
class EdgeDistances {
 public:
  EdgeDistances(const Grid& grid, std::int32_t width, const WKSEnvelope& outline)
      : m_grid(grid),
        m_first(PixelOf(outline.xmin, outline.ymax)),
        m_last(PixelOf(outline.xmax, outline.ymin)),
        m_reach(width),
        m_squares(static_cast<std::size_t>(grid.columns) * static_cast<std::size_t>(grid.rows),
                  static_cast<double>(width) * width) {}

  void AddRing(const OGRLinearRing& ring) {
    const int count = ring.getNumPoints();
    for (int i = 0; i + 1 < count; ++i) {
      const PixelPoint a = PixelOf(ring.getX(i), ring.getY(i)), b = PixelOf(ring.getX(i + 1), ring.getY(i + 1));
      if (!IsOnOutline(a, b)) AddEdge(a, b);
    }
  }
  // In multiples of 1/1024 pixel. Coordinates that are counted from the corner of another block differ in their last
  // digits, and a mixture that lies halfway between two integers must not.
  double Distance(std::size_t pixel) const { return std::floor(std::sqrt(m_squares[pixel]) * 1024 + 0.5) / 1024; }

 private:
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
  static std::int32_t Limit(double place, std::int32_t size) {
    return static_cast<std::int32_t>(std::clamp(place, 0.0, static_cast<double>(size)));
  }

  void AddEdge(PixelPoint a, PixelPoint b) {
    const std::int32_t left = Limit(std::ceil(std::min(a.column, b.column) - m_reach), m_grid.columns);
    const std::int32_t right = Limit(std::floor(std::max(a.column, b.column) + m_reach) + 1, m_grid.columns);
    const std::int32_t top = Limit(std::ceil(std::min(a.row, b.row) - m_reach), m_grid.rows);
    const std::int32_t bottom = Limit(std::floor(std::max(a.row, b.row) + m_reach) + 1, m_grid.rows);
    const double dx = b.column - a.column, dy = b.row - a.row, square = dx * dx + dy * dy;
    const double scale = square > 0 ? 1 / square : 0;
    for (std::int32_t row = top; row < bottom; ++row) {
      double* const line = &m_squares[static_cast<std::size_t>(row) * static_cast<std::size_t>(m_grid.columns)];
      for (std::int32_t column = left; column < right; ++column) {
        const double x = column - a.column, y = row - a.row;
        const double along = std::min(1.0, std::max(0.0, (x * dx + y * dy) * scale));
        const double offX = x - along * dx, offY = y - along * dy;
        line[column] = std::min(line[column], offX * offX + offY * offY);
      }
    }
  }

  const Grid& m_grid;
  PixelPoint m_first, m_last;  // corners of the outline; NaN without one
  double m_reach;
  std::vector<double> m_squares;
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
  PolygonRasterizer(area).ForEachRun(
      grid, 0, 0, grid.columns, grid.rows, [&](std::int32_t row, std::int32_t first, std::int32_t end) {
        const auto line = static_cast<std::size_t>(row) * static_cast<std::size_t>(grid.columns);
        for (auto pixel = line + static_cast<std::size_t>(first); pixel < line + static_cast<std::size_t>(end); ++pixel)
          weights[pixel] = std::min(1.0, distances.Distance(pixel) / width);
      });
  return weights;
}

}  // namespace tovi
