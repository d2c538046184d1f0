// Arguments with a list of objects of one type: statistics, histograms, geometries.
#pragma once

#include "platform/host/documents/TypedList.h"
#include "platform/toolkit/arguments/Arguments.h"

namespace tovi {

inline bool IsNull(const VARIANT& value) {
  return IsEmpty(value) || value.vt == VT_NULL || (value.vt == VT_UNKNOWN && !value.punkVal);
}

// Returns the elements of any kind of list, including one in JSON or in a text with JSON. For any other value, the
// result contains only this value.
std::vector<Variant> ElementsOfAnyList(const VARIANT& value);

// Returns the elements of `List` in a value: objects, template variables that contain objects, or their JSON. Null
// elements are kept. Returns nothing if an element is of another type.
template <class List, class Element = typename List::Element>
std::optional<std::vector<ComPtr<Element>>> ListedObjects(const VARIANT& value) {
  if (const auto list = ObjectOf<List>(value)) return ElementsOf<Element>(list.Get());
  std::vector<ComPtr<Element>> listed;
  for (const Variant& element : ElementsOfAnyList(value)) {
    const Variant target = Dereference(element);
    ComPtr<IUnknown> object = ObjectOf<IUnknown>(target);
    if (ObjectOf<IJSONObject>(target) && Failed(ObjectFromJSON(target.punkVal, List::elementName, object)))
      return std::nullopt;
    if (!listed.emplace_back(object.Query<Element>()) && !IsNull(target)) return std::nullopt;
  }
  return listed;
}

// For typed getters that return an array of objects. Null and S_FALSE if there is no value, or one of another type.
template <class List>
HRESULT CopyToOutAsArray(const VARIANT& value, IArray** out) {
  return GuardOut(out, [&]() -> HRESULT {
    const auto listed = ListedObjects<List>(value);
    if (IsEmpty(value) || !listed) return S_FALSE;
    const ComPtr<IArray> array = MakeObjectArray();
    for (const auto& element : *listed) RETURN_IF_FAILED(array->Add(element.template Query<IUnknown>()));
    return CopyToOut(array, out);
  });
}

// For typed getters that return the list in its own class. Null and `codeIfAbsent` if there is no value.
template <class List>
HRESULT CopyToOutAsList(const VARIANT& value, List** out, HRESULT codeIfAbsent) {
  return GuardOut(out, [&]() -> HRESULT {
    if (IsEmpty(value) || (value.vt == VT_BSTR && View(value.bstrVal).empty())) return codeIfAbsent;
    if (const auto list = ObjectOf<List>(value)) return CopyToOut(list, out);
    const auto listed = ListedObjects<List>(value);
    return listed ? CopyToOut(ComPtr<List>(Make<TypedList<List>>(*listed)), out) : E_NOINTERFACE;
  });
}

}  // namespace tovi
