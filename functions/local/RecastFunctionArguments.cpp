#include "functions/local/RecastFunctionArguments.h"

#include "platform/host/documents/JsonConverter.h"

namespace tovi {
namespace {

ComPtr<IPropertySet> SetOf(IJSONObject* json) {
  const std::vector<JSONMember> members = MembersOf(json);
  if (members.empty()) return nullptr;
  ComPtr<IPropertySet> set = MakePropertySet();
  for (const auto& [name, value] : members) set->SetProperty(name.c_str(), ValueFromJSON(value));
  return set;
}

}  // namespace

HRESULT RecastFunctionArguments::get_Arguments(IUnknown** out) {
  return GuardOut(out, [&] {
    const Variant value = Arguments.Value(*this);
    auto json = ObjectOf<IJSONObject>(value);
    if (value.vt == VT_UNKNOWN && value.punkVal && !json) return HandOut(value.punkVal, out);
    if (value.vt == VT_BSTR) json = ParseJSONObject(View(value.bstrVal));
    HandOut(SetOf(json), out);
    return *out ? S_OK : S_FALSE;
  });
}

}  // namespace tovi
