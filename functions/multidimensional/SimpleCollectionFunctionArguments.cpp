#include "functions/multidimensional/SimpleCollectionFunctionArguments.h"

namespace tovi {

HRESULT SimpleCollectionFunctionArguments::get_MultidimensionalInfo(IMultidimensionalInfo** out) {
  return GuardOut(out, [&]() -> HRESULT {
    const Variant value = MultidimensionalInfo(*this);
    auto json = ObjectOf<IJSONObjectEx>(value);
    if (value.vt == VT_UNKNOWN && !json) return HandOut(ObjectOf<IMultidimensionalInfo>(value), out);
    if (value.vt == VT_BSTR) json = ParseJSONObject(View(value.bstrVal));
    else if (!json) return S_FALSE;
    if (!json) return E_INVALIDARG;
    const auto info = Make<tovi::MultidimensionalInfo>();
    RETURN_IF_FAILED(info->DeserializeJSONObject(nullptr, json));
    return HandOut(info, out);
  });
}

}  // namespace tovi
