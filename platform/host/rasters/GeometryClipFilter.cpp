#include "platform/host/rasters/GeometryClipFilter.h"

#include "platform/host/geometry/Shape.h"

namespace tovi {

GeometryClipFilter::GeometryClipFilter(ComPtr<IGeometry> area, std::int32_t type)
    : m_area(std::move(area)), m_type(type) {}

HRESULT GeometryClipFilter::AreaIn(ISpatialReference* reference, const PolygonRasterizer*& out) const {
  const std::lock_guard lock(m_mutex);
  for (const Prepared& prepared : m_prepared)
    if (IsSameSpatialReference(prepared.reference, reference)) {
      out = &prepared.area;
      return S_OK;
    }
  ComPtr<IGeometry> projected;
  RETURN_IF_FAILED(ProjectShape(m_area, reference, projected));
  out = &m_prepared.emplace_back(Prepared{reference, PolygonRasterizer(projected)}).area;
  return S_OK;
}

HRESULT GeometryClipFilter::Select(const Place& place, BitMask& staying) const {
  staying.SetAllValid();
  const PolygonRasterizer* area = nullptr;
  RETURN_IF_FAILED(AreaIn(place.grid.reference, area));
  staying.SetAllInvalid();
  area->ForEachRun(
      place.grid, place.column, place.row, staying.GetWidth(), staying.GetHeight(),
      [&](std::int32_t row, std::int32_t first, std::int32_t end) { staying.SetValid(first, row, end - first, 1); });
  if (m_type == toviClippingInside) staying.Invert();
  return S_OK;
}

HRESULT GeometryClipFilter::Transform(PixelBlock& block, const Place& place) const {
  std::vector<std::uint8_t> bits(MaskBytes(block.Count()));
  BitMask staying(bits.data(), block.Width(), block.Height());
  RETURN_IF_FAILED(Select(place, staying));
  for (std::int32_t band = 0; band < block.Bands(); ++band) block.Mask(band).Intersect(staying);
  return S_OK;
}

}  // namespace tovi
