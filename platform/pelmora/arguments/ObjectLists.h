// Arguments that list objects of one kind: statistics, histograms, geometries.
#pragma once

#include "platform/host/documents/TypedList.h"
#include "platform/pelmora/arguments/Arguments.h"

namespace tovi {

inline bool IsNull(const VARIANT& value) {
  return IsEmpty(value) || value.vt == VT_NULL || (value.vt == VT_UNKNOWN && !value.punkVal);
}

// The elements of any kind of list, also of one in JSON or in a text with JSON. Another value is its own only element.
std::vector<Variant> LooseElementsOf(const VARIANT& value);

// What a value lists of the elements of `List`: objects, variables that hold them, or their JSON. Null elements keep
// their places. None when an element is something else.
template <class List, class Element = typename List::Element>
std::optional<std::vector<ComPtr<Element>>> ListedObjects(const VARIANT& value) {
  if (const auto list = ObjectOf<List>(value)) return ElementsOf<Element>(list.Get());
  std::vector<ComPtr<Element>> listed;
  for (const Variant& element : LooseElementsOf(value)) {
    const Variant behind = Dereference(element);
    ComPtr<IUnknown> object = ObjectOf<IUnknown>(behind);
    if (ObjectOf<IJSONObject>(behind) && Failed(ObjectFromJSON(behind.punkVal, List::elementName, object)))
      return std::nullopt;
    if (!listed.emplace_back(object.Query<Element>()) && !IsNull(behind)) return std::nullopt;
  }
  return listed;
}

// A typed get that gives an array of objects. Null and S_FALSE when there is no value, or it lists something else.
template <class List>
HRESULT HandOutAsArray(const VARIANT& value, IArray** out) {
  return GuardOut(out, [&]() -> HRESULT {
    const auto listed = ListedObjects<List>(value);
    if (IsEmpty(value) || !listed) return S_FALSE;
    const ComPtr<IArray> array = MakeObjectArray();
    for (const auto& element : *listed) RETURN_IF_FAILED(array->Add(element.template Query<IUnknown>()));
    return HandOut(array, out);
  });
}

// A typed get that gives the list in its own class. Null and `whenAbsent` when there is no value.
template <class List>
HRESULT HandOutAsList(const VARIANT& value, List** out, HRESULT whenAbsent) {
  return GuardOut(out, [&]() -> HRESULT {
    if (IsEmpty(value) || (value.vt == VT_BSTR && View(value.bstrVal).empty())) return whenAbsent;
    if (const auto list = ObjectOf<List>(value)) return HandOut(list, out);
    const auto listed = ListedObjects<List>(value);
    return listed ? HandOut(ComPtr<List>(Make<TypedList<List>>(*listed)), out) : E_NOINTERFACE;
  });
}

}  // namespace tovi
