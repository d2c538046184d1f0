#include "functions/display/RemapFunctionArguments.h"

#include "platform/host/geometry/JsonGeometry.h"
#include "platform/host/geometry/LayerShapes.h"
#include "platform/pelmora/function/ObjectLists.h"
#include "platform/pelmora/function/Opening.h"

namespace tovi {

HRESULT RemapFunctionArguments::get_Table(ITable** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return Guard([&]() -> HRESULT {
    if (!Table.IsGiven(*this)) return S_FALSE;
    ComPtr<ITable> table;
    RETURN_IF_FAILED(OpenTable(Table.Value(*this), table));
    return HandOut(table, out);
  });
}

// Null for what is no geometry, and for JSON of another type than the arguments name.
ComPtr<IGeometry> RemapFunctionArguments::GeometryOf(const VARIANT& element) const {
  auto geometry = ObjectOf<IGeometry>(Dereference(element));
  if (const auto json = ObjectOf<IJSONObject>(element)) ReadGeometry(json, GeometryType(*this), geometry);
  return geometry;
}

HRESULT RemapFunctionArguments::get_Geometries(IGeometryArray** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return Guard([&]() -> HRESULT {
    Variant value = Geometries.Value(*this);
    if (const auto own = ObjectOf<IGeometryArray>(value)) return HandOut(own, out);
    std::vector<ComPtr<IGeometry>> geometries;
    for (const Variant& element : LooseElementsOf(value)) {
      geometries.push_back(GeometryOf(element));
      if (element.vt == VT_BSTR) RETURN_IF_FAILED(ReadShapes(String(View(element.bstrVal)), geometries.back()));
    }
    if (geometries.empty()) return S_FALSE;
    return HandOut(ComPtr<IGeometryArray>(Make<TypedList<IGeometryArray>>(geometries)), out);
  });
}

HRESULT RemapFunctionArguments::FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) {
  return Guard([&]() -> HRESULT {
    const Variant before = Geometries.Value(*this);
    RETURN_IF_FAILED(FunctionArguments::FromJSON(json, mapper));
    ComPtr<IJSONArray> listed;
    if (!TryGet(json, Geometries, listed)) return S_OK;
    const std::vector<Variant> elements = ElementsOf(listed.Get());
    if (elements.empty()) return IsEmpty(before) ? Remove(Geometries) : PutValue(Geometries, before);
    const ComPtr<IGeometryArray> geometries = Make<TypedList<IGeometryArray>>();
    for (const Variant& element : elements)
      if (const auto geometry = GeometryOf(element)) RETURN_IF_FAILED(geometries->Add(geometry));
    // Of an empty list nobody would know that it was to limit the function.
    if (ElementsOf<IGeometry>(geometries.Get()).empty()) RETURN_IF_FAILED(geometries->Add(nullptr));
    return put_Geometries(geometries);
  });
}

}  // namespace tovi
