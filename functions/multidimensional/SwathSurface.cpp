#include "functions/multidimensional/SwathSurface.h"

#include "platform/host/pixels/PixelRows.h"

namespace tovi {

// Each half of the globe extends this many degrees beyond the equator, so that its triangles cover the equator.
constexpr double beyondEquator = 30;

// Returns NaN for points that are more than `maximum` degrees from the pole. The equator is `poleLatitude` away.
static WKSPoint ToHalf(const WKSPoint& place, double degreesFromPole, double maximum) {
  return degreesFromPole <= maximum ? ToPolarPlane(place, degreesFromPole) : WKSPoint();
}
static WKSPoint ToNorth(const WKSPoint& place) { return ToHalf(place, poleLatitude - place.y, poleLatitude); }
static WKSPoint ToSouth(const WKSPoint& place) { return ToHalf(place, poleLatitude + place.y, poleLatitude); }

static HRESULT BuildHalf(const std::vector<ScatteredPoint>& all, double pole, Triangulation& out) {
  std::vector<ScatteredPoint> half;
  for (const ScatteredPoint& point : all) {
    const WKSPoint at = ToHalf({point.x, point.y}, std::fabs(pole - point.y), poleLatitude + beyondEquator);
    if (!at.IsEmpty()) half.push_back({at.x, at.y, point.z});
  }
  return out.Build(std::move(half));
}

// Fills pixels without a value from another surface.
static HRESULT AddSurface(const Triangulation& surface, toviInterpolationMethod method, const BlockPlace& place,
                          PixelBlock& block, const ToPlane& toPlane = {}) {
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
    StorePixels(values + i, block, /*band=*/0, i, /*count=*/1, Store::RoundClamp);
  }
  return S_OK;
}

// Returns the longitude from 0 to 360.
static double NormalizeLongitude(double longitude) {
  return longitude - wholeCircle * std::floor(longitude / wholeCircle);
}

// Returns the places of the outermost cells, in order. Leaves out cells without a place.
static std::vector<WKSPoint> OutlineOf(const CellCoordinates& places) {
  std::vector<WKSPoint> outline;
  const auto add = [&](std::int32_t c, std::int32_t r) {
    const WKSPoint at{NormalizeLongitude(places.Longitude(c, r)), places.Latitude(c, r)};
    if (!at.IsEmpty()) outline.push_back(at);
  };
  const std::int32_t right = places.columns - 1, bottom = places.rows - 1;
  for (std::int32_t c = 0; c < right; ++c) add(c, 0);
  for (std::int32_t r = 0; r < bottom; ++r) add(right, r);
  for (std::int32_t c = right; c > 0; --c) add(c, bottom);
  for (std::int32_t r = bottom; r > 0; --r) add(0, r);
  return outline;
}

// Returns the latitudes at which the outline crosses a meridian, in ascending order.
static std::vector<double> CrossingsOf(const std::vector<WKSPoint>& outline, double meridian) {
  std::vector<double> latitudes;
  for (std::size_t i = 0; i < outline.size(); ++i) {
    const WKSPoint &from = outline[i], &to = outline[i + 1 < outline.size() ? i + 1 : 0];
    const double turn = LongitudeDifference(from.x, to.x), ahead = LongitudeDifference(from.x, meridian);
    if ((ahead >= 0) != (ahead >= turn)) latitudes.push_back(from.y + (to.y - from.y) * ahead / turn);
  }
  std::sort(latitudes.begin(), latitudes.end());
  return latitudes;
}

// Makes pixels outside the outline NoData. A pixel is inside if the meridian from it to a pole crosses the outline an
// odd number of times. The outline itself belongs to the inside.
static void MaskOutside(const std::vector<WKSPoint>& outline, const BlockPlace& place, PixelBlock& block) {
  constexpr double onEdge = 1e-9;
  const tovi::Grid& grid = place.grid;
  BitMask mask = block.Mask(0);
  for (std::int32_t c = 0; c < block.Width(); ++c) {
    const double x = grid.extent.xmin + (static_cast<double>(place.column + c) + 0.5) * grid.CellWidth();
    const std::vector<double> crossings[] = {CrossingsOf(outline, NormalizeLongitude(x - onEdge)),
                                             CrossingsOf(outline, NormalizeLongitude(x + onEdge))};
    for (std::int32_t r = 0; r < block.Height(); ++r) {
      const double y = grid.extent.ymax - (static_cast<double>(place.row + r) + 0.5) * grid.CellHeight();
      const auto isInside = [&](const std::vector<double>& latitudes) {
        const auto below = [&](double limit) { return std::ranges::lower_bound(latitudes, limit) - latitudes.begin(); };
        return below(y - onEdge) % 2 == 1 || below(y + onEdge) % 2 == 1;
      };
      if (std::ranges::none_of(crossings, isInside)) mask.SetInvalid(std::int64_t{r} * block.Width() + c);
    }
  }
}

HRESULT SwathSurface::Build(const CellCoordinates& places, const std::vector<double>& values) {
  m_surroundsPole = SurroundsPole(places);
  if (!m_surroundsPole) {
    m_outline = OutlineOf(places);
    return m_trianglesOnMap.Build(MakeLongitudesContinuous(PointsOf(places, values)));
  }
  const std::vector<ScatteredPoint> all = PointsOf(places, values);
  RETURN_IF_FAILED(BuildHalf(all, poleLatitude, m_north));
  return BuildHalf(all, -poleLatitude, m_south);
}

HRESULT SwathSurface::Grid(toviInterpolationMethod method, const BlockPlace& place, PixelBlock& block) const {
  block.Clear();
  if (m_surroundsPole) {
    RETURN_IF_FAILED(AddSurface(m_north, method, place, block, ToNorth));
    return AddSurface(m_south, method, place, block, ToSouth);
  }
  if (m_trianglesOnMap.Nodes().empty()) return S_OK;
  const auto [left, right] = std::ranges::minmax(m_trianglesOnMap.Nodes(), {}, &ScatteredPoint::x);
  const double width = place.grid.CellWidth();
  const double first = place.grid.extent.xmin + static_cast<double>(place.column) * width;
  for (const double turn : {0.0, wholeCircle, -wholeCircle}) {  // longitudes may differ by whole turns
    if (first + turn > right.x || first + turn + block.Width() * width < left.x) continue;
    tovi::Grid shifted = place.grid;
    shifted.extent.xmin += turn;
    shifted.extent.xmax += turn;
    RETURN_IF_FAILED(AddSurface(m_trianglesOnMap, method, {shifted, place.column, place.row}, block));
  }
  MaskOutside(m_outline, place, block);
  return S_OK;
}

}  // namespace tovi
