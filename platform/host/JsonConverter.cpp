/*
 * Turns objects and variant values into JSON and back by handing them to a raster JSON converter,
 * which is created anew for each call.
 */
#include "platform/host/JsonConverter.h"

namespace tovi {
namespace {

// Throws instead of returning null, so the functions below can use the result at once but may
// themselves throw.
ComPtr<IRasterJSONConverter> Converter() {
  auto converter = Create<IRasterJSONConverter>(CLSID_RasterJSONConverter);
  if (!converter) throw ResultError(REGDB_E_CLASSNOTREG);
  return converter;
}

}  // namespace

HRESULT ObjectToJSON(IUnknown* object, ComPtr<IUnknown>& out) { return Converter()->ToJSON(object, &out); }
HRESULT ObjectFromJSON(IUnknown* json, const char16_t* typeName, ComPtr<IUnknown>& out) {
  return Converter()->FromJSON(json, typeName, &out);
}

HRESULT ValueToJSON(const VARIANT& value, Variant& out) {
  if (value.vt != VT_UNKNOWN || !value.punkVal) return out = Variant(value), S_OK;
  ComPtr<IUnknown> json;
  RETURN_IF_FAILED(ObjectToJSON(value.punkVal, json));
  return out = json, S_OK;
}
// JSON null becomes an empty value. Whatever the converter does not answer with S_OK is kept as
// the JSON value it was.
Variant ValueFromJSON(const VARIANT& json) {
  if (json.vt == VT_NULL) return {};
  ComPtr<IUnknown> object;
  if (json.vt != VT_UNKNOWN || ObjectFromJSON(json.punkVal, nullptr, object) != S_OK) return json;
  return object;
}

}  // namespace tovi
