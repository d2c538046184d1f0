// A named value in the arguments of a template. When the template is bound, the variable gets the value that the host
// supplies under its name or one of its aliases.
#include "framework/TemplateResolution.h"
#include "module/ObjectMap.h"
#include "platform/toolkit/arguments/Naming.h"
#include "platform/toolkit/arguments/ObjectLists.h"

namespace tovi {
namespace {

constexpr std::int16_t versions[] = {-1, -1, -1, -1, 2};  // one for each document version; -1: not supported
constexpr PersistedClass about{CLSID_RasterFunctionVariable, u"RasterFunctionVariable", versions};
constexpr VARIANT_BOOL notSet = -2;  // m_isPublic of a variable from a stream, which does not state it

bool IsBlank(const VARIANT& value) {
  return value.vt == VT_EMPTY || (value.vt == VT_BSTR && View(value.bstrVal).empty());
}

// Returns a value as it is stored: objects without their holder, and trimmed texts.
Variant Normalised(const VARIANT& value) {
  if (value.vt == VT_BSTR) return Trim(View(value.bstrVal));
  return ObjectOf<IObjectHolder>(value) ? Variant(ObjectInHolder(value.punkVal)) : Variant(value);
}

class RasterFunctionVariable final : public Persisted<IRasterFunctionVariable2, IClone> {
 public:
  static constexpr GUID iid = "0C5B0F0E-9E0B-4B65-8F5C-6B0B1E2D6A37"_guid;

  RasterFunctionVariable() : Persisted(about) {}

  HRESULT get_Name(BSTR* out) override { return out ? CopyToOut(m_name, out) : E_PENDING; }
  HRESULT put_Name(const char16_t* text) override { return SetMember(m_name, View(text)); }
  HRESULT get_Value(VARIANT* out) override { return out ? VariantCopy(out, m_value) : E_POINTER; }
  HRESULT put_Value(const VARIANT& value) override {
    return Guard([&] {
      m_value = Normalised(value);
      m_hasRasterOfLastBind = false;
    });
  }
  HRESULT UpdateValue(IUnknown* source) override;
  HRESULT put_Description(const char16_t* text) override { return SetMember(m_description, View(text)); }
  HRESULT get_Description(BSTR* out) override { return CopyToOut(m_description, out); }
  HRESULT put_Aliases(IStringArray* aliases) override {
    if (!aliases) return E_INVALIDARG;
    m_aliases = aliases;
    return S_OK;
  }
  HRESULT get_Aliases(IStringArray** out) override { return CopyToOut(m_aliases, out); }
  HRESULT put_IsDataset(VARIANT_BOOL value) override { return SetMember(m_isDataset, value); }
  HRESULT get_IsDataset(VARIANT_BOOL* out) override { return SetOut(m_isDataset, out); }
  HRESULT get_IsFixed(VARIANT_BOOL* out) override { return SetOut(m_isFixed, out); }
  HRESULT put_IsFixed(VARIANT_BOOL value) override { return SetMember(m_isFixed, value); }
  HRESULT put_IsPublic(VARIANT_BOOL value) override { return SetMember(m_isPublic, value); }
  HRESULT get_IsPublic(VARIANT_BOOL* out) override {
    if (!out) return E_POINTER;
    *out = m_isPublic == notSet ? VARIANT_FALSE : m_isPublic;
    return m_isPublic == notSet ? S_FALSE : S_OK;
  }

  HRESULT Clone(IClone** out) override { return CloneByAssign(*this, out); }
  HRESULT Assign(IClone* source) override;
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* out) override { return IsIdentical(other, out); }

  void Persist(Archive& archive) override;

 protected:
  void* Find(const GUID& wanted) noexcept override { return wanted == iid ? this : Object::Find(wanted); }

 private:
  // The name can show that a variable takes a raster, even if nothing declares it.
  bool StandsForDataset() const { return m_isDataset || StartsNoCase(m_name, u"Raster"); }
  HRESULT SetFromNamedValues(IUnknown* source);
  HRESULT SetFromRaster(IUnknown* source);
  HRESULT UpdateNestedVariables(IUnknown* source);
  void PersistValue(Archive& archive);

  String m_name, m_description;
  Variant m_value;
  ComPtr<IStringArray> m_aliases;
  VARIANT_BOOL m_isDataset = VARIANT_FALSE, m_isFixed = VARIANT_FALSE, m_isPublic = VARIANT_FALSE;
  bool m_hasRasterOfLastBind = false;  // the value is the raster of an earlier Bind, and the next one replaces it
  bool m_isUpdating = false;           // stops variables that refer to each other
};

HRESULT RasterFunctionVariable::UpdateValue(IUnknown* source) {
  if (m_isFixed || m_isUpdating) return S_OK;
  m_isUpdating = true;
  const HRESULT result =
      Guard([&] { return HoldsNamedValues(source) ? SetFromNamedValues(source) : SetFromRaster(source); });
  m_isUpdating = false;
  return result;
}

// Returns S_FALSE if the source has no value for the variable, and the variable has none itself.
HRESULT RasterFunctionVariable::SetFromNamedValues(IUnknown* source) {
  std::vector<String> names = ElementsOf(m_aliases);
  names.insert(names.begin(), m_name);
  Variant found;
  // A variable "_Rasters" stands for the argument "Rasters".
  for (const String& name : names)
    if (IsBlank(found)) found = NamedValue(source, EqualNoCase(name, u"_Rasters") ? u"Rasters" : name.c_str());
  if (IsBlank(found)) {
    if (IsNull(m_value)) return S_FALSE;
  } else if (const auto variable = ObjectOf<IRasterFunctionVariable>(found);
             variable && IsSameObject(variable.Get(), Identity())) {
    return S_OK;
  } else {
    put_Value(found);
  }
  const HRESULT nested = UpdateNestedVariables(source);
  return Failed(nested) ? nested : S_OK;
}

HRESULT RasterFunctionVariable::SetFromRaster(IUnknown* source) {
  if (m_name.empty() && !m_isDataset) return S_FALSE;
  const HRESULT nested = UpdateNestedVariables(source);  // S_FALSE if a variable in this one cannot take the raster
  const bool isRaster = Query<Raster>(source) || Query<BasicRasterDataset>(source) || Query<IName>(source);
  if (Failed(nested) || !isRaster) return nested;
  const bool awaitsRaster = StandsForDataset() && (m_hasRasterOfLastBind || IsNull(m_value));
  if (awaitsRaster || nested == S_FALSE) {
    put_Value(Variant(source));
    m_hasRasterOfLastBind = true;
  }
  return S_OK;
}

// If the value is a variable or a list of them, these get their values from the same source.
HRESULT RasterFunctionVariable::UpdateNestedVariables(IUnknown* source) {
  if (const auto variable = ObjectOf<IRasterFunctionVariable>(m_value)) return variable->UpdateValue(source);
  const ComPtr<IArray> list = ObjectOf<IArray>(m_value);
  for (const auto& element : ElementsOf(list))
    if (const auto variable = element.Query<IRasterFunctionVariable>()) RETURN_IF_FAILED(variable->UpdateValue(source));
  return S_OK;
}

HRESULT RasterFunctionVariable::Assign(IClone* source) {
  const auto other = Query<RasterFunctionVariable>(source);
  if (!other) return E_INVALIDARG;
  return Guard([&] {
    m_name = other->m_name;
    m_description = other->m_description;
    m_value = other->m_value;
    m_aliases = other->m_aliases;
    m_isDataset = other->m_isDataset;
    m_isFixed = other->m_isFixed;
    m_isPublic = other->m_isPublic;
    m_hasRasterOfLastBind = other->m_hasRasterOfLastBind;
  });
}

void RasterFunctionVariable::Persist(Archive& archive) {
  const bool isStream = archive.form == Archive::Stream;
  if (archive.reads) m_hasRasterOfLastBind = false;
  if (archive.reads && isStream) m_isPublic = notSet;
  archive(u"Name", m_name);
  if (isStream && archive.version < 2) return;
  if (!isStream) archive.Optional(u"Description", m_description);
  PersistValue(archive);
  if (isStream) {
    archive(u"Description", m_description);
    archive(u"IsDataset", m_isDataset);
  }
  archive(u"Aliases", m_aliases, u"ArrayOfString");
  if (isStream) return;
  archive.Flag(u"IsDataset", m_isDataset);
  if (archive.form == Archive::Xml) return;
  Variant isPublic = m_isPublic == notSet ? Variant() : Variant(m_isPublic != 0);
  archive(u"isPublic", isPublic);
  if (!IsEmpty(isPublic)) m_isPublic = ToVariantBool(To<bool>(isPublic));
}

// JSON is stored as text, and open datasets as their names.
void RasterFunctionVariable::PersistValue(Archive& archive) {
  const bool isStream = archive.form == Archive::Stream;
  Variant value = m_hasRasterOfLastBind ? Variant() : m_value;  // the next Bind supplies a raster again
  if (!archive.reads) {
    value = ToMovablePath(value, StandsForDataset() ? PathsOf::Rasters : PathsOf::Anything, /*asText=*/!isStream);
    if (String text; archive.form != Archive::Json && value.vt == VT_UNKNOWN && TextOf(value.punkVal, text) == S_OK)
      value = text;
    archive.Note(ConvertFunctionArgument(Variant(value), /*asText=*/!isStream, value));
  }
  archive(u"Value", value);
  if (!archive.reads) return;
  m_value = Normalised(FromMovablePath(value));
  const TextView text = m_value.vt == VT_BSTR ? View(m_value.bstrVal) : TextView();
  if (archive.form == Archive::Xml && m_value.vt == VT_BSTR && text.empty()) m_value = Variant();
  if (!isStream || !text.starts_with(u'[')) return;
  const ComPtr<IJSONArrayEx> array = MakeJSONArray();
  if (Succeeded(array->Parse(m_value.bstrVal)) && !ElementsOf(array).empty()) m_value = array;
}

const ObjectMapEntry entry({CLSID_RasterFunctionVariable, u"RasterFunctionVariable",
                            CreateObject<RasterFunctionVariable>});

}  // namespace
}  // namespace tovi
