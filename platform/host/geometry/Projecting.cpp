#include "platform/host/geometry/Projecting.h"

#include <map>
#include <numbers>

#include "platform/host/geometry/CellSize.h"
#include "platform/host/geometry/MapReach.h"
#include "platform/parallel/FunctionRef.h"

namespace tovi {
namespace {

bool HasMethod(ISpatialReference* map, std::initializer_list<TextView> names) {
  if (!IsProjected(map)) return false;
  const BString definition = CallGetter(map, &ISpatialReference::get_WellKnownText);
  return std::ranges::any_of(names, [&](TextView name) {
    return TextView(definition.Text()).find(u"METHOD[\"" + String(name)) != TextView::npos;
  });
}

bool IsMercator(ISpatialReference* map) {
  return HasMethod(map, {u"Mercator", u"Popular Visualisation Pseudo Mercator"});
}

// Two adjacent points, and their projected positions.
struct Step {
  WKSPoint from, to, fromImage, toImage;

  bool HasImage() const { return !fromImage.IsEmpty() || !toImage.IsEmpty(); }
  // Returns the distance of the projected positions relative to `size`, on the axis where it is larger; infinite if one
  // is missing.
  double Jump(NumberPair size) const {
    if (fromImage.IsEmpty() != toImage.IsEmpty()) return std::numeric_limits<double>::infinity();
    return std::fmax(std::fabs(toImage.x - fromImage.x) / size.x, std::fabs(toImage.y - fromImage.y) / size.y);
  }
};

// Projects points in place.
using PointProjection = FunctionRef<HRESULT(std::span<WKSPoint>)>;

// Extends the bounds to an edge of the map, like the date line or the horizon, that lies between the points of a step.
// Bisects the step to find it.
HRESULT ExtendToEdge(Step step, NumberPair size, PointProjection toMap, WKSEnvelope& bounds) {
  constexpr int halvings = 48;
  const double jump = step.Jump(size);
  for (int i = 0; i < halvings; ++i) {
    const WKSPoint middle{(step.from.x + step.to.x) / 2, (step.from.y + step.to.y) / 2};
    WKSPoint image = middle;
    RETURN_IF_FAILED(toMap({&image, 1}));
    const Step first{step.from, middle, step.fromImage, image}, second{middle, step.to, image, step.toImage};
    if (image.IsEmpty() && !step.fromImage.IsEmpty() && !step.toImage.IsEmpty())  // a gap, which has two edges
      RETURN_IF_FAILED(ExtendToEdge(second, size, toMap, bounds));
    step = first.HasImage() && !(second.Jump(size) > first.Jump(size)) ? first : second;
    if (std::isfinite(jump) && !(step.Jump(size) > jump / 2)) break;  // the map is only stretched here, not cut open
  }
  const WKSPoint sides[] = {step.fromImage, step.toImage};
  bounds = Union(bounds, BoundsOf(sides));
  return S_OK;
}

// Extends the bounds to all longitudes if the envelope contains a pole.
void IncludePoles(const WKSEnvelope& envelope, ISpatialReference* from, ISpatialReference* to, WKSEnvelope& bounds) {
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
  const double end = halfWorld * RadiusRelativeToEarth(reference) / metersPerUnit;
  out = {-end, -end, end, end};
  return true;
}

MapStretch::MapStretch(ISpatialReference* map)
    : m_isMercator(IsMercator(map)), m_isEqualArea(HasMethod(map, {u"Lambert Cylindrical Equal Area"})) {
  constexpr double degree = std::numbers::pi / 180, farEast = 1e5;
  const double radius = 6378137 * RadiusRelativeToEarth(map);
  double metersPerUnit = 0;
  if ((!m_isMercator && !m_isEqualArea && !HasMethod(map, {u"Equidistant Cylindrical"})) ||
      map->get_MetersPerUnit(&metersPerUnit) != S_OK || !(metersPerUnit > 0))
    return;
  const ComPtr<ISpatialReference> degrees = GeographicSystemOf(map);
  // Some projections reduce the scale at the equator, so it is measured there.
  WKSPoint equator{0, 0};
  if (Failed(Project({&equator, 1}, degrees, map)) || equator.IsEmpty()) return;
  WKSPoint ends[] = {equator, {equator.x + farEast, equator.y}};
  if (Failed(Project(ends, map, degrees)) || ends[0].IsEmpty() || ends[1].IsEmpty()) return;
  const double atEquator = farEast / (std::fabs(std::remainder(ends[1].x - ends[0].x, 360)) * degree);
  m_equatorY = equator.y;
  m_scaleAtEquator = atEquator * metersPerUnit / radius;
  m_radius = m_isMercator ? atEquator : radius / metersPerUnit / (m_isEqualArea ? m_scaleAtEquator : 1);
}

NumberPair MapStretch::At(double y) const {
  const double up = (y - m_equatorY) / m_radius;
  if (m_radius == 0 || !std::isfinite(up)) return {1, 1};
  if (m_isMercator) return {m_scaleAtEquator * std::cosh(up), m_scaleAtEquator * std::cosh(up)};
  constexpr double atPole = 1e-6;  // the least length of a parallel, relative to the equator
  const double latitude = m_isEqualArea ? std::asin(std::clamp(up, -1.0, 1.0)) : up;
  const double wider = m_scaleAtEquator / std::max(std::cos(latitude), atPole);
  return {wider, m_isEqualArea ? 1 / wider : 1};
}

double WidthOfGlobe(ISpatialReference* reference) {
  thread_local std::map<ComPtr<ISpatialReference>, double> known;  // equal definitions are one object
  const auto [entry, isNew] = known.try_emplace(reference);
  WKSEnvelope world;
  if (isNew) entry->second = IsGeographic(reference) ? 360 : GetHorizon(reference, world) ? world.Width() : 0;
  return entry->second;
}

std::vector<double> FullTurnShiftsOnto(const WKSEnvelope& extent, ISpatialReference* reference, double xmin,
                                       double xmax) {
  const double globeWidth = WidthOfGlobe(reference);
  const double farthest = 2 * globeWidth;  // coordinates farther away are not on this map
  const double west = std::min(extent.xmin, xmin), east = std::max(extent.xmax, xmax);
  std::vector<double> shifts;
  if (globeWidth > 0 && west >= -farthest && east <= farthest)
    for (double turns = std::ceil((extent.xmin - xmax) / globeWidth); turns * globeWidth <= extent.xmax - xmin; ++turns)
      shifts.push_back(turns * globeWidth);
  else if (xmin <= extent.xmax && xmax >= extent.xmin) shifts.push_back(0);
  return shifts;
}

WKSEnvelope LimitToOneTurn(const WKSEnvelope& together, std::span<const WKSEnvelope> rasters,
                           ISpatialReference* reference) {
  constexpr double rounding = 1e-6, mostTurns = 1.1;  // a raster of the whole globe may repeat its first column
  const double globeWidth = WidthOfGlobe(reference);
  if (!(globeWidth > 0 && together.Width() > globeWidth * (1 + rounding))) return together;
  WKSEnvelope once{together.xmin, together.ymin, together.xmin + globeWidth, together.ymax};
  for (const WKSEnvelope& raster : rasters) {
    if (raster.Width() < globeWidth * (1 - rounding) || raster.Width() > globeWidth * mostTurns) continue;
    once.xmin = raster.xmin;
    once.xmax = raster.xmax;
    break;
  }
  return once;
}

WKSEnvelope PartOf(const WKSEnvelope& extent, ISpatialReference* reference, const WKSEnvelope& envelope) {
  WKSEnvelope part, touched;  // `touched` has no width, and is used only if there is no other part
  for (const double shift : FullTurnShiftsOnto(extent, reference, envelope.xmin, envelope.xmax)) {
    const WKSEnvelope piece =
        Intersection(extent, {envelope.xmin + shift, envelope.ymin, envelope.xmax + shift, envelope.ymax});
    if (piece.Width() > 0) part = Union(part, piece);
    else if (touched.IsEmpty()) touched = piece;
  }
  return part.IsEmpty() ? touched : part;
}

// Computes the bounds of a projected envelope; empty if no point can be projected.
static HRESULT FindBounds(const WKSEnvelope& envelope, PointProjection toMap, WKSEnvelope& out) {
  // Includes the inside, because the edges alone do not determine the bounds.
  constexpr std::size_t side = 21;
  std::vector<WKSPoint> points;
  for (std::size_t row = 0; row < side; ++row)
    for (std::size_t column = 0; column < side; ++column)
      points.push_back({std::lerp(envelope.xmin, envelope.xmax, static_cast<double>(column) / (side - 1)),
                        std::lerp(envelope.ymin, envelope.ymax, static_cast<double>(row) / (side - 1))});
  std::vector<WKSPoint> images = points;
  RETURN_IF_FAILED(toMap(images));
  out = BoundsOf(images);
  const NumberPair size{out.Width(), out.Height()};
  for (std::size_t i = 0; i < points.size(); ++i)  // and the next points in its row and its column
    for (const std::size_t next : {i % side + 1 < side ? i + 1 : i, i + side < points.size() ? i + side : i})
      if (const Step step{points[i], points[next], images[i], images[next]}; step.Jump(size) > 0.5)
        RETURN_IF_FAILED(ExtendToEdge(step, size, toMap, out));  // the map may be cut open between them
  return S_OK;
}

HRESULT ProjectVisible(WKSEnvelope& envelope, ISpatialReference* from, ISpatialReference* to) {
  if (envelope.IsEmpty() || !NeedProjecting(from, to)) return S_OK;
  WKSEnvelope bounds;
  const auto toMap = [&](std::span<WKSPoint> points) { return Project(points, from, to); };
  RETURN_IF_FAILED(FindBounds(envelope, toMap, bounds));
  IncludePoles(envelope, from, to, bounds);
  // Clips to the map, except if everything lies outside.
  if (WKSEnvelope horizon; GetHorizon(to, horizon))
    if (const WKSEnvelope cut = Intersection(bounds, horizon); cut.Width() > 0 && cut.Height() > 0) bounds = cut;
  envelope = bounds;
  return S_OK;
}

HRESULT Project(WKSEnvelope& envelope, ISpatialReference* from, ISpatialReference* to) {
  WKSEnvelope projected = envelope;
  RETURN_IF_FAILED(ProjectVisible(projected, from, to));
  if (projected.IsEmpty() && !envelope.IsEmpty()) return E_FAIL;
  envelope = projected;
  return S_OK;
}

HRESULT ProjectRaster(WKSEnvelope& extent, ISpatialReference* from, ISpatialReference* to) {
  constexpr double nearlyAll = 0.9;  // as a fraction of the map's width
  const WKSEnvelope source = extent;
  RETURN_IF_FAILED(Project(extent, from, to));
  const double globeWidth = NeedProjecting(from, to) ? WidthOfGlobe(to) : 0;
  if (!(globeWidth > 0 && extent.Width() > nearlyAll * globeWidth)) return S_OK;
  WKSEnvelope shifted;  // the extent if longitudes are counted from 0, and not from -180
  RETURN_IF_FAILED(FindBounds(
      source,
      [&](std::span<WKSPoint> points) {
        const HRESULT result = Project(points, from, to);
        for (WKSPoint& point : points)
          if (point.x < 0) point.x += globeWidth;
        return result;
      },
      shifted));
  if (shifted.Width() > nearlyAll * globeWidth || shifted.IsEmpty()) return S_OK;
  extent.xmin = shifted.xmin;
  extent.xmax = shifted.xmax;
  return S_OK;
}

HRESULT Project(std::span<WKSPoint> points, ISpatialReference* from, ISpatialReference* to) {
  if (!NeedProjecting(from, to)) return S_OK;
  std::vector<double> x(points.size()), y(points.size());
  for (std::size_t i = 0; i < points.size(); ++i) {
    x[i] = points[i].x;
    y[i] = points[i].y;
  }
  if (!TransformPoints(from, to, x, y)) return E_FAIL;
  for (std::size_t i = 0; i < points.size(); ++i) points[i] = {x[i], y[i]};
  return S_OK;
}

HRESULT ProjectCellSize(const WKSEnvelope& extent, ISpatialReference* from, ISpatialReference* to, NumberPair& cell) {
  if (!NeedProjecting(from, to)) return S_OK;
  const double globeWidth = WidthOfGlobe(to);
  std::vector<NumberPair> sizes;
  const auto measureAt = [&](std::span<const NumberPair> places) -> HRESULT {
    std::vector<WKSPoint> ends;  // ends of the cell's axes, at each position
    for (const NumberPair& place : places) {
      const double x = extent.xmin + place.x * extent.Width(), y = extent.ymin + place.y * extent.Height();
      ends.insert(ends.end(), {{x - cell.x / 2, y}, {x + cell.x / 2, y}, {x, y + cell.y / 2}, {x, y - cell.y / 2}});
    }
    RETURN_IF_FAILED(Project(ends, from, to));
    const auto difference = [&](WKSPoint a, WKSPoint b) {
      return WKSPoint{globeWidth > 0 ? std::remainder(b.x - a.x, globeWidth) : b.x - a.x, b.y - a.y};
    };
    for (std::size_t i = 0; i < ends.size(); i += 4) {
      const NumberPair size = SizeOnAxes(difference(ends[i], ends[i + 1]), difference(ends[i + 2], ends[i + 3]));
      if (size.x > 0 && size.y > 0 && std::isfinite(size.x + size.y)) sizes.push_back(size);
    }
    return S_OK;
  };
  // The middle first, then the middles of the four quarters.
  constexpr NumberPair places[] = {{0.5, 0.5}, {0.25, 0.25}, {0.75, 0.25}, {0.25, 0.75}, {0.75, 0.75}};
  RETURN_IF_FAILED(measureAt(places));
  if (sizes.empty()) {  // some tiles have only a corner on the globe
    constexpr int side = 20;
    std::vector<NumberPair> all;
    for (int i = 0; i < side * side; ++i) all.push_back({(i % side + 0.5) / side, (i / side + 0.5) / side});
    RETURN_IF_FAILED(measureAt(all));
  }
  if (sizes.empty()) return E_FAIL;
  const NumberPair middle = sizes.front();
  const auto sizeOn = [&](double NumberPair::*axis) {
    constexpr double torn = 4;  // so many times the usual size: a pole or the edge of the map distorts the cell
    std::ranges::sort(sizes, {}, axis);
    const double usual = sizes[(sizes.size() - 1) / 2].*axis;
    return middle.*axis > torn * usual ? usual : middle.*axis;
  };
  cell = {sizeOn(&NumberPair::x), sizeOn(&NumberPair::y)};
  return S_OK;
}

HRESULT FitCells(const Grid& raster, ISpatialReference* to, NumberPair& cell) {
  cell = {raster.CellWidth(), raster.CellHeight()};
  RETURN_IF_FAILED(ProjectCellSize(raster.extent, raster.reference, to, cell));
  if (NeedProjecting(raster.reference, to)) cell.x = cell.y = std::sqrt(cell.x * cell.y);
  return S_OK;
}

int EpsgCodeOfUtmZone(const WKSEnvelope& degrees) {
  constexpr int north = 32600, south = 32700, zones = 60;
  const double x = (degrees.xmin + degrees.xmax) / 2, y = (degrees.ymin + degrees.ymax) / 2;
  const auto zone = static_cast<int>(std::floor(std::remainder(x, 360) / 6)) + zones / 2 + 1;  // 1 begins at 180° W
  return (y < 0 ? south : north) + std::min(zone, zones);
}

HRESULT CompareCellAreas(const Grid& grid, const Grid& other, double& out) {
  NumberPair cell{grid.CellWidth(), grid.CellHeight()};
  RETURN_IF_FAILED(ProjectCellSize(grid.extent, grid.reference, other.reference, cell));
  out = cell.x * cell.y / (other.CellWidth() * other.CellHeight());
  return out > 0 ? S_OK : E_FAIL;
}

}  // namespace tovi
