#include "platform/toolkit/kernels/Triangulation.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>

namespace tovi::test {
namespace {

using Place = std::function<std::pair<double, double>(int)>;

// Arrangements of points with many nearly collinear or cocircular points, which are hard for predicates.
const std::pair<const char*, Place> arrangements[] = {
    {"scattered", [](int i) { return std::pair(std::fmod(i * 0.754877666, 1.0), std::fmod(i * 0.569840291, 1.0)); }},
    {"cells", [](int i) { return std::pair(500000.0 + i % 50, 5000000.0 + i / 50); }},
    {"turned cells", [](int i) { return std::pair(i % 50 * 0.1 + i / 50 * 0.03, i / 50 * 0.1 - i % 50 * 0.03); }},
    {"circle", [](int i) { return std::pair(std::cos(i * 0.1), std::sin(i * 0.1)); }},
    {"two lines", [](int i) { return std::pair(1.0 * (i / 2), i % 2 * 1e-3); }},
    {"cluster", [](int i) { return std::pair(std::ldexp(1 + i % 7, -(i % 40)), std::ldexp(1 + i % 11, -(i % 37))); }},
};

TEST(TriangulationTest, PlanesStayPlanes) {
  constexpr int count = 2500;
  for (const auto& [name, placeOf] : arrangements) {
    std::vector<ScatteredPoint> points;
    double left = INFINITY, bottom = INFINITY, right = -INFINITY, top = -INFINITY;
    for (int i = 0; i < count; ++i) {
      const auto [x, y] = placeOf(i);
      points.push_back({x, y, 0});
      left = std::min(left, x);
      right = std::max(right, x);
      bottom = std::min(bottom, y);
      top = std::max(top, y);
    }
    const auto height = [&](double x, double y) {
      return 3 * (x - left) / (right - left) - 2 * (y - bottom) / (top - bottom);
    };
    for (ScatteredPoint& point : points) point.z = height(point.x, point.y);
    Triangulation surface;
    ASSERT_EQ(surface.Build(points), S_OK);

    Triangulation::Facet near = 0;
    for (const auto& [x, y, z] : points) {
      EXPECT_EQ(surface.Linear(x, y, near), z) << name;
      EXPECT_EQ(surface.NaturalNeighbor(x, y, near), z) << name;
    }
    // The centre of three points is inside the convex hull, and far corners are outside.
    for (int i = 0; i < count; ++i) {
      const ScatteredPoint &a = points[static_cast<std::size_t>(i)],
                           &b = points[static_cast<std::size_t>(i * 7 % count)];
      const ScatteredPoint& c = points[static_cast<std::size_t>(i * 13 % count)];
      const double x = (a.x + b.x + c.x) / 3, y = (a.y + b.y + c.y) / 3;
      Triangulation::Facet fresh = 0;
      const double linear = surface.Linear(x, y, near);
      if (std::isnan(linear)) continue;  // on the hull, apart from rounding
      EXPECT_NEAR(linear, height(x, y), 1e-9) << name;
      EXPECT_EQ(linear, surface.Linear(x, y, fresh)) << name << ": the start of the search changes nothing";
      if (i % 10 == 0) EXPECT_NEAR(surface.NaturalNeighbor(x, y, near), height(x, y), 1e-9) << name;
    }
    EXPECT_TRUE(std::isnan(surface.Linear(left - 1, bottom, near))) << name;
    EXPECT_TRUE(std::isnan(surface.NaturalNeighbor(right + 1, top + 1, near))) << name;
  }
}

TEST(TriangulationTest, NeighborsWeighByTheAreaThatIsTakenFromThem) {
  Triangulation surface;
  ASSERT_EQ(surface.Build({{0, 0, 0}, {1, 0, 1}, {0, 1, 0}, {1, 1, 2}, {1, 1, 8}}), S_OK);
  EXPECT_EQ(surface.Nodes().size(), 4U);  // points at the same place are replaced by their mean, 5
  // The Voronoi cell of (0.25, 0.5) has the corners (0.5, 0.0625), (0.5, 0.9375), (-0.375, 0.5) and (0.7916…, 0.5).
  // Without this point, the cells meet at the centre.
  const double leftWeight = 0.875 * 0.4375 / 2, rightWeight = 0.875 / 3 * 0.4375 / 2;
  Triangulation::Facet near = 0;
  EXPECT_NEAR(surface.NaturalNeighbor(0.5, 0.5, near), 6 / 4.0, 1e-12);
  EXPECT_NEAR(surface.NaturalNeighbor(0.25, 0.5, near), 6 * rightWeight / (2 * leftWeight + 2 * rightWeight), 1e-12);
}

TEST(TriangulationTest, NoSurfaceWithoutATriangle) {
  const std::vector<ScatteredPoint> cases[] = {
      {},
      {{1, 1, 1}},
      {{0, 0, 1}, {1, 1, 1}},
      {{0, 0, 1}, {0.1, 0.1, 1}, {0.3, 0.3, 1}, {0.7, 0.7, 1}},
      {{0, 0, 1}, {0, 0, 2}, {1, 0, 1}, {1, 0, 5}},
      {{0, 0, 1}, {1, 0, 1}, {0, 1, NAN}, {INFINITY, 1, 1}, {NAN, 2, 1}},
  };
  for (const auto& points : cases) {
    Triangulation surface;
    Triangulation::Facet near = 0;
    EXPECT_EQ(surface.Build(points), S_OK);
    EXPECT_TRUE(surface.Nodes().empty());
    EXPECT_TRUE(std::isnan(surface.Linear(0, 0, near)));
  }
}

}  // namespace
}  // namespace tovi::test
