// A named value in the arguments of a template. When the template is bound, the variable takes the value that the host
// supplies under its name or one of its aliases.
#include "platform/pelmora/Arguments.h"
#include "platform/pelmora/Opening.h"
#include "platform/pelmora/Template.h"

namespace tovi {
namespace {

constexpr std::int16_t version = 2;
constexpr std::int16_t versions[] = {-1, -1, -1, -1, version};
constexpr VARIANT_BOOL notSet = -2;  // a stream does not say whether a variable is public

bool IsNothing(const VARIANT& value) {
  return value.vt == VT_EMPTY || value.vt == VT_NULL || (value.vt == VT_UNKNOWN && !value.punkVal);
}

class RasterFunctionVariable final : public Object<IRasterFunctionVariable2, IClone, IPersistStream> {
 public:
  static constexpr GUID iid = "0C5B0F0E-9E0B-4B65-8F5C-6B0B1E2D6A37"_guid;

  HRESULT get_Name(BSTR* out) override { return out ? HandOut(m_name, out) : E_PENDING; }
  HRESULT put_Name(const char16_t* text) override { return m_name = View(text), S_OK; }
  HRESULT get_Value(VARIANT* out) override;
  HRESULT put_Value(const VARIANT& value) override {
    m_holdsSource = false;
    return VariantCopy(&m_value, value);
  }
  HRESULT UpdateValue(IUnknown* source) override;
  HRESULT put_Description(const char16_t* text) override { return m_description = View(text), S_OK; }
  HRESULT get_Description(BSTR* out) override { return HandOut(m_description, out); }
  HRESULT put_Aliases(IStringArray* aliases) override {
    if (!aliases) return E_INVALIDARG;
    m_aliases = aliases;
    return S_OK;
  }
  HRESULT get_Aliases(IStringArray** out) override { return HandOut(m_aliases, out); }
  HRESULT put_IsDataset(VARIANT_BOOL value) override { return m_isDataset = value, S_OK; }
  HRESULT get_IsDataset(VARIANT_BOOL* out) override { return out ? *out = m_isDataset, S_OK : E_POINTER; }
  HRESULT get_IsFixed(VARIANT_BOOL* out) override { return out ? *out = m_isFixed, S_OK : E_POINTER; }
  HRESULT put_IsFixed(VARIANT_BOOL value) override { return m_isFixed = value, S_OK; }
  HRESULT put_IsPublic(VARIANT_BOOL value) override { return m_isPublic = value, S_OK; }
  HRESULT get_IsPublic(VARIANT_BOOL* out) override {
    if (!out) return E_POINTER;
    *out = m_isPublic == notSet ? VARIANT_FALSE : m_isPublic;
    return m_isPublic == notSet ? S_FALSE : S_OK;
  }

  HRESULT Clone(IClone** out) override {
    return Guard([&]() -> HRESULT {
      const auto copy = Make<RasterFunctionVariable>();
      RETURN_IF_FAILED(copy->Assign(this));
      return HandOut(copy, out);
    });
  }
  HRESULT Assign(IClone* source) override;
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* out) override { return IsIdentical(other, out); }
  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* out) override { return AnswerIsIdentical(Identity(), other, out); }

  HRESULT GetClassID(GUID* out) override { return out ? *out = CLSID_RasterFunctionVariable, S_OK : E_POINTER; }
  HRESULT IsDirty() override { return S_OK; }
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, bool clearDirty) override;
  HRESULT GetSizeMax(std::uint64_t*) override { return S_OK; }

 protected:
  void* Find(const GUID& wanted) noexcept override { return wanted == iid ? this : Object::Find(wanted); }

 private:
  bool StandsForDataset() const { return m_isDataset || EqualNoCase(TextView(m_name).substr(0, 6), u"Raster"); }
  HRESULT Match(TextView name, IUnknown* source);
  HRESULT UpdateNestedVariables(IUnknown* source);

  String m_name, m_description;
  Variant m_value;
  ComPtr<IStringArray> m_aliases;
  VARIANT_BOOL m_isDataset = VARIANT_FALSE, m_isFixed = VARIANT_FALSE, m_isPublic = VARIANT_FALSE;
  bool m_holdsSource = false;  // the value is the raster of an earlier binding, and the next one replaces it
  bool m_isUpdating = false;   // ends a cycle of variables
};

// The text is kept trimmed: what is saved later is what callers have seen.
HRESULT RasterFunctionVariable::get_Value(VARIANT* out) {
  if (!out) return E_POINTER;
  return Guard([&] {
    if (m_value.vt == VT_BSTR) m_value = Trim(View(m_value.bstrVal));
    return VariantCopy(out, m_value);
  });
}

HRESULT RasterFunctionVariable::UpdateValue(IUnknown* source) {
  if (m_isFixed || m_isUpdating) return S_OK;
  m_isUpdating = true;
  const HRESULT result = Guard([&] {
    HRESULT matched = Match(m_name, source);
    for (const String& alias : ElementsOf(m_aliases)) {
      if (matched != S_FALSE) break;
      matched = Match(alias, source);
    }
    return matched;
  });
  m_isUpdating = false;
  return result;
}

HRESULT RasterFunctionVariable::Match(TextView name, IUnknown* source) {
  if (name.empty()) return S_FALSE;
  const auto set = Query<IPropertySet>(source);
  const auto arguments = Query<IRasterFunctionArguments>(source);
  if (set || arguments) {
    const String asked(EqualNoCase(name, u"_Rasters") ? u"Rasters" : name);
    Variant found;
    const HRESULT read = set ? set->GetProperty(asked.c_str(), &found) : arguments->GetValue(asked.c_str(), &found);
    const bool isBlank = IsEmpty(found) || (found.vt == VT_BSTR && View(found.bstrVal).empty());
    if (read != S_OK || isBlank) {
      if (IsNothing(m_value)) return S_FALSE;
    } else if (const auto own = ObjectOf<IRasterFunctionVariable>(found); own && IsSameObject(own.Get(), Identity())) {
      return S_OK;
    } else {
      put_Value(found);
    }
  }
  const HRESULT nested = UpdateNestedVariables(source);
  if (Query<Raster>(source) || Query<BasicRasterDataset>(source) || Query<IName>(source)) {
    const bool awaitsSource = m_holdsSource || IsNothing(m_value);
    if (nested != S_OK || (awaitsSource && StandsForDataset())) {
      put_Value(Variant(source));
      m_holdsSource = true;
    }
  }
  return S_OK;
}

// A value that is a variable itself, or a list of them, takes its values from the same source.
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
    m_holdsSource = other->m_holdsSource;
    return S_OK;
  });
}

HRESULT RasterFunctionVariable::Save(IStream* stream, bool clearDirty) {
  if (!stream) return E_POINTER;
  const std::int16_t written = GetClassVersion(GetDocumentVersion(stream), versions);
  if (written < 1) return E_FAIL;
  return Guard([&]() -> HRESULT {
    RETURN_IF_FAILED(Write(stream, written));
    RETURN_IF_FAILED(Write(stream, TextView(m_name)));
    RETURN_IF_FAILED(WriteVariant(stream, m_value));
    RETURN_IF_FAILED(Write(stream, TextView(m_description)));
    RETURN_IF_FAILED(Write(stream, m_isDataset));
    return SaveObject(m_aliases, stream, clearDirty);
  });
}

HRESULT RasterFunctionVariable::Load(IStream* stream) {
  if (!stream) return E_POINTER;
  return Guard([&]() -> HRESULT {
    std::int16_t read = 0;
    RETURN_IF_FAILED(Read(stream, read));
    if (read > version) return E_FAIL;
    RETURN_IF_FAILED(Read(stream, m_name));
    if (read >= 2) {
      ComPtr<IUnknown> aliases;
      RETURN_IF_FAILED(ReadVariant(stream, m_value));
      RETURN_IF_FAILED(Read(stream, m_description));
      RETURN_IF_FAILED(Read(stream, m_isDataset));
      RETURN_IF_FAILED(LoadObject(aliases, stream));
      m_aliases = aliases.Query<IStringArray>();
    }
    m_isPublic = notSet;
    m_holdsSource = false;
    return S_OK;
  });
}

}  // namespace

const Class& RasterFunctionVariableClass() {
  static constexpr Class row{CLSID_RasterFunctionVariable, u"RasterFunctionVariable",
                             CreateObject<RasterFunctionVariable>};
  return row;
}

}  // namespace tovi
