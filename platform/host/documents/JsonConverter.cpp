#include "platform/host/documents/JsonConverter.h"

#include "platform/host/documents/Base64.h"

namespace tovi {

static ComPtr<IRasterJSONConverter> Converter() {
  auto converter = Create<IRasterJSONConverter>(CLSID_RasterJSONConverter);
  if (!converter) throw ResultError(REGDB_E_CLASSNOTREG);
  return converter;
}

// Bytes are written as {"type": "Bytes", "base64": "AQID"}, which distinguishes them from a list of numbers.
constexpr const char16_t* bytesType = u"Bytes";
constexpr const char16_t* bytesMember = u"base64";

static Variant BytesToJSON(const VARIANT& value) {
  const auto bytes = ArrayElements<std::uint8_t>(value, VT_UI1);
  const ComPtr<IJSONObjectEx> json = MakeJSONObject();
  json->AddValue(bytesMember, Variant(FromUtf8(ToBase64(bytes.data(), bytes.size()))));
  json->AddValue(u"type", Variant(bytesType));
  return json;
}

// Returns an empty value if the JSON is not an object with bytes.
static Variant BytesFromJSON(const VARIANT& json) {
  const auto object = ObjectOf<IJSONObject>(json);
  String type, text;
  if (!TryGet(object.Get(), u"type", type) || type != bytesType || !TryGet(object.Get(), bytesMember, text)) return {};
  const std::string bytes = FromBase64(ToUtf8(text));
  Variant value = MakeArray(VT_UI1, bytes.size());
  std::ranges::copy(bytes, ArrayElements<char>(value, VT_UI1).begin());
  return value;
}

HRESULT ObjectToJSON(IUnknown* object, ComPtr<IUnknown>& out) { return Converter()->ToJSON(object, &out); }
HRESULT ObjectFromJSON(IUnknown* json, const char16_t* typeName, ComPtr<IUnknown>& out) {
  return Converter()->FromJSON(json, typeName, &out);
}

HRESULT ValueToJSON(const VARIANT& value, Variant& out) {
  if (value.vt == (VT_ARRAY | VT_UI1)) {
    out = BytesToJSON(value);
    return S_OK;
  }
  if (value.vt != VT_UNKNOWN || !value.punkVal) {
    out = Variant(value);
    return S_OK;
  }
  ComPtr<IUnknown> json;
  RETURN_IF_FAILED(ObjectToJSON(value.punkVal, json));
  out = json;
  return S_OK;
}
Variant ValueFromJSON(const VARIANT& json) {
  if (json.vt == VT_NULL) return {};
  if (Variant bytes = BytesFromJSON(json); !IsEmpty(bytes)) return bytes;
  if (const auto array = ObjectOf<IJSONArray>(json); ElementsOf(array).size() > 0)
    if (const ComPtr<IArray> objects = ObjectsFromJSON(array)) return objects;
  ComPtr<IUnknown> object;
  if (json.vt != VT_UNKNOWN || ObjectFromJSON(json.punkVal, /*typeName=*/nullptr, object) != S_OK) return json;
  return object;
}

ComPtr<IArray> ObjectsFromJSON(IJSONArray* json, const char16_t* typeName) {
  ComPtr<IArray> objects = MakeObjectArray();
  for (const Variant& element : ElementsOf(json)) {
    const auto member = ObjectOf<IJSONObject>(element);
    ComPtr<IUnknown> object;
    if (typeName && element.vt == VT_NULL) {  // an empty element of a typed list
      objects->Add(nullptr);
      continue;
    }
    if (!member) return nullptr;
    String ownType;
    const HRESULT result = ObjectFromJSON(member, TryGet(member.Get(), u"type", ownType) ? nullptr : typeName, object);
    objects->Add(Succeeded(result) && object ? object.Get() : member.Get());
  }
  return objects;
}

}  // namespace tovi
