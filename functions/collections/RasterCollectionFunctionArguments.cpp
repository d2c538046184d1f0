/*
 * Turns loosely typed argument values into the interfaces that callers ask for. Each getter reads
 * the stored value afresh and, inside GuardOut, converts it by its form: a ready object, JSON or,
 * for templates, text. Query geometries in JSON go through ReadQueryGeometry, and the three
 * function getters share GetFunction.
 */
#include "functions/collections/RasterCollectionFunctionArguments.h"

#include "functions/collections/AppliedTemplate.h"
#include "platform/host/geometry/JsonGeometry.h"
#include "platform/host/geometry/Shape.h"
#include "platform/toolkit/log/RasterLog.h"

namespace tovi {

// Reads a geometry. Areas are made valid for spatial operations.
static HRESULT ReadQueryGeometry(IJSONObject* json, ComPtr<IGeometry>& out) {
  // The order sets the precedence: polygon, then envelope, then bag. Only S_OK ends the search, so
  // a reading that returns S_FALSE also moves on to the next type.
  for (const toviGeometryType type : {toviGeometryPolygon, toviGeometryEnvelope})
    if (ReadGeometry(json, type, out) == S_OK) {
      // Only polygons are united. If UniteAreas returns null, the geometry stays as it was read.
      if (const ComPtr<IGeometry> simple = type == toviGeometryPolygon ? UniteAreas(out) : nullptr) out = simple;
      return S_OK;
    }
  if (ReadGeometry(json, toviGeometryBag, out) == S_OK) {
    RasterLogMessage("RCF::GetQueryGeometryFromJSON - got geometry bag");
    return S_OK;
  }
  RasterLogMessage("RCF::GetQueryGeometryFromJSON - failed to convert to geometry");
  return E_NOINTERFACE;
}

HRESULT RasterCollectionFunctionArguments::get_AggregationDefinition(IAggregationDefinition** out) {
  return GuardOut(out, [&]() -> HRESULT {
    const auto object = ObjectOf<IUnknown>(AggregationDefinition.Value(*this));
    if (!object) return S_FALSE;
    RasterLogMessage("RasterCollectionFunctionArgments::get_AggregationDefinition - has value");
    *out = nullptr;
    // A ready definition is returned as it is; the conversion below is only for JSON objects.
    if (const auto definition = object.Query<IAggregationDefinition>()) return CopyToOut(definition, out);
    RasterLogMessage("RasterCollectionFunctionArgments::get_AggregationDefinition - no def object");
    const auto json = object.Query<IJSONObject>();
    // An object that is neither a definition nor JSON gives S_OK with a null pointer, so callers
    // must test the pointer as well as the result.
    if (!json) return S_OK;
    RasterLogMessage("RCFArguments::get_AggregationDefinition - as JSON object");
    Variant type;
    VARIANT_BOOL isTyped = VARIANT_FALSE;
    if (json->TryGetValue(u"definitionType", &type, &isTyped) == S_OK && isTyped)
      return S_FALSE;  // JSON with this member cannot be converted
    RasterLogMessage("RCFArguments::get_AggregationDefinition - from JSON");
    BString text;
    ComPtr<IAggregationDefinition> definition;
    RETURN_IF_FAILED(json->ToText(/*reserved=*/0, &text));
    ToAggregationDefinition(text, definition);
    return CopyToOut(definition, out);
  });
}

HRESULT RasterCollectionFunctionArguments::get_QueryGeometry(IGeometry** out) {
  return GuardOut(out, [&]() -> HRESULT {
    const Variant value = QueryGeometry.Value(*this);
    if (IsEmpty(value)) return S_FALSE;
    *out = nullptr;
    ComPtr<IGeometry> geometry;
    if (const auto json = ObjectOf<IJSONObject>(value)) RETURN_IF_FAILED(ReadQueryGeometry(json, geometry));
    else RETURN_IF_FAILED(ReadGeometryOf(value, geometry));
    // A reading can succeed without yielding a geometry; this turns that case into an error, so
    // S_FALSE keeps meaning that the argument is empty.
    return geometry ? CopyToOut(geometry, out) : E_NOINTERFACE;
  });
}

HRESULT RasterCollectionFunctionArguments::get_ItemFunction(IRasterFunction** out) {
  RasterLogMessage("RasterCollectionFunctionArguments::get_ItemFunction - v.vt = " +
                   std::to_string(ItemFunction.Value(*this).vt));
  return GetFunction(ItemFunction, out);
}

HRESULT RasterCollectionFunctionArguments::GetFunction(const char16_t* name, IRasterFunction** out) const {
  return GuardOut(out, [&]() -> HRESULT {
    const Variant value = Value(name);
    // Only text or an object can hold a template. An empty value or a number, such as VT_I4, ends
    // here with S_FALSE before ReadTemplate is called.
    if (value.vt != VT_BSTR && value.vt != VT_UNKNOWN) return S_FALSE;
    *out = nullptr;
    ComPtr<IRasterFunction> function;
    RETURN_IF_FAILED(ReadTemplate(value, function));
    return CopyToOut(function, out);
  });
}

}  // namespace tovi
