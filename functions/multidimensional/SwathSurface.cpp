#include "functions/multidimensional/SwathSurface.h"

#include <algorithm>
#include <numbers>

#include "platform/host/pixels/PixelRows.h"

namespace tovi {
namespace {

constexpr double beyondEquator = 30;  // so far each half reaches into the other one, for the triangles on the equator

// The stereographic projection, which keeps the shapes of small triangles. NaN for places of the other half.
WKSPoint ToPolarPlane(const WKSPoint& place, double fromPole, double farthest) {
  constexpr double radians = std::numbers::pi / halfCircle;
  if (!(fromPole <= farthest)) return {};
  const double distance = std::tan(fromPole * radians / 2);
  return {distance * std::cos(place.x * radians), distance * std::sin(place.x * radians)};
}
WKSPoint ToNorth(const WKSPoint& place) { return ToPolarPlane(place, highest - place.y, highest); }
WKSPoint ToSouth(const WKSPoint& place) { return ToPolarPlane(place, highest + place.y, highest); }

HRESULT BuildHalf(const std::vector<ScatteredPoint>& all, double pole, Triangulation& out) {
  std::vector<ScatteredPoint> half;
  for (const ScatteredPoint& point : all) {
    const WKSPoint at = ToPolarPlane({point.x, point.y}, std::fabs(pole - point.y), highest + beyondEquator);
    if (!at.IsEmpty()) half.push_back({at.x, at.y, point.z});
  }
  return out.Build(std::move(half));
}

// Gives the pixels without a value those of a further surface.
HRESULT AddSurface(const Triangulation& surface, toviInterpolationMethod method, const BlockPlace& place,
                   PixelBlock& block, ToPlane toPlane = nullptr) {
  if (surface.Nodes().empty()) return S_OK;
  const auto more = PixelBlock::Create(block.Width(), block.Height(), 1, rstF64);
  RETURN_IF_FAILED(GridSurface(surface, method, place, *more, toPlane));
  const std::int64_t count = std::int64_t{block.Width()} * block.Height();
  BitMask mask = block.Mask(0);
  const BitMask found = more->Mask(0);
  const double* const values = more->Pixels<double>(0);
  for (std::int64_t i = 0; i < count; ++i) {
    if (!found.IsValid(i) || mask.IsValid(i)) continue;
    mask.SetValid(i);
    StorePixels(values + i, block, 0, i, 1, Store::RoundClamp);
  }
  return S_OK;
}

}  // namespace

HRESULT SwathSurface::Build(const CellPlaces& places, const std::vector<double>& values) {
  const SwathPoints points(places, values);
  m_holdsPole = HoldsPole(places);
  if (!m_holdsPole) return m_map.Build(points.InOnePiece());
  const std::vector<ScatteredPoint> all = points.All();
  RETURN_IF_FAILED(BuildHalf(all, highest, m_north));
  return BuildHalf(all, -highest, m_south);
}

HRESULT SwathSurface::Grid(toviInterpolationMethod method, const BlockPlace& place, PixelBlock& block) const {
  block.Clear();
  if (m_holdsPole) {
    RETURN_IF_FAILED(AddSurface(m_north, method, place, block, ToNorth));
    return AddSurface(m_south, method, place, block, ToSouth);
  }
  if (m_map.Nodes().empty()) return S_OK;
  const auto [left, right] = std::ranges::minmax(m_map.Nodes(), {}, &ScatteredPoint::x);
  const double width = place.grid.CellWidth();
  const double first = place.grid.extent.xmin + static_cast<double>(place.column) * width;
  for (const double turn : {0.0, wholeCircle, -wholeCircle}) {
    if (first + turn > right.x || first + turn + block.Width() * width < left.x) continue;
    tovi::Grid turned = place.grid;
    turned.extent.xmin += turn;
    turned.extent.xmax += turn;
    RETURN_IF_FAILED(AddSurface(m_map, method, {turned, place.column, place.row}, block));
  }
  return S_OK;
}

}  // namespace tovi
