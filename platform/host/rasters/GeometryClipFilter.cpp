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
  if (!area) return E_FAIL;
  area->ForEachRun(
      place.grid, place.column, place.row, inside.GetWidth(), inside.GetHeight(),
      [&](std::int32_t row, std::int32_t first, std::int32_t end) { inside.SetValid(first, row, end - first, 1); });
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
