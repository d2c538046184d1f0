#include "platform/host/JsonConverter.h"

namespace tovi {
namespace {

ComPtr<IRasterJSONConverter> Converter() {
  auto converter = Create<IRasterJSONConverter>(CLSID_RasterJSONConverter);
  if (!converter) throw ResultError(REGDB_E_CLASSNOTREG);
  return converter;
}

}  // namespace

HRESULT AddObject(IJSONObject* parent, const char16_t* name, IUnknown* object) {
  return object ? Converter()->AddObjectMember(parent, name, object) : S_OK;
}
HRESULT ObjectToJSON(IUnknown* object, ComPtr<IUnknown>& out) { return Converter()->ToJSON(object, &out); }
HRESULT ObjectFromJSON(IUnknown* json, const char16_t* typeName, ComPtr<IUnknown>& out) {
  return Converter()->FromJSON(json, typeName, &out);
}

}  // namespace tovi
