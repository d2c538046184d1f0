#include "functions/local/RecastFunctionArguments.h"

#include "platform/host/documents/JsonConverter.h"

namespace tovi {
namespace {

ComPtr<IPropertySet> MembersOf(IJSONObject* json) {
  ComPtr<IPropertySet> set = MakePropertySet();
  std::int32_t count = 0;
  if (json) json->get_Count(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    BString name;
    Variant value;
    json->get_Member(i, &name, &value);
    set->SetProperty(name.Get(), ValueFromJSON(value));
  }
  return count > 0 ? set : nullptr;
}

}  // namespace

HRESULT RecastFunctionArguments::get_Arguments(IUnknown** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return Guard([&] {
    const Variant value = Arguments.Value(*this);
    auto json = ObjectOf<IJSONObject>(value);
    if (value.vt == VT_UNKNOWN && !json) return HandOut(value.punkVal, out);
    if (value.vt == VT_BSTR) json = ParseJSONObject(View(value.bstrVal));
    HandOut(MembersOf(json), out);
    return *out ? S_OK : S_FALSE;
  });
}

}  // namespace tovi
