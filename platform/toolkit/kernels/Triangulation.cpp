#include "platform/toolkit/kernels/Triangulation.h"

#include <bit>
#include <cmath>
#include <limits>

#include "platform/parallel/Threads.h"

namespace tovi {
namespace {

using Point = ScatteredPoint;

constexpr double unknown = std::numeric_limits<double>::quiet_NaN();
constexpr double half = 0x1p-53;                       // half a unit in the last place of 1
constexpr int next[] = {1, 2, 0}, last[] = {2, 0, 1};  // the corners after and before a corner

bool IsSamePlace(const Point& a, const Point& b) { return a.x == b.x && a.y == b.y; }

// ---- Exact predicates: the side of a line on which a point lies must never be wrong, because it determines the
// triangles. See Shewchuk, "Adaptive Precision Floating-Point Arithmetic and Fast Robust Geometric Predicates", 1997.

// A sum without rounding: parts that do not overlap, in ascending order.
class ExactSum {
 public:
  void AddProduct(double a, double b) {
    const double product = a * b;
    Add(std::fma(a, b, -product));
    Add(product);
  }
  double Rounded() const {
    double sum = 0;
    for (int i = 0; i < m_count; ++i) sum += m_parts[i];
    return sum;
  }

 private:
  void Add(double value) {
    for (int i = 0; i < m_count; ++i) {
      const double sum = value + m_parts[i], added = sum - value;
      m_parts[i] = (value - (sum - added)) + (m_parts[i] - added);
      value = sum;
    }
    m_parts[m_count++] = value;
  }

  std::array<double, 12> m_parts;
  int m_count = 0;
};

double ExactTurn(const Point& a, const Point& b, const Point& c) {
  ExactSum sum;
  sum.AddProduct(a.x, b.y);
  sum.AddProduct(-a.x, c.y);
  sum.AddProduct(-c.x, b.y);
  sum.AddProduct(-a.y, b.x);
  sum.AddProduct(a.y, c.x);
  sum.AddProduct(c.y, b.x);
  return sum.Rounded();
}

// Returns twice the area of the triangle; positive if c is to the left of the line from a to b. The sign is exact.
inline double Turn(const Point& a, const Point& b, const Point& c) {
  constexpr double error = (3 + 16 * half) * half;  // Shewchuk's bound
  const double left = (a.x - c.x) * (b.y - c.y), right = (a.y - c.y) * (b.x - c.x);
  const double area = left - right;
  if (std::fabs(area) >= error * (std::fabs(left) + std::fabs(right))) return area;
  return ExactTurn(a, b, c);
}

// Whether p is certainly inside the circle through a, b and c. If points are on the same circle, both triangulations
// are valid, so uncertain cases may return false. They must not return true, because edges would then be flipped
// endlessly.
bool SurelyInCircle(const Point& a, const Point& b, const Point& c, const Point& p) {
  constexpr double error = (10 + 96 * half) * half;  // Shewchuk's bound
  const double ax = a.x - p.x, ay = a.y - p.y, bx = b.x - p.x, by = b.y - p.y, cx = c.x - p.x, cy = c.y - p.y;
  const double liftA = ax * ax + ay * ay, liftB = bx * bx + by * by, liftC = cx * cx + cy * cy;
  const double bxcy = bx * cy, cxby = cx * by, cxay = cx * ay, axcy = ax * cy, axby = ax * by, bxay = bx * ay;
  const double determinant = liftA * (bxcy - cxby) + liftB * (cxay - axcy) + liftC * (axby - bxay);
  const double size = liftA * (std::fabs(bxcy) + std::fabs(cxby)) + liftB * (std::fabs(cxay) + std::fabs(axcy)) +
                      liftC * (std::fabs(axby) + std::fabs(bxay));
  return determinant > error * size;
}

// ---- the order of insertion

// Returns the position on a Hilbert curve, which keeps neighbouring points together.
std::uint64_t CurveIndex(std::uint32_t x, std::uint32_t y) {
  std::uint64_t index = 0;
  for (std::uint32_t side = 1U << 30; side > 0; side >>= 1) {
    const bool right = x & side, upper = y & side;
    index = index << 2 | (upper ? (right ? 2U : 1U) : (right ? 3U : 0U));
    if (upper) continue;
    if (right) {
      x = ~x;
      y = ~y;
    }
    std::swap(x, y);
  }
  return index;
}

// Whether a point has a valid value and valid coordinates. These are multiplied with each other, so they must not be
// extremely large.
bool IsUsable(const Point& point) {
  constexpr double farthest = 1e75;
  return std::fabs(point.x) < farthest && std::fabs(point.y) < farthest && std::isfinite(point.z);
}

// Returns the points in the order of the curve, with one point for each place, regardless of their original order.
std::vector<Point> Sorted(const std::vector<Point>& points) {
  constexpr double cells = 0x7FFFFFFF;
  double left = INFINITY, bottom = INFINITY, right = -INFINITY, top = -INFINITY;
  for (const Point& point : points) {
    if (!IsUsable(point)) continue;
    left = std::min(left, point.x);
    right = std::max(right, point.x);
    bottom = std::min(bottom, point.y);
    top = std::max(top, point.y);
  }
  const double side = std::max(right - left, top - bottom);
  const double scale = side > 0 ? std::min(cells / side, std::numeric_limits<double>::max()) : 0;

  struct Entry {
    std::uint64_t key;
    std::uint32_t index;
  };
  std::vector<Entry> order;
  order.reserve(points.size());
  for (std::uint32_t i = 0; i < points.size(); ++i)
    if (IsUsable(points[i]))
      order.push_back({CurveIndex(static_cast<std::uint32_t>((points[i].x - left) * scale),
                                  static_cast<std::uint32_t>((points[i].y - bottom) * scale)),
                       i});
  std::sort(order.begin(), order.end(), [&](const Entry& a, const Entry& b) {
    if (a.key != b.key) return a.key < b.key;
    const Point &p = points[a.index], &q = points[b.index];
    if (p.x != q.x) return p.x < q.x;
    return p.y != q.y ? p.y < q.y : p.z < q.z;
  });
  std::vector<Point> sorted;
  sorted.reserve(order.size());
  for (std::size_t first = 0, end = 0; first < order.size(); first = end) {
    Point& place = sorted.emplace_back(points[order[first].index]);
    for (end = first + 1; end < order.size() && IsSamePlace(place, points[order[end].index]); ++end)
      place.z += points[order[end].index].z;
    if (end - first > 1) place.z /= static_cast<double>(end - first);
  }
  return sorted;
}

// Half of the points are inserted in the last round, a quarter in the one before, and so on. So the triangles are
// already small everywhere when a round begins: Amenta, Choi, Rote, "Incremental Constructions con BRIO", 2003.
constexpr int rounds = 12;
constexpr std::uint32_t goldenRatio = 0x9E3779B1;  // times 2^32: its multiples are evenly distributed
int RoundOf(std::int32_t node) {
  return std::min(std::countl_zero((static_cast<std::uint32_t>(node) + 1) * goldenRatio), rounds - 1);
}

}  // namespace

// ---- searching

// The triangle that contains a point, including its edges, or a triangle outside the hull.
struct Triangulation::Place {
  Facet facet;
  std::array<double, 3> areas;  // between the point and the edge opposite to each corner

  // Returns the number of edges on which the point lies.
  int Zeros() const { return (areas[0] == 0) + (areas[1] == 0) + (areas[2] == 0); }
  // Returns the corner opposite to an edge on which the point lies. If there are two such edges, FirstNonZero returns
  // the corner at which the point lies.
  int FirstZero() const { return areas[0] == 0 ? 0 : areas[1] == 0 ? 1 : 2; }
  int FirstNonZero() const { return areas[0] != 0 ? 0 : areas[1] != 0 ? 1 : 2; }
};

bool Triangulation::IsOutside(const Triangle& triangle) const {
  return triangle.corner[0] == outside || triangle.corner[1] == outside || triangle.corner[2] == outside;
}

// Walks towards the point, always crossing an edge that separates it from the triangle. If there are two such edges,
// the choice varies, so that the walk cannot go in circles.
Triangulation::Place Triangulation::Find(const Point& point, Facet near) const {
  Facet at = near >= 0 && near < std::ssize(m_triangles) ? near : 0;
  for (std::uint32_t step = 1;; ++step) {
    const Triangle& triangle = m_triangles[static_cast<std::size_t>(at)];
    Place place{at, {}};
    Facet nextFacet = -1;
    int side = static_cast<int>((step * goldenRatio >> 16) % 3);
    for (int i = 0; i < 3 && nextFacet < 0; ++i, side = next[side]) {
      const std::int32_t opposite = triangle.corner[static_cast<std::size_t>(side)],
                         a = triangle.corner[static_cast<std::size_t>(next[side])],
                         b = triangle.corner[static_cast<std::size_t>(last[side])];
      if (a == outside || b == outside) continue;
      const double area = Turn(m_nodes[static_cast<std::size_t>(a)], m_nodes[static_cast<std::size_t>(b)], point);
      place.areas[static_cast<std::size_t>(side)] = area;
      // The edges of the hull belong to it.
      if (area < 0 || (area == 0 && opposite == outside))
        nextFacet = triangle.neighbour[static_cast<std::size_t>(side)];
    }
    if (nextFacet < 0) return place;
    at = nextFacet;
  }
}

// ---- building

bool Triangulation::CircleHolds(const Triangle& triangle, const Point& point) const {
  const auto node = [&](int i) -> const Point& {
    return m_nodes[static_cast<std::size_t>(triangle.corner[static_cast<std::size_t>(i)])];
  };
  // The circle through two points and one at infinity is the half-plane beyond their line.
  for (int i = 0; i < 3; ++i)
    if (triangle.corner[static_cast<std::size_t>(i)] == outside) return Turn(node(next[i]), node(last[i]), point) > 0;
  return SurelyInCircle(node(0), node(1), node(2), point);
}

void Triangulation::Relink(std::int32_t triangle, std::int32_t from, std::int32_t to) {
  for (std::int32_t& neighbour : m_triangles[static_cast<std::size_t>(triangle)].neighbour)
    if (neighbour == from) {
      neighbour = to;
      return;
    }
}

// Replaces the triangle's first edge by the one between its first corner and the opposite corner of the neighbour.
void Triangulation::Flip(std::int32_t triangle) {
  Triangle& flipped = m_triangles[static_cast<std::size_t>(triangle)];
  const std::int32_t across = flipped.neighbour[0];
  Triangle& other = m_triangles[static_cast<std::size_t>(across)];
  const std::size_t far = other.neighbour[0] == triangle ? 0 : other.neighbour[1] == triangle ? 1 : 2;
  const std::size_t afterFar = static_cast<std::size_t>(next[far]), beforeFar = static_cast<std::size_t>(last[far]);
  const auto [point, a, b] = flipped.corner;
  const std::int32_t end = other.corner[far];
  const std::int32_t beyondA = other.neighbour[afterFar], beyondB = other.neighbour[beforeFar];
  const std::int32_t besideB = flipped.neighbour[1], besideA = flipped.neighbour[2];
  flipped = {{point, a, end}, {beyondA, across, besideA}};
  other = {{point, end, b}, {beyondB, besideB, triangle}};
  Relink(beyondA, across, triangle);
  Relink(besideB, triangle, across);
}

// Lawson's algorithm: flips edges around a new point until it is in no triangle's circumcircle.
void Triangulation::FlipEdges(std::int32_t node) {
  const Point point = m_nodes[static_cast<std::size_t>(node)];
  while (!m_trianglesToCheck.empty()) {
    const std::int32_t triangle = m_trianglesToCheck.back();
    m_trianglesToCheck.pop_back();
    const std::int32_t across = m_triangles[static_cast<std::size_t>(triangle)].neighbour[0];
    if (!CircleHolds(m_triangles[static_cast<std::size_t>(across)], point)) continue;
    Flip(triangle);
    m_trianglesToCheck.push_back(triangle);
    m_trianglesToCheck.push_back(across);
  }
}

void Triangulation::Insert(std::int32_t node, Facet& near) {
  const Place place = Find(m_nodes[static_cast<std::size_t>(node)], near);
  const std::int32_t first = place.facet, second = static_cast<std::int32_t>(m_triangles.size()), third = second + 1;
  const Triangle split = m_triangles[static_cast<std::size_t>(first)];
  const auto [a, b, c] = split.corner;
  const auto [beyondA, beyondB, beyondC] = split.neighbour;
  m_triangles[static_cast<std::size_t>(first)] = {{node, b, c}, {beyondA, second, third}};
  m_triangles.push_back({{node, c, a}, {beyondB, third, first}});
  m_triangles.push_back({{node, a, b}, {beyondC, first, second}});
  Relink(beyondB, first, second);
  Relink(beyondC, first, third);
  near = first;

  const std::int32_t parts[] = {first, second, third};
  m_trianglesToCheck.assign(std::begin(parts), std::end(parts));
  if (!IsOutside(split) && place.Zeros() > 0) {  // the point is on an edge, so one of the parts is degenerate
    const std::int32_t flat = parts[place.FirstZero()];
    m_trianglesToCheck.push_back(m_triangles[static_cast<std::size_t>(flat)].neighbour[0]);
    Flip(flat);
  }
  FlipEdges(node);
}

// Creates the first triangle, and the three triangles outside its edges.
bool Triangulation::MakeFirstTriangle(std::array<std::int32_t, 3>& first) {
  const auto count = static_cast<std::int32_t>(m_nodes.size());
  std::int32_t third = 2;
  double area = 0;
  for (; third < count; ++third)
    if ((area = Turn(m_nodes[0], m_nodes[1], m_nodes[static_cast<std::size_t>(third)])) != 0) break;
  if (third >= count) return false;
  first = {0, 1, third};
  if (area < 0) std::swap(first[0], first[1]);
  const auto [a, b, c] = first;
  m_triangles = {
      {{a, b, c}, {1, 2, 3}}, {{outside, c, b}, {0, 3, 2}}, {{outside, a, c}, {0, 1, 3}}, {{outside, b, a}, {0, 2, 1}}};
  return true;
}

HRESULT Triangulation::Build(std::vector<Point> points) {
  constexpr std::int32_t pointsBetweenChecks = 4096;
  m_nodes = Sorted(points);
  points = {};
  m_triangles.clear();
  m_triangles.reserve(2 * m_nodes.size() + 2);
  std::array<std::int32_t, 3> first{};
  if (m_nodes.size() >= INT32_MAX / 2) return E_OUTOFMEMORY;
  if (!MakeFirstTriangle(first)) {
    m_nodes.clear();
    return S_OK;
  }
  Facet near = 0;
  const auto count = static_cast<std::int32_t>(m_nodes.size());
  for (int round = rounds - 1; round >= 0; --round)
    for (std::int32_t node = 0; node < count; ++node) {
      if (node % pointsBetweenChecks == 0 && IsCancelled()) return E_CANCELLED;
      if (RoundOf(node) == round && std::find(first.begin(), first.end(), node) == first.end()) Insert(node, near);
    }
  m_trianglesToCheck = {};
  return S_OK;
}

// ---- values

// Interpolates between the ends of the edge opposite to a corner. Both of its triangles give the same result.
double Triangulation::OnEdge(const Triangle& triangle, int across, const Point& point) const {
  const auto [first, second] = std::minmax(triangle.corner[static_cast<std::size_t>(next[across])],
                                           triangle.corner[static_cast<std::size_t>(last[across])]);
  const Point &a = m_nodes[static_cast<std::size_t>(first)], &b = m_nodes[static_cast<std::size_t>(second)];
  const double dx = b.x - a.x, dy = b.y - a.y;
  const double along = std::fabs(dx) > std::fabs(dy) ? (point.x - a.x) / dx : (point.y - a.y) / dy;
  return a.z + along * (b.z - a.z);
}

double Triangulation::InPlane(const Place& place, const Point& point) const {
  constexpr double flat = 1e-6;
  const Triangle& triangle = m_triangles[static_cast<std::size_t>(place.facet)];
  const auto node = [&](int i) -> const Point& {
    return m_nodes[static_cast<std::size_t>(triangle.corner[static_cast<std::size_t>(i)])];
  };
  if (place.Zeros() > 1) return node(place.FirstNonZero()).z;
  if (place.Zeros() == 1) return OnEdge(triangle, place.FirstZero(), point);
  auto [first, second, third] = place.areas;
  const Point &a = node(0), &b = node(1), &c = node(2);
  const double width = std::max({a.x, b.x, c.x}) - std::min({a.x, b.x, c.x}),
               height = std::max({a.y, b.y, c.y}) - std::min({a.y, b.y, c.y});
  if (first + second + third < flat * (width * width + height * height)) {  // rounding errors would be too large
    first = ExactTurn(b, c, point);
    second = ExactTurn(c, a, point);
    third = ExactTurn(a, b, point);
  }
  return a.z + (second * (b.z - a.z) + third * (c.z - a.z)) / (first + second + third);
}

double Triangulation::Linear(double x, double y, Facet& near) const {
  if (m_triangles.empty() || !IsUsable({x, y, 0})) return unknown;
  const Point point{x, y, 0};
  const Place place = Find(point, near);
  near = place.facet;
  return IsOutside(m_triangles[static_cast<std::size_t>(near)]) ? unknown : InPlane(place, point);
}

// Finds the centre of the circle through three counterclockwise points; false if they are nearly on one line.
static bool FindCentre(const ScatteredPoint& first, const ScatteredPoint& second, const ScatteredPoint& third,
                       ScatteredPoint& out) {
  constexpr double flatness = 1e-7;
  const double ax = second.x - first.x, ay = second.y - first.y, bx = third.x - first.x, by = third.y - first.y;
  const double area = ax * by - ay * bx, squareA = ax * ax + ay * ay, squareB = bx * bx + by * by;
  if (!(area > flatness * std::sqrt(squareA * squareB))) return false;
  out = {first.x + (by * squareA - ay * squareB) / (2 * area), first.y + (ax * squareB - bx * squareA) / (2 * area), 0};
  return true;
}

double Triangulation::NaturalNeighbor(double x, double y, Facet& near) const {
  if (m_triangles.empty() || !IsUsable({x, y, 0})) return unknown;
  const Point point{x, y, 0};
  Place place = Find(point, near);
  near = place.facet;
  const Triangle& found = m_triangles[static_cast<std::size_t>(near)];
  if (IsOutside(found)) return unknown;
  std::int32_t start = place.facet, second = -1;
  if (place.Zeros() > 1) return InPlane(place, point);
  if (place.Zeros() == 1) {
    second = found.neighbour[static_cast<std::size_t>(place.FirstZero())];
    if (IsOutside(m_triangles[static_cast<std::size_t>(second)])) return InPlane(place, point);
    if (second < start) std::swap(start, second);
  }

  // The triangles that the point would replace form a hole. These are its edges, in counterclockwise order:
  struct Side {
    std::int32_t triangle;  // in the hole
    int across;             // the corner opposite to the edge
  };
  thread_local std::vector<Side> open;
  thread_local std::vector<Side> boundary;
  open.clear();
  boundary.clear();
  for (int i = 2; i >= 0; --i) open.push_back({start, i});
  for (std::size_t steps = 0; !open.empty(); ++steps) {
    const auto [triangle, across] = open.back();
    open.pop_back();
    const Triangle& inside = m_triangles[static_cast<std::size_t>(triangle)];
    const std::int32_t beyond = inside.neighbour[static_cast<std::size_t>(across)];
    const Triangle& other = m_triangles[static_cast<std::size_t>(beyond)];
    if (beyond == second || (!IsOutside(other) && CircleHolds(other, point))) {
      if (steps > m_triangles.size()) return InPlane(place, point);  // rounding errors would make the search endless
      const int entry = other.neighbour[0] == triangle ? 0 : other.neighbour[1] == triangle ? 1 : 2;
      open.push_back({beyond, last[entry]});
      open.push_back({beyond, next[entry]});
    } else {
      boundary.push_back({triangle, across});
    }
  }

  // Corners of the new Voronoi cell are the centres of the circles through the point and two neighbours on the
  // boundary; corners of the old cells are those of the triangles in the hole. If three points are nearly on one line,
  // as near the hull, the centre is too far away to be computed. All coordinates are relative to the point.
  const auto offset = [&](std::int32_t node) {
    const Point& corner = m_nodes[static_cast<std::size_t>(node)];
    return Point{corner.x - x, corner.y - y, corner.z};
  };
  const auto firstOf = [&](const Side& side) {
    return m_triangles[static_cast<std::size_t>(side.triangle)].corner[static_cast<std::size_t>(next[side.across])];
  };
  double sum = 0, weights = 0;
  Point centre{};
  for (std::size_t i = 0; i <= boundary.size(); ++i) {
    const Side &side = boundary[i % boundary.size()],
               &sideBefore = boundary[(i + boundary.size() - 1) % boundary.size()];
    const std::int32_t node = firstOf(side);
    const Point a = offset(node), b = offset(firstOf(boundary[(i + 1) % boundary.size()])), before = centre;
    if (!FindCentre({}, a, b, centre)) return InPlane(place, point);
    if (i == 0) continue;
    // The area that the point takes from a neighbour is between their new border and the neighbour's old ones, which
    // lead around the node from this side of the boundary to the previous one.
    double area = before.x * centre.y - centre.x * before.y;
    Point corner = centre;
    std::int32_t triangle = side.triangle;
    for (std::size_t steps = 0;; ++steps) {
      const Triangle& inside = m_triangles[static_cast<std::size_t>(triangle)];
      Point old{};
      if (steps > boundary.size() ||
          !FindCentre(offset(inside.corner[0]), offset(inside.corner[1]), offset(inside.corner[2]), old))
        return InPlane(place, point);
      area += corner.x * old.y - old.x * corner.y;
      corner = old;
      if (triangle == sideBefore.triangle) break;
      const int nodeCorner = inside.corner[0] == node ? 0 : inside.corner[1] == node ? 1 : 2;
      triangle = inside.neighbour[static_cast<std::size_t>(next[nodeCorner])];
    }
    area += corner.x * before.y - before.x * corner.y;
    sum += area * a.z;
    weights += area;
  }
  return sum / weights;
}

}  // namespace tovi
