#include "framework/JSONForms.h"

#include "platform/host/documents/JsonTexts.h"
#include "platform/host/rasters/RasterHistograms.h"
#include "platform/host/tables/RecordSet.h"

namespace tovi {

// A date outside the years 100 to 9999 has no text, and becomes "<?>".
static bool ToPropertyText(const VARIANT& value, String& out) {
  if (value.vt != VT_DATE || (value.date > earliestDate && value.date < latestDate)) return To(value, out);
  out = String(u"<?>");
  return true;
}

HRESULT WritePropertySet(IRasterJSONConverter& converter, IPropertySet* set, IJSONObject* json) {
  if (!set) return E_INVALIDARG;
  Variant names, values;
  RETURN_IF_FAILED(set->GetAllProperties(&names, &values));
  const auto nameList = ArrayElements<BSTR>(names, VT_BSTR);
  for (std::size_t i = 0; i < nameList.size(); ++i) {
    const Variant value = ArrayElement(values, i);
    Variant written;
    if (value.vt == VT_UNKNOWN) {
      ComPtr<IUnknown> object;
      if (value.punkVal) RETURN_IF_FAILED(converter.ToJSON(value.punkVal, &object));
      written = object;
    } else if (String text; ToPropertyText(value, text)) {
      written = text;
    } else {
      continue;  // it has no text
    }
    RETURN_IF_FAILED(json->AddValue(nameList[i], written));
  }
  return json->AddValue(u"type", Variant(u"PropertySet"));
}

HRESULT ReadPropertySet(IRasterJSONConverter& converter, IUnknown* value, ComPtr<IUnknown>& out) {
  const auto json = Query<IJSONObject>(value);
  if (!json) return E_INVALIDARG;
  const ComPtr<IPropertySet> set = MakePropertySet();
  for (auto& [name, member] : MembersOf(json)) {
    if (const auto array = ObjectOf<IJSONArray>(member)) {
      const ComPtr<IArray> objects = ObjectsFromJSON(array);
      String text;
      if (!objects) TextOf(array, text);
      member = objects ? Variant(objects) : Variant(text);
    } else if (member.vt == VT_UNKNOWN) {
      ComPtr<IUnknown> object;
      String text;
      if (converter.FromJSON(member.punkVal, /*typeName=*/nullptr, &object) == S_OK) member = object;
      else if (Succeeded(TextOf(member.punkVal, text))) member = text;
    }
    if (!name.empty()) RETURN_IF_FAILED(set->SetProperty(name.c_str(), member));
  }
  out = set.Query<IUnknown>();
  return S_OK;
}

HRESULT WriteWorkspaceName(IRasterJSONConverter& converter, IWorkspaceName* name, IJSONObject* json) {
  BString factory, path, browseName;
  ComPtr<IPropertySet> connection;
  ComPtr<IJSONObjectEx> properties;
  RETURN_IF_FAILED(name->get_FactoryProgID(&factory));
  RETURN_IF_FAILED(name->get_PathName(&path));
  RETURN_IF_FAILED(name->get_BrowseName(&browseName));
  RETURN_IF_FAILED(name->get_ConnectionProperties(&connection));
  if (connection) {
    properties = MakeJSONObject();
    RETURN_IF_FAILED(WritePropertySet(converter, connection, properties));
  }
  RETURN_IF_FAILED(json->AddValue(u"factoryProgID", Variant(factory.Text())));
  RETURN_IF_FAILED(json->AddValue(u"namestring", Variant(path.Text())));
  RETURN_IF_FAILED(json->AddValue(u"path", Variant(path.Text())));
  RETURN_IF_FAILED(json->AddValue(u"type", Variant(u"WorkspaceName")));
  RETURN_IF_FAILED(json->AddValue(u"browsename", Variant(browseName.Text())));
  return json->AddValue(u"connectionproperties", Variant(properties));
}
HRESULT ReadWorkspaceName(IRasterJSONConverter& converter, IJSONObject* json, ComPtr<IUnknown>& out) {
  if (!json) return E_INVALIDARG;
  String path, text;
  ComPtr<IJSONObject> properties;
  if (!TryGet(json, u"path", path)) TryGet(json, u"namestring", path);
  const ComPtr<IWorkspaceName> name = MakeWorkspaceName(path);
  if (TryGet(json, u"factoryProgID", text)) RETURN_IF_FAILED(name->put_FactoryProgID(text.c_str()));
  if (TryGet(json, u"browsename", text)) RETURN_IF_FAILED(name->put_BrowseName(text.c_str()));
  if (TryGet(json, u"connectionproperties", properties)) {
    ComPtr<IUnknown> connection;
    RETURN_IF_FAILED(ReadPropertySet(converter, properties, connection));
    RETURN_IF_FAILED(name->put_ConnectionProperties(connection.Query<IPropertySet>()));
  }
  out = name.Query<IUnknown>();
  return S_OK;
}

HRESULT WriteColour(IColour* colour, IJSONObject* json) {
  std::int32_t rgb = 0;
  VARIANT_BOOL isNull = VARIANT_FALSE;
  RETURN_IF_FAILED(colour->get_RGB(&rgb));
  RETURN_IF_FAILED(colour->get_NullColor(&isNull));
  RETURN_IF_FAILED(json->AddValue(u"rgb", Variant(rgb)));
  RETURN_IF_FAILED(json->AddValue(u"null", Variant(isNull != 0)));
  std::uint8_t alpha = opaque;  // "transparency" contains the opacity, despite its name
  RETURN_IF_FAILED(colour->get_Transparency(&alpha));
  if (alpha != opaque) RETURN_IF_FAILED(json->AddValue(u"transparency", Variant(std::int32_t{alpha})));
  return json->AddValue(u"type", Variant(u"RgbColor"));
}
HRESULT ReadColour(IJSONObject* json, ComPtr<IUnknown>& out) {
  const auto colour = Create<IColour>(CLSID_RgbColor);
  std::int32_t rgb = 0;
  bool isNull = false;
  if (!json) return E_INVALIDARG;
  if (TryGet(json, u"rgb", rgb)) colour->put_RGB(rgb);
  if (TryGet(json, u"null", isNull)) colour->put_NullColor(ToVariantBool(isNull));
  if (std::int32_t alpha = 0; TryGet(json, u"transparency", alpha))
    colour->put_Transparency(static_cast<std::uint8_t>(alpha));
  out = colour.Query<IUnknown>();
  return S_OK;
}

HRESULT WriteMessage(IGPMessage* message, IJSONObject* json) {
  std::int32_t type = 0, code = 0;
  BString description;
  RETURN_IF_FAILED(message->get_MessageType(&type));
  RETURN_IF_FAILED(message->get_ErrorCode(&code));
  RETURN_IF_FAILED(message->get_Description(&description));
  RETURN_IF_FAILED(json->AddValue(u"messageType", Variant(type)));
  RETURN_IF_FAILED(json->AddValue(u"errorCode", Variant(code)));
  return json->AddValue(u"description", Variant(description.Text()));
}
HRESULT ReadMessage(IJSONObject* json, ComPtr<IUnknown>& out) {
  const auto message = Create<IGPMessage>(CLSID_GPMessage);
  std::int32_t type = 0, code = 0;
  String description;
  if (!json) return E_INVALIDARG;
  if (TryGet(json, u"messageType", type)) message->put_MessageType(type);
  if (TryGet(json, u"errorCode", code)) message->put_ErrorCode(code);
  if (TryGet(json, u"description", description)) message->put_Description(description.c_str());
  out = message.Query<IUnknown>();
  return S_OK;
}

HRESULT ReadRecordSet(IJSONObject* json, ComPtr<IUnknown>& out) {
  ComPtr<BasicTable> table;
  RETURN_IF_FAILED(ReadTable(json, table));
  out = MakeRecordSet(std::move(table)).Query<IUnknown>();
  return S_OK;
}

HRESULT ReadHistograms(IRasterJSONConverter& converter, IJSONObject* json, ComPtr<IUnknown>& out) {
  ComPtr<IJSONArray> elements;
  if (!TryGet(json, u"histograms", elements)) return E_INVALIDARG;
  const ComPtr<IRasterHistograms> histograms = MakeRasterHistograms();
  for (const Variant& element : ElementsOf(elements)) {
    ComPtr<IUnknown> histogram;
    if (!ObjectOf<IJSONObject>(element)) return E_INVALIDARG;
    RETURN_IF_FAILED(converter.FromJSON(element.punkVal, u"RasterHistogram", &histogram));
    RETURN_IF_FAILED(histograms->Add(histogram.Query<IRasterHistogram>()));
  }
  out = histograms.Query<IUnknown>();
  return S_OK;
}

HRESULT WriteArray(IRasterJSONConverter& converter, IArray* array, IJSONArray* json) {
  for (const auto& element : ElementsOf(array)) {
    if (!element) continue;
    ComPtr<IUnknown> written;
    RETURN_IF_FAILED(converter.ToJSON(element, &written));
    RETURN_IF_FAILED(json->AddValue(Variant(written)));
  }
  return S_OK;
}

ComPtr<IUnknown> ReadArray(IJSONArray* json) {
  const std::vector<Variant> elements = ElementsOf(json);
  ComPtr<IUnknown> converted;
  if (IsArrayDouble(json)) converted = ToDoubleArray(json).Query<IUnknown>();
  else if (IsArrayLong(json)) converted = ToLongArray(json).Query<IUnknown>();
  else if (!elements.empty() && elements[0].vt == VT_BSTR)
    converted = ToStringArrayWithEmptyValues(json).Query<IUnknown>();
  return converted ? converted : ComPtr<IUnknown>(json);
}

}  // namespace tovi
