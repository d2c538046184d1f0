#include "functions/change/CatalogItems.h"

#include "platform/host/geometry/Shape.h"
#include "platform/pelmora/function/Opening.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {

HRESULT CatalogItems::Find(const WKSEnvelope& extent, ISpatialReference* reference, const char16_t* argument,
                           std::vector<Input>& out) const {
  ComPtr<ILongArray> identifiers;
  const ComPtr<QueryFilter> filter = MakeQueryFilter({.geometry = MakePolygon(extent, reference)});
  HRESULT result = m_catalog->GetItemIDs(filter, &identifiers);
  if (Failed(result)) return ChainError(result, {}, argument, u"The items cannot be searched.");
  for (const std::int32_t identifier : ElementsOf(identifiers)) {
    Input& item = out.emplace_back();
    item.argument = argument;
    result = Open(identifier, item.raster);
    if (Failed(result))
      return ChainError(result, {}, argument, FormatString(u"The item %d cannot be opened.", identifier));
  }
  return S_OK;
}

HRESULT CatalogItems::Open(std::int32_t identifier, ComPtr<Raster>& out) const {
  constexpr std::size_t mostOpen = 500;
  {
    const std::lock_guard lock(m_mutex);
    if (const auto open = m_open.find(identifier); open != m_open.end()) {
      out = open->second;
      return S_OK;
    }
  }
  Variant value;
  RETURN_IF_FAILED(m_catalog->GetItemRaster(identifier, &value));
  RETURN_IF_FAILED(OpenRaster(value, out));
  const std::lock_guard lock(m_mutex);
  if (m_open.size() >= mostOpen) m_open.clear();
  m_open.emplace(identifier, out);
  return S_OK;
}

}  // namespace tovi
