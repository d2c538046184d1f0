#include "platform/host/gdal/CloudAccess.h"

#include <cpl_vsi.h>

#include <algorithm>

#include "platform/host/documents/Json.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

// Counts the signed paths among the texts in a JSON value.
int GrantAll(const Variant& value) {
  if (value.vt == VT_BSTR) return GrantCloudAccess(View(value.bstrVal)) != View(value.bstrVal);
  int granted = 0;
  if (const auto array = ObjectOf<IJSONArray>(value))
    for (const Variant& element : ElementsOf(array.Get())) granted += GrantAll(element);
  const auto object = ObjectOf<IJSONObject>(value);
  std::int32_t count = 0;
  if (object) object->get_Count(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    BString name;
    Variant member;
    object->get_Member(i, &name, &member);
    granted += GrantAll(member);
  }
  return granted;
}

}  // namespace

String GrantCloudAccess(TextView path) {
  const bool isSigned = path.starts_with(u"/vsiaz/") || path.starts_with(u"/vsiadls/");
  const std::size_t query = isSigned ? path.find(u'?') : TextView::npos;
  if (query == TextView::npos) return String(path);
  const std::size_t end = std::min(path.find(u'\\', query), path.size());  // before an item of the file
  const std::size_t storage = path.find(u'/', path.find(u'/', 1) + 1);
  VSISetPathSpecificOption(ToUtf8(path.substr(0, std::min(storage, query))).c_str(), "AZURE_SAS",
                           ToUtf8(path.substr(query + 1, end - query - 1)).c_str());
  return String(path.substr(0, query)).append(path.substr(end));
}

HRESULT RegisterConnectionsInZSTAC(TextView catalog) {
  std::vector<char> text;
  RETURN_IF_FAILED(ReadFile(catalog, text));
  return GrantAll(ParseJSONObject(FromUtf8({text.data(), text.size()}))) > 0 ? S_OK : S_FALSE;
}

bool IsCloudStorage(TextView path) {
  constexpr TextView prefixes[] = {u"/vsis3/", u"/vsigs/", u"/vsiaz/", u"/vsiadls/", u"/vsioss/", u"/vsiswift/"};
  return std::ranges::any_of(prefixes, [&](TextView prefix) { return path.starts_with(prefix); });
}

}  // namespace tovi
