// Reads and writes arguments in documents: streams, XML and JSON, and the short JSON in which users write functions.
#include "platform/host/documents/JsonConverter.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/arguments/ArgumentArray.h"
#include "platform/toolkit/arguments/ArgumentValues.h"
#include "platform/toolkit/arguments/Chain.h"
#include "platform/toolkit/arguments/Naming.h"
#include "platform/toolkit/arguments/Template.h"
#include "platform/toolkit/arguments/TypedArguments.h"
#include "platform/toolkit/arguments/WrittenPlaces.h"

namespace tovi {

// Whether the JSON converter adds this member to each object. It is not an argument.
static bool IsAddedByConverter(TextView member) { return member == u"type" || member == u"_object_id"; }

// Whether the value stands for the raster to which the function is applied.
static bool IsPlaceholder(const VARIANT& value) {
  return value.vt == VT_BSTR && (View(value.bstrVal) == u"$" || View(value.bstrVal) == u"$$");
}

// Returns "Name" for "$Name", which is a variable for any argument. Empty for other values.
static TextView VariableNameOf(const VARIANT& value) {
  const TextView text = value.vt == VT_BSTR ? View(value.bstrVal) : TextView();
  const auto isNameStart = [](char16_t c) { return (c >= u'A' && c <= u'Z') || (c >= u'a' && c <= u'z') || c == u'_'; };
  return text.size() > 1 && text[0] == u'$' && isNameStart(text[1]) ? text.substr(1) : TextView();
}

static Variant MakeRasterVariable(TextView name) { return MakeVariable(name, /*isDataset=*/true); }

static HRESULT ReadRasters(IJSONArray* json, IRasterFunctionTemplateMapper* mapper, Variant& out) {
  const auto list = Create<IArray>(CLSID_ArgumentArray);
  if (!list) return REGDB_E_CLASSNOTREG;
  for (const Variant& element : ElementsOf(json)) {
    Variant value;
    RETURN_IF_FAILED(GetRasterValue(element, mapper, /*acceptsNumbers=*/true, value));
    RETURN_IF_FAILED(list->Add(AsObject(value)));
  }
  out = list;
  return S_OK;
}

Variant GetPlainValue(ArgumentKind kind, const VARIANT& json) {
  if (const TextView name = VariableNameOf(json); !name.empty()) return MakeVariable(name);
  Variant value;
  return ReadArgument({.kind = kind}, json, /*mapper=*/nullptr, value) == S_OK ? value : Variant(json);
}

HRESULT GetRasterValue(const VARIANT& json, IRasterFunctionTemplateMapper* mapper, bool acceptsNumbers, Variant& out) {
  if (IsPlaceholder(json)) {
    out = MakeRasterVariable(u"Raster");
    return S_OK;
  }
  if (const TextView name = VariableNameOf(json); !name.empty()) {
    out = MakeRasterVariable(name);
    return S_OK;
  }
  if (json.vt == VT_BSTR) {
    out = ResolveDataPath(View(json.bstrVal));
    return S_OK;
  }
  if (const auto array = ObjectOf<IJSONArray>(json)) {
    if (!acceptsNumbers || (!IsArrayLong(array) && !IsArrayDouble(array))) return ReadRasters(array, mapper, out);
    out = ToDoubleArray(array);
    return S_OK;  // a constant for each band
  }
  if (const auto object = ObjectOf<IJSONObject>(json)) {
    Variant member;
    if (TryGet(object.Get(), u"rasterFunction", member)) {
      const auto nested = Create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
      if (!nested) return REGDB_E_CLASSNOTREG;
      out = nested;
      return nested->FromJSON(object, mapper);
    }
    // In documents, objects that are used several times are references.
    if (!TryGet(object.Get(), u"type", member) && !TryGet(object.Get(), u"_object_ref_id", member)) return E_INVALIDARG;
    ComPtr<IUnknown> read;
    RETURN_IF_FAILED(ObjectFromJSON(object, /*typeName=*/nullptr, read));
    out = read;
    return S_OK;
  }
  if (!acceptsNumbers || !IsNumeric(json) || json.vt == VT_BOOL) return E_INVALIDARG;
  out = Variant(json);
  return S_OK;
}

bool BasicFunctionArguments::IsFirstRaster(const ArgumentRow& wanted) const {
  for (const ArgumentRow& row : m_about.rows)
    if (TakesRasters(row)) return &row == &wanted;
  return false;
}

// Whether the value is "", [] or {}, which programs write for missing values.
static bool IsBlank(const VARIANT& json) {
  std::int32_t members = 0;
  if (const auto object = ObjectOf<IJSONObject>(json)) return Succeeded(object->get_Count(&members)) && members == 0;
  if (const auto array = ObjectOf<IJSONArray>(json)) return ElementsOf(array.Get()).empty();
  return json.vt == VT_BSTR && Trim(View(json.bstrVal)).empty();
}

// Whether the text is a reference to the row of a catalog, like "@Field.Name" or "$$".
static bool IsCatalogReference(const VARIANT& json) {
  return json.vt == VT_BSTR && View(json.bstrVal).find_first_of(u"@$") == 0;
}

// Whether the value is a variable or a scalar, which contains the argument's value.
static bool IsHolder(const VARIANT& json) {
  String type;
  TryGet(ObjectOf<IJSONObject>(json).Get(), u"type", type);
  return EqualNoCase(type, u"RasterFunctionVariable") || EqualNoCase(type, u"Scalar");
}

// Whether the number means that the argument was not set. Programs also write the default, even if it is not a valid
// choice or out of range, and 0 or -1 if nothing was chosen.
static bool MeansUnset(const ArgumentRow& row, const VARIANT& json) {
  double number = 0;
  if (!TakesNumber(row) || !JSONTo(json, number)) return false;
  return number == row.fallback || (!row.choices.empty() && (number == 0 || number == -1));
}

// Reads an object of another class than the one that users write for this argument, like an open table instead of
// shapes. Empty if the JSON is not an object of a class, and for arguments with numbers or texts.
static Variant ReadObjectOfClass(const ArgumentRow& row, const VARIANT& json) {
  constexpr ArgumentKind plainKinds[] = {ArgumentKind::Boolean, ArgumentKind::Text, ArgumentKind::DoubleArray,
                                         ArgumentKind::LongArray, ArgumentKind::StringArray};
  Variant type;
  const bool isPlain = TakesNumber(row) || std::ranges::count(plainKinds, row.kind) > 0;
  if (isPlain || !TryGet(ObjectOf<IJSONObject>(json).Get(), u"type", type)) return {};
  const Variant value = ValueFromJSON(json);
  return ObjectOf<IJSONObject>(value) ? Variant() : value;
}

static HRESULT ReadValue(TextView owner, const ArgumentRow& row, const VARIANT& json,
                         IRasterFunctionTemplateMapper* mapper, Variant& out);

// The value of a variable or a scalar is read like the argument's own value. Variables of rasters read their value
// themselves. Variables inside variables are skipped, because each level would double the number of reads.
static HRESULT ReadHolder(TextView owner, const ArgumentRow& row, const VARIANT& json,
                          IRasterFunctionTemplateMapper* mapper, Variant& out) {
  out = ValueFromJSON(json);
  Variant held, value;
  if (TakesRasters(row) || !TryGet(ObjectOf<IJSONObject>(json).Get(), u"value", held) || IsHolder(held)) return S_OK;
  RETURN_IF_FAILED(ReadValue(owner, row, held, mapper, value));
  if (const auto variable = ObjectOf<IRasterFunctionVariable>(out)) return variable->put_Value(value);
  const auto scalar = ObjectOf<IScalar>(out);
  return scalar ? scalar->put_Value(value) : S_OK;
}

// Reads the value of an argument from any document. Errors name the argument and its `owner`.
static HRESULT ReadValue(TextView owner, const ArgumentRow& row, const VARIANT& json,
                         IRasterFunctionTemplateMapper* mapper, Variant& out) {
  if (IsHolder(json)) return ReadHolder(owner, row, json, mapper, out);
  const bool isRaster = TakesRasters(row) && ObjectOf<IUnknown>(json);  // {} is an error, and [] an empty list
  const bool isBlank = IsBlank(json) && !isRaster;
  if (json.vt == VT_NULL || IsCatalogReference(json) || (isBlank && json.vt == VT_BSTR)) {
    out = ValueFromJSON(json);
    return S_OK;
  }
  const HRESULT result = ReadArgument(row, json, mapper, out);
  if (Failed(result) && !isBlank) return ChainError(result, owner, row.name);
  if (Failed(result)) ClearErrors();
  if (result != S_OK) out = ReadObjectOfClass(row, json);
  if (IsEmpty(out)) {
    if (!isBlank && !MeansUnset(row, json)) return ChainError(E_INVALIDARG, owner, row.name, ExplainRefusal(row, json));
    out = json;
  }
  // Lists in texts stay texts, because some functions count the bands in them from 1, and those in other lists from 0.
  const bool isNumberList = row.kind == ArgumentKind::LongArray || row.kind == ArgumentKind::DoubleArray;
  if (isNumberList && json.vt == VT_BSTR) out = json;
  return S_OK;
}

HRESULT ReadMember(TextView owner, const ArgumentRow& row, const VARIANT& json, IRasterFunctionTemplateMapper* mapper,
                   Variant& out) {
  if (const TextView name = VariableNameOf(json); !name.empty()) {
    out = MakeVariable(name, TakesRasters(row));
    return S_OK;
  }
  if (TakesRasters(row) && IsPlaceholder(json)) {
    out = MakeRasterVariable(row.kind == ArgumentKind::Rasters ? u"Rasters" : u"Raster");
    return S_OK;
  }
  return ReadValue(owner, row, json, mapper, out);
}

// If the JSON lacks the first raster, this argument becomes a variable for the raster to which the function is applied.
HRESULT BasicFunctionArguments::UpdateFromJSON(TextView name, IJSONObject* json,
                                               IRasterFunctionTemplateMapper* mapper) {
  const ArgumentRow* row = FindRow(name);
  if (!row) return E_INVALIDARG;
  Variant member, value;
  const bool isInJSON = TryGet(json, row->name, member) || (row->jsonName && TryGet(json, row->jsonName, member)) ||
                        (row->alias && !m_values.Find(row->name) && TryGet(json, row->alias, member));
  if (isInJSON) RETURN_IF_FAILED(ReadMember(m_about.name, *row, member, mapper, value));
  else if (!IsFirstRaster(*row) || m_values.Find(row->name)) return S_OK;
  else value = MakeRasterVariable(row->kind == ArgumentKind::Rasters ? u"Rasters" : u"Raster");
  return PutValue(row->name, value);
}

HRESULT BasicFunctionArguments::FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) {
  if (!json) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    for (const ArgumentRow& row : m_about.rows) RETURN_IF_FAILED(UpdateFromJSON(row.name, json, mapper));
    RestrictOutputPaths(*this);
    return S_OK;
  });
}

HRESULT BasicFunctionArguments::ToJSON(IJSONObject** out) {
  return GuardOut(out, [&]() -> HRESULT {
    ComPtr<IUnknown> json;
    RETURN_IF_FAILED(ObjectToJSON(Identity(), json));
    return CopyToOut(json.Query<IJSONObject>(), out);
  });
}

// ---- documents with all values

HRESULT BasicFunctionArguments::ConvertValues(bool asText, NamedValues& out) const {
  for (const auto& [name, value] : m_values.Now()) {
    const Variant stored = ToMovablePath(value, KindOfPaths(FindRow(name), name), asText);
    Variant converted;
    RETURN_IF_FAILED(ConvertFunctionArgument(stored, asText, converted));
    out.Put(name, std::move(converted));
  }
  return S_OK;
}

// Named values have the same form in documents of all versions. Whether a document can contain a function is determined
// by the function's table of versions, which may allow older ones than the class declares.
HRESULT BasicFunctionArguments::Save(IStream* stream, bool) {
  if (!stream) return E_POINTER;
  return Guard([&]() -> HRESULT {
    const DocumentNames names;
    NamedValues values;
    RETURN_IF_FAILED(ConvertValues(/*asText=*/false, values));
    return values.Save(stream);
  });
}
HRESULT BasicFunctionArguments::Load(IStream* stream) {
  if (!stream) return E_POINTER;
  return Guard([&]() -> HRESULT {
    NamedValues read;
    RETURN_IF_FAILED(read.Load(stream));
    for (const auto& [name, value] : NamedValues(read))  // a copy, because Put changes `read`
      if (const Variant text = FromMovablePath(value); text.vt != value.vt) read.Put(name, text);
    m_values.Replace(std::move(read));
    RestrictOutputPaths(*this);
    return S_OK;
  });
}

HRESULT BasicFunctionArguments::Serialize(IXMLSerializeData* data) {
  return Guard([&]() -> HRESULT {
    const DocumentNames names;
    NamedValues values;
    RETURN_IF_FAILED(ConvertValues(/*asText=*/true, values));
    return values.Serialize(TypeName(), data);
  });
}
HRESULT BasicFunctionArguments::Deserialize(IXMLSerializeData* data) {
  return Guard([&]() -> HRESULT {
    NamedValues read = m_values.Now();
    RETURN_IF_FAILED(read.Deserialize(data));
    m_values.Replace(std::move(read));
    RestrictOutputPaths(*this);
    return S_OK;
  });
}

HRESULT BasicFunctionArguments::SerializeJSONObject(IPropertySet*, IJSONObjectEx* json) {
  if (!json) return E_POINTER;
  return Guard([&]() -> HRESULT {
    const DocumentNames names;
    NamedValues values;
    RETURN_IF_FAILED(ConvertValues(/*asText=*/true, values));
    for (const auto& [name, value] : values) {
      const ArgumentRow* row = FindRow(name);
      Variant written;
      RETURN_IF_FAILED(ValueToJSON(value, written));
      RETURN_IF_FAILED(json->AddValue(row && row->jsonName ? row->jsonName : name.c_str(), written));
    }
    return S_OK;
  });
}

HRESULT BasicFunctionArguments::DeserializeJSONObject(IPropertySet*, IJSONObjectEx* json) {
  if (!json) return E_POINTER;
  return Guard([&]() -> HRESULT {
    const auto mapper = Create<IRasterFunctionTemplateMapper>(CLSID_RasterJSONTypeMapper);
    for (const auto& [member, written] : MembersOf(json)) {
      if (IsAddedByConverter(member) || member.empty()) continue;
      String name = member;
      for (const ArgumentRow& known : m_about.rows)
        if (known.jsonName && name == known.jsonName) name = known.name;
      const ArgumentRow* row = FindRow(name);
      for (const ArgumentRow& rule : sliceRules)  // arguments of all functions that combine multidimensional rasters
        if (!row && name == rule.name) row = &rule;
      // A text may begin with "$" without being the name of a variable.
      Variant value;
      const auto read = row && row->kind == ArgumentKind::Text ? ReadValue : ReadMember;
      if (row) RETURN_IF_FAILED(read(m_about.name, *row, written, mapper, value));
      else value = ValueFromJSON(written);
      m_values.Put(name, std::move(value));
    }
    RestrictOutputPaths(*this);
    return S_OK;
  });
}

}  // namespace tovi
