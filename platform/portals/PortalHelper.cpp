#include "platform/portals/PortalHelper.h"

#include <mutex>

#include "platform/host/gdal/HttpRequest.h"

namespace tovi::PortalHelper {
namespace {

struct Portal {
  String address, token;
};
std::mutex mutex;
Portal connected;

bool IsIdentifier(TextView id) {
  return !id.empty() && std::ranges::all_of(id, [](char16_t c) {
    return (c >= u'0' && c <= u'9') || (c >= u'a' && c <= u'z') || (c >= u'A' && c <= u'Z') || c == u'-' || c == u'_';
  });
}

struct ItemAddress {
  String address, header;
};
HRESULT AddressOf(TextView id, ItemAddress& out) {
  const std::lock_guard lock(mutex);
  if (connected.address.empty()) return E_FAIL;
  if (!IsIdentifier(id)) return E_INVALIDARG;
  out.address = connected.address + u"/sharing/rest/content/items/" + String(id);
  if (!connected.token.empty()) out.header = u"Authorization: Bearer " + connected.token;
  return S_OK;
}

}  // namespace

void Connect(TextView address, TextView token) {
  while (address.ends_with(u'/')) address.remove_suffix(1);
  const std::lock_guard lock(mutex);
  connected = {String(address), String(token)};
}

HRESULT GetItem(TextView id, ComPtr<IJSONObject>& out) {
  return Guard([&]() -> HRESULT {
    ItemAddress item;
    std::vector<char> text;
    RETURN_IF_FAILED(AddressOf(id, item));
    RETURN_IF_FAILED(Fetch(item.address + u"?f=json", item.header, text));
    out = ParseJSONObject(FromUtf8({text.data(), text.size()}));
    return out ? S_OK : E_FAIL;
  });
}

HRESULT GetItemDataAsFile(TextView id, TextView path) {
  return Guard([&]() -> HRESULT {
    ItemAddress item;
    RETURN_IF_FAILED(AddressOf(id, item));
    return FetchToFile(item.address + u"/data", item.header, path);
  });
}

}  // namespace tovi::PortalHelper
