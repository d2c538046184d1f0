#include "platform/host/geometry/Projecting.h"

#include <algorithm>
#include <cmath>

#include "platform/host/geometry/CellSize.h"

namespace tovi {
namespace {

WKSEnvelope BoundsOf(std::span<const WKSPoint> points) {
  WKSEnvelope bounds;
  for (const WKSPoint& point : points) bounds = Union(bounds, {point.x, point.y, point.x, point.y});
  return bounds;
}

bool IsMercator(ISpatialReference* reference) {
  BString definition;
  if (!IsProjected(reference)) return false;
  reference->get_WellKnownText(&definition);
  const auto says = [&](TextView words) { return TextView(definition.Text()).find(words) != TextView::npos; };
  return says(u"METHOD[\"Mercator") || says(u"METHOD[\"Popular Visualisation Pseudo Mercator");
}

// Mercator's map has no poles. It ends where the world is a square, unless the envelope lies wholly beyond.
WKSEnvelope WithinMercator(const WKSEnvelope& envelope, ISpatialReference* from, ISpatialReference* to) {
  constexpr double lastLatitude = 85.0511287798066;
  if (!IsGeographic(from) || (envelope.ymin >= -lastLatitude && envelope.ymax <= lastLatitude)) return envelope;
  if (!IsMercator(to)) return envelope;
  const WKSEnvelope cut = Intersection(envelope, {envelope.xmin, -lastLatitude, envelope.xmax, lastLatitude});
  return cut.Height() > 0 ? cut : envelope;
}

// Two neighbouring points, and their images.
struct Step {
  WKSPoint from, to, fromImage, toImage;
  double Jump() const { return std::fabs(toImage.x - fromImage.x); }
};

// Where a step crosses the edge of the map, like the date line, the images reach that edge on both sides. It is found
// by halving the step.
HRESULT ReachEdge(Step step, ISpatialReference* from, ISpatialReference* to, WKSEnvelope& bounds) {
  constexpr int halvings = 48;
  const double jump = step.Jump();
  for (int i = 0; i < halvings; ++i) {
    const WKSPoint middle{(step.from.x + step.to.x) / 2, (step.from.y + step.to.y) / 2};
    WKSPoint image = middle;
    RETURN_IF_FAILED(Project({&image, 1}, from, to));
    const Step first{step.from, middle, step.fromImage, image}, second{middle, step.to, image, step.toImage};
    step = first.Jump() > second.Jump() ? first : second;
    if (!(step.Jump() > jump / 2)) return S_OK;  // the map is steep here, not torn
  }
  const WKSPoint sides[] = {step.fromImage, step.toImage};
  bounds = Union(bounds, BoundsOf(sides));
  return S_OK;
}

// At a pole all longitudes meet.
void ReachPoles(const WKSEnvelope& envelope, ISpatialReference* from, ISpatialReference* to, WKSEnvelope& bounds) {
  if (!IsGeographic(to)) return;
  for (const double latitude : {-90.0, 90.0}) {
    WKSPoint pole{0, latitude};
    if (Failed(Project({&pole, 1}, to, from))) continue;
    if (pole.x > envelope.xmin && pole.x < envelope.xmax && pole.y > envelope.ymin && pole.y < envelope.ymax)
      bounds = Union(bounds, {-180, latitude, 180, latitude});
  }
}

}  // namespace

bool GetHorizon(ISpatialReference* reference, WKSEnvelope& out) {
  constexpr double halfWorld = 20037508.342789244;  // metres
  double metersPerUnit = 0;
  if (!IsMercator(reference) || reference->get_MetersPerUnit(&metersPerUnit) != S_OK || !(metersPerUnit > 0))
    return false;
  const double end = halfWorld / metersPerUnit;
  out = {-end, -end, end, end};
  return true;
}

HRESULT Project(WKSEnvelope& envelope, ISpatialReference* from, ISpatialReference* to) {
  if (envelope.IsEmpty() || !DifferInPlace(from, to)) return S_OK;
  // The edges alone say nothing about what lies inside.
  constexpr std::size_t side = 21;
  const WKSEnvelope box = WithinMercator(envelope, from, to);
  std::vector<WKSPoint> points;
  for (std::size_t row = 0; row < side; ++row)
    for (std::size_t column = 0; column < side; ++column)
      points.push_back({std::lerp(box.xmin, box.xmax, static_cast<double>(column) / (side - 1)),
                        std::lerp(box.ymin, box.ymax, static_cast<double>(row) / (side - 1))});
  std::vector<WKSPoint> images = points;
  RETURN_IF_FAILED(Project(images, from, to));
  WKSEnvelope bounds = BoundsOf(images);
  const double halfWidth = bounds.Width() / 2;
  for (std::size_t i = 0; i < points.size(); ++i)
    for (const std::size_t next : {i % side + 1 < side ? i + 1 : i, i + side < points.size() ? i + side : i})
      if (const Step step{points[i], points[next], images[i], images[next]}; step.Jump() > halfWidth)
        RETURN_IF_FAILED(ReachEdge(step, from, to, bounds));
  ReachPoles(envelope, from, to, bounds);
  if (bounds.IsEmpty()) return E_FAIL;
  envelope = bounds;
  return S_OK;
}

HRESULT Project(std::span<WKSPoint> points, ISpatialReference* from, ISpatialReference* to) {
  if (!DifferInPlace(from, to)) return S_OK;
  std::vector<double> x(points.size()), y(points.size());
  for (std::size_t i = 0; i < points.size(); ++i) {
    x[i] = points[i].x;
    y[i] = points[i].y;
  }
  if (!TransformPoints(from, to, x, y)) return E_FAIL;
  for (std::size_t i = 0; i < points.size(); ++i) points[i] = {x[i], y[i]};
  return S_OK;
}

HRESULT ProjectCellSize(const WKSEnvelope& extent, ISpatialReference* from, ISpatialReference* to, PointPair& cell) {
  if (!DifferInPlace(from, to)) return S_OK;
  // The middle first, then the middles of the four quarters.
  constexpr PointPair places[] = {{0.5, 0.5}, {0.25, 0.25}, {0.75, 0.25}, {0.25, 0.75}, {0.75, 0.75}};
  std::vector<PointPair> sizes;
  for (const PointPair& place : places) {
    const double x = extent.xmin + place.x * extent.Width(), y = extent.ymin + place.y * extent.Height();
    WKSPoint ends[] = {{x - cell.x / 2, y}, {x + cell.x / 2, y}, {x, y + cell.y / 2}, {x, y - cell.y / 2}};
    RETURN_IF_FAILED(Project(ends, from, to));
    const auto way = [](WKSPoint a, WKSPoint b) { return WKSPoint{b.x - a.x, b.y - a.y}; };
    const PointPair size = SizeOnAxes(way(ends[0], ends[1]), way(ends[2], ends[3]));
    if (size.x > 0 && size.y > 0 && std::isfinite(size.x + size.y)) sizes.push_back(size);
  }
  if (sizes.empty()) return E_FAIL;
  const PointPair middle = sizes.front();
  std::ranges::sort(sizes, {}, &PointPair::x);
  const PointPair usual = sizes[(sizes.size() - 1) / 2];
  constexpr double torn = 4;  // times the usual width
  cell = middle.x > torn * usual.x ? usual : middle;
  return S_OK;
}

HRESULT CompareCells(const Grid& grid, const Grid& other, double& out) {
  PointPair cell{grid.CellWidth(), grid.CellHeight()};
  RETURN_IF_FAILED(ProjectCellSize(grid.extent, grid.reference, other.reference, cell));
  out = cell.x * cell.y / (other.CellWidth() * other.CellHeight());
  return out > 0 ? S_OK : E_FAIL;
}

}  // namespace tovi
