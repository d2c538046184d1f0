// A surface of triangles through scattered points.
#pragma once

#include <array>
#include <vector>

#include "platform/runtime/Result.h"

namespace tovi {

struct ScatteredPoint {
  double x, y, z;
};

// The Delaunay triangulation of points. Once built it never changes: any number of threads may ask it.
class Triangulation {
 public:
  // Points with a number that is not finite are left out; several at one place are one with their mean. Cancelled
  // work answers E_CANCELLED.
  HRESULT Build(std::vector<ScatteredPoint> points);

  // The points that the surface passes through; none when fewer than three are left, or all lie on one line.
  const std::vector<ScatteredPoint>& Nodes() const { return m_nodes; }

  // Where a search ended. Each thread keeps its own, since a place near the last one is found at once.
  using Facet = std::int32_t;

  // The value at a place, the same whatever was asked before; NaN outside the hull of the points.
  double Linear(double x, double y, Facet& near) const;  // in the plane of the triangle
  // The neighbours that the place would have as a point weigh as much as the area that it would take from theirs:
  // R. Sibson, "A brief description of natural neighbour interpolation", 1981. Smooth but for the points themselves.
  double NaturalNeighbor(double x, double y, Facet& near) const;

 private:
  // Corners run against the clock. The neighbour of the same index lies across from the corner. Beyond each edge of the
  // hull lies a triangle whose third corner is `outside`, so that every edge has two sides.
  struct Triangle {
    std::array<std::int32_t, 3> corner, neighbour;
  };
  static constexpr std::int32_t outside = -1;
  struct Place;

  bool Begin(std::array<std::int32_t, 3>& first);
  void Insert(std::int32_t node, Facet& near);
  void SettleEdges(std::int32_t node);
  void Flip(std::int32_t triangle);
  void Relink(std::int32_t triangle, std::int32_t from, std::int32_t to);
  bool IsOutside(const Triangle& triangle) const;
  bool CircleHolds(const Triangle& triangle, const ScatteredPoint& point) const;
  Place Find(const ScatteredPoint& point, Facet near) const;
  double OnEdge(const Triangle& triangle, int across, const ScatteredPoint& point) const;
  double InPlane(const Place& place, const ScatteredPoint& point) const;

  std::vector<ScatteredPoint> m_nodes;
  std::vector<Triangle> m_triangles;
  std::vector<std::int32_t> m_unsettled;  // while it is built
};

}  // namespace tovi
