// A triangulated surface through scattered points.
#pragma once

#include <array>
#include <vector>

#include "platform/runtime/Result.h"

namespace tovi {

struct ScatteredPoint {
  double x, y, z;
};

// The Delaunay triangulation of points. After Build it is never modified, and can be used by any number of threads.
class Triangulation {
 public:
  // Ignores points with a coordinate or value that is not finite, and replaces several points at one place by their
  // mean. Returns E_CANCELLED if the work was cancelled.
  HRESULT Build(std::vector<ScatteredPoint> points);

  // Returns the points of the surface; none if fewer than three are left, or if all are on one line.
  const std::vector<ScatteredPoint>& Nodes() const { return m_nodes; }

  // The triangle where a search ended. Each thread keeps its own, because places near the last one are found faster.
  using Facet = std::int32_t;

  // These return the value at a place, which does not depend on `near`; NaN outside the convex hull of the points.
  double Linear(double x, double y, Facet& near) const;  // linear in the triangle
  // Natural neighbour interpolation (R. Sibson, "A brief description of natural neighbour interpolation", 1981): the
  // weight of each neighbour is the area that the place would take from it if it were added as a point. It is smooth
  // except at the points themselves.
  double NaturalNeighbor(double x, double y, Facet& near) const;

 private:
  // Corners are in counterclockwise order. The neighbour with the same index is opposite to the corner. Outside each
  // edge of the hull there is a triangle whose third corner is `outside`, so that every edge has two triangles.
  struct Triangle {
    std::array<std::int32_t, 3> corner, neighbour;
  };
  static constexpr std::int32_t outside = -1;
  struct Place;

  bool MakeFirstTriangle(std::array<std::int32_t, 3>& first);
  void Insert(std::int32_t node, Facet& near);
  void FlipEdges(std::int32_t node);
  void Flip(std::int32_t triangle);
  void Relink(std::int32_t triangle, std::int32_t from, std::int32_t to);
  bool IsOutside(const Triangle& triangle) const;
  bool CircleHolds(const Triangle& triangle, const ScatteredPoint& point) const;
  Place Find(const ScatteredPoint& point, Facet near) const;
  double OnEdge(const Triangle& triangle, int across, const ScatteredPoint& point) const;
  double InPlane(const Place& place, const ScatteredPoint& point) const;

  std::vector<ScatteredPoint> m_nodes;
  std::vector<Triangle> m_triangles;
  std::vector<std::int32_t> m_trianglesToCheck;  // only used while it is built
};

}  // namespace tovi
