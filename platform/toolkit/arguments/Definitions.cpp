#include "platform/toolkit/arguments/Definitions.h"

#include "platform/host/documents/JsonTexts.h"
#include "platform/runtime/Files.h"
#include "platform/toolkit/arguments/Template.h"

namespace tovi {

HRESULT CreateSerializerObject(const char16_t* path, IJSONObject** out) {
  if (!out) return E_INVALIDARG;
  *out = nullptr;
  return Guard([&]() -> HRESULT {
    String text;
    RETURN_IF_FAILED(ReadFile(View(path), text));
    const ComPtr<IJSONObject> json = ParseJSONObject(text);
    return json ? CopyToOut(json, out) : E_FAIL;
  });
}

HRESULT GetCachedDefinitionFile(IRasterFunctionArguments* arguments, IJSONObject** out) {
  if (!arguments || !out) return E_INVALIDARG;
  *out = nullptr;
  return Guard([&]() -> HRESULT {
    Variant stored;
    RETURN_IF_FAILED(arguments->GetValue(cachedDefinitionName, &stored));
    const Variant value = Dereference(stored);
    if (value.vt != VT_BSTR) return S_FALSE;
    const ComPtr<IJSONObject> json = ParseJSONObject(View(value.bstrVal));
    return json ? CopyToOut(json, out) : E_FAIL;
  });
}

HRESULT GetDefinition(const VARIANT& value, IJSONObject** out) {
  return GuardOut(out, [&]() -> HRESULT {
    if (const auto json = ObjectOf<IJSONObject>(value)) return CopyToOut(json, out);
    if (value.vt != VT_BSTR || View(value.bstrVal).empty()) return S_FALSE;
    if (const ComPtr<IJSONObject> json = ParseJSONObject(View(value.bstrVal))) return CopyToOut(json, out);
    return CreateSerializerObject(value.bstrVal, out);
  });
}

ComPtr<IJSONObject> FindDefinition(const BasicFunctionArguments& arguments, const ArgumentRow& file,
                                   const ArgumentRow& definition, String& fault) {
  ComPtr<IJSONObject> found;
  const Variant path = arguments.ValueOf(file);
  if (path.vt == VT_BSTR) CreateSerializerObject(path.bstrVal, &found);
  if (!found) GetCachedDefinitionFile(const_cast<BasicFunctionArguments*>(&arguments), &found);  // only reads it
  if (!found) GetDefinition(arguments.ValueOf(definition), &found);
  String text;
  if (!found && path.vt == VT_BSTR && Succeeded(ReadFile(View(path.bstrVal), text))) fault = FaultInJSON(text);
  return found;
}

void RefreshCachedDefinition(BasicFunctionArguments& arguments, const ArgumentRow& file,
                             const ArgumentRow& definition) {
  if (dynamic_cast<const PathSearch*>(DataPlaces::Current())) return;  // this only searches for paths
  Guard([&]() -> HRESULT {
    if (ObjectOf<IJSONObject>(arguments.Value(cachedDefinitionName))) return S_FALSE;  // set by the caller
    ComPtr<IJSONObject> found;
    if (const Variant path = arguments.ValueOf(file); path.vt == VT_BSTR) CreateSerializerObject(path.bstrVal, &found);
    if (!found) GetDefinition(arguments.ValueOf(definition), &found);
    String text;
    if (!found) return S_FALSE;
    RETURN_IF_FAILED(TextOf(found, text));
    return arguments.PutValue(cachedDefinitionName, Variant(text));
  });
}

HRESULT LoadCachedDefinition(BasicFunctionArguments& arguments, const ArgumentRow& definition) {
  ComPtr<IJSONObject> json;
  const HRESULT result = GetCachedDefinitionFile(&arguments, &json);
  if (result != S_OK) return Failed(result) ? E_FAIL : S_OK;
  return Guard([&] { return arguments.PutValue(definition.name, Variant(json)); });
}

}  // namespace tovi
