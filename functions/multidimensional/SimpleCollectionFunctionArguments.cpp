#include "functions/multidimensional/SimpleCollectionFunctionArguments.h"

namespace tovi {

HRESULT SimpleCollectionFunctionArguments::get_MultidimensionalInfo(IMultidimensionalInfo** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return Guard([&]() -> HRESULT {
    const Variant value = MultidimensionalInfo(*this);
    if (value.vt == VT_UNKNOWN) return HandOut(ObjectOf<IMultidimensionalInfo>(value), out);
    if (value.vt != VT_BSTR) return S_FALSE;
    const auto info = Make<tovi::MultidimensionalInfo>();
    const auto json = ParseJSONObject(View(value.bstrVal));
    if (!json) return E_INVALIDARG;
    RETURN_IF_FAILED(info->DeserializeJSONObject(nullptr, json));
    return HandOut(info, out);
  });
}

}  // namespace tovi
