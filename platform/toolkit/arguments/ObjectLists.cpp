/*
 * Turns any supported list into variants, trying the list interfaces before the text, which counts
 * as a list only if it parses as a JSON array.
 */
#include "platform/toolkit/arguments/ObjectLists.h"

namespace tovi {

std::vector<Variant> ElementsOfAnyList(const VARIANT& value) {
  if (IsEmpty(value) || (value.vt == VT_UNKNOWN && !value.punkVal)) return {};
  if (const auto variants = ObjectOf<IVariantArray>(value)) return ElementsOf(variants.Get());
  if (const auto json = ObjectOf<IJSONArray>(value)) return ElementsOf(json.Get());
  if (const auto objects = ObjectOf<IArray>(value)) {
    const std::vector<ComPtr<IUnknown>> elements = ElementsOf(objects.Get());
    return {elements.begin(), elements.end()};
  }
  if (value.vt == VT_BSTR) {
    if (View(value.bstrVal).empty()) return {};
    const ComPtr<IJSONArray> json = MakeJSONArray();
    if (Succeeded(json->Parse(value.bstrVal))) return ElementsOf(json.Get());
  }
  // A text like "a.tif" does not parse and ends here as a single element.
  return {value};
}

}  // namespace tovi
