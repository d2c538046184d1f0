#include "functions/display/RemapFunctionArguments.h"

#include "platform/host/geometry/JsonGeometry.h"
#include "platform/toolkit/arguments/ObjectLists.h"
#include "platform/toolkit/arguments/Opening.h"

namespace tovi {

HRESULT RemapFunctionArguments::get_Table(ITable** out) {
  return GuardOut(out, [&]() -> HRESULT {
    if (!Table.IsGiven(*this)) return S_FALSE;
    ComPtr<ITable> table;
    RETURN_IF_FAILED(OpenTable(Table.Value(*this), table));
    return CopyToOut(table, out);
  });
}

// Ignores JSON geometries of another type than GeometryType. If none remains, the list contains one null, because an
// empty list would not restrict the function.
HRESULT RemapFunctionArguments::ReadGeometries(std::span<const Variant> elements,
                                               std::vector<ComPtr<IGeometry>>& out) const {
  for (const Variant& element : elements) {
    std::vector<ComPtr<IGeometry>> shapes(1);
    if (const auto json = ObjectOf<IJSONObject>(element)) ReadGeometry(json, GeometryType(*this), shapes.front());
    else RETURN_IF_FAILED(ReadShapesOf(element, shapes));
    std::erase(shapes, nullptr);
    out.insert(out.end(), shapes.begin(), shapes.end());
  }
  if (out.empty() && !elements.empty()) out.emplace_back();
  return S_OK;
}

HRESULT RemapFunctionArguments::get_Geometries(IGeometryArray** out) {
  return GuardOut(out, [&]() -> HRESULT {
    Variant value = Geometries.Value(*this);
    if (const auto array = ObjectOf<IGeometryArray>(value)) return CopyToOut(array, out);
    std::vector<ComPtr<IGeometry>> geometries;
    RETURN_IF_FAILED(ReadGeometries(ElementsOfAnyList(value), geometries));
    if (geometries.empty()) return S_FALSE;
    return CopyToOut(ComPtr<IGeometryArray>(Make<TypedList<IGeometryArray>>(geometries)), out);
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
    std::vector<ComPtr<IGeometry>> geometries;
    RETURN_IF_FAILED(ReadGeometries(elements, geometries));
    return put_Geometries(ComPtr<IGeometryArray>(Make<TypedList<IGeometryArray>>(geometries)));
  });
}

}  // namespace tovi
