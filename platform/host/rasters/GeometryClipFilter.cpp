#include "platform/host/rasters/GeometryClipFilter.h"

#include "platform/host/geometry/Shape.h"

namespace tovi {

GeometryClipFilter::GeometryClipFilter(ComPtr<IGeometry> area, std::int32_t type)
    : m_area(std::move(area)), m_type(type) {}

const std::optional<PolygonRasterizer>& GeometryClipFilter::AreaIn(ISpatialReference* reference) const {
  const std::lock_guard lock(m_mutex);
  for (const Prepared& prepared : m_prepared)
    if (IsSameSpatialReference(prepared.reference, reference)) return prepared.area;
  Prepared& fresh = m_prepared.emplace_back(Prepared{reference, {}});
  if (ComPtr<IGeometry> projected; Succeeded(ProjectShape(m_area, reference, projected))) fresh.area.emplace(projected);
  return fresh.area;
}

HRESULT GeometryClipFilter::MarkArea(const Place& place, BitMask& inside) const {
  const std::optional<PolygonRasterizer>& area = AreaIn(place.grid.reference);
  if (!area) return MarkByCentres(place, inside);
  area->ForEachRun(
      place.grid, place.column, place.row, inside.GetWidth(), inside.GetHeight(),
      [&](std::int32_t row, std::int32_t first, std::int32_t end) { inside.SetValid(first, row, end - first, 1); });
  return S_OK;
}

// Pixels can be carried to the area where its border cannot be carried to them, as on the disk that a satellite sees.
HRESULT GeometryClipFilter::MarkByCentres(const Place& place, BitMask& inside) const {
  const ComPtr<ISpatialReference> own = ReferenceOf(m_area);
  const std::optional<PolygonRasterizer>& area = AreaIn(own);
  if (!area) return E_FAIL;
  const double width = place.grid.CellWidth(), height = place.grid.CellHeight();
  Grid around{{}, 1, 1, own};  // one cell with a pixel's centre in its middle
  std::vector<WKSPoint> centres(static_cast<std::size_t>(inside.GetWidth()));
  for (std::int32_t row = 0; row < inside.GetHeight(); ++row) {
    for (std::size_t i = 0; i < centres.size(); ++i)
      centres[i] = {place.grid.extent.xmin + (static_cast<double>(place.column) + static_cast<double>(i) + 0.5) * width,
                    place.grid.extent.ymax - (static_cast<double>(place.row + row) + 0.5) * height};
    RETURN_IF_FAILED(Project(centres, place.grid.reference, own));
    for (std::int32_t column = 0; column < inside.GetWidth(); ++column) {
      const WKSPoint& centre = centres[static_cast<std::size_t>(column)];
      if (centre.IsEmpty()) continue;
      around.extent = {centre.x - 0.5, centre.y - 0.5, centre.x + 0.5, centre.y + 0.5};
      area->ForEachRun(around, 0, 0, 1, 1, [&](auto, auto, auto) { inside.SetValid(column, row, 1, 1); });
    }
  }
  return S_OK;
}

HRESULT GeometryClipFilter::Select(const Place& place, BitMask& staying) const {
  staying.SetAllInvalid();
  const HRESULT result = MarkArea(place, staying);
  if (Failed(result)) staying.SetAllValid();
  else if (m_type == toviClippingInside) staying.Invert();
  return result;
}

HRESULT GeometryClipFilter::Transform(PixelBlock& block, const Place& place) const {
  std::vector<std::uint8_t> bits(MaskBytes(block.Count()));
  BitMask staying(bits.data(), block.Width(), block.Height());
  RETURN_IF_FAILED(Select(place, staying));
  for (std::int32_t band = 0; band < block.Bands(); ++band) block.Mask(band).Intersect(staying);
  return S_OK;
}

}  // namespace tovi
