// Persistence written once. A class lists its fields in Persist(); the list serves the stream, XML and JSON, writing
// and reading.
//
//   void Scalar::Persist(Archive& archive) { archive(u"Value", m_value); }
#pragma once

#include "platform/host/Json.h"
#include "platform/host/Xml.h"

namespace tovi {

// The document's side. What a document lacks keeps its value. After a failure nothing more is carried, and Result() is
// that failure; a missing value is none.
class Archive {
 public:
  enum Form { Stream, Xml, Json };
  const Form form;
  const bool reads;
  std::int16_t version = 0;  // of the class, in a stream: which fields there are

  virtual ~Archive() = default;
  HRESULT Result() const { return m_result; }
  void Note(HRESULT result) {
    if (Failed(result) && !Failed(m_result)) m_result = result;
  }

  // One field: a number, a bool, an enumeration, a String, a Variant, or an object. Streams hold fields in the order of
  // the calls, XML and JSON by name. `type` is the type name of an object whose document states none. Datasets go as
  // their names; null objects are left out of XML and JSON.
  template <class T>
  void operator()(const char16_t* name, T& value, const char16_t* type = nullptr);
  // A VARIANT_BOOL, which is a number in streams and true or false elsewhere.
  void Flag(const char16_t* name, VARIANT_BOOL& value);
  // A text that JSON leaves out when it is empty.
  void Optional(const char16_t* name, String& value) {
    if (form != Json || reads || !value.empty()) (*this)(name, value);
  }

 protected:
  Archive(Form f, bool r) : form(f), reads(r) {}
  // `plain` fields have one kind, that of the value. Get answers S_FALSE for an absent field.
  virtual HRESULT Put(const char16_t* name, const VARIANT& value, bool plain) = 0;
  virtual HRESULT Get(const char16_t* name, const char16_t* type, bool plain, Variant& value) = 0;

 private:
  HRESULT m_result = S_OK;
};

namespace detail {
template <class T>
struct IsPointer : std::false_type {};
template <class I>
struct IsPointer<ComPtr<I>> : std::true_type {
  using Interface = I;
};
}  // namespace detail

template <class T>
void Archive::operator()(const char16_t* name, T& value, const char16_t* type) {
  if (Failed(m_result)) return;
  if constexpr (std::is_enum_v<T>) {
    auto number = static_cast<std::underlying_type_t<T>>(value);
    (*this)(name, number);
    value = static_cast<T>(number);
  } else {
    constexpr bool plain = !std::is_same_v<T, Variant>;
    Variant carried(value);
    if (!reads) return Note(Put(name, carried, plain));
    const HRESULT result = Get(name, type, plain, carried);
    if (result != S_OK) return Note(result);
    if constexpr (detail::IsPointer<T>::value) value = ObjectOf<typename detail::IsPointer<T>::Interface>(carried);
    else if constexpr (plain) To(carried, value);
    else value = std::move(carried);
  }
}

struct IDocumentVersionSupport : Interface<> {
  static constexpr GUID iid = "C9E7A782-3DDC-411F-8A66-908C579F123D"_guid;
  virtual HRESULT IsSupportedAtVersion(std::int32_t version, VARIANT_BOOL* out) = 0;
  virtual HRESULT ConvertToSupportedObject(std::int32_t version, IUnknown** out) = 0;
};

struct PersistedClass {
  GUID clsid;
  const char16_t* name;                    // "Scalar"; also the type name in documents
  std::span<const std::int16_t> versions;  // that the class writes, by document version; the last entry is the highest
};

// What every persisted class answers.
class PersistedFields {
 public:
  virtual void Persist(Archive& archive) = 0;

 protected:
  ~PersistedFields() = default;
  HRESULT SaveFields(const PersistedClass& about, IStream* stream);
  HRESULT LoadFields(const PersistedClass& about, IStream* stream);
  HRESULT WriteFields(const char16_t* typeName, IXMLSerializeData* data);
  HRESULT ReadFields(IXMLSerializeData* data);
  HRESULT WriteFields(IPropertySet* options, IJSONObjectEx* json);
  HRESULT ReadFields(IPropertySet* options, IJSONObjectEx* json);
};
bool IsStorable(std::int32_t documentVersion, std::span<const std::int16_t> versions);

template <class... Interfaces>
class Persisted : public Object<Interfaces..., IPersistStream, IDocumentVersionSupport, IXMLSerialize,
                                IXMLVersionSupport, IJSONRasterSerialize>,
                  public PersistedFields {
 public:
  explicit Persisted(const PersistedClass& about) : m_about(about) {}

  HRESULT GetClassID(GUID* out) override { return out ? (*out = m_about.clsid, S_OK) : E_POINTER; }
  HRESULT IsDirty() override { return S_OK; }
  HRESULT Load(IStream* stream) override { return LoadFields(m_about, stream); }
  HRESULT Save(IStream* stream, bool) override { return SaveFields(m_about, stream); }
  HRESULT GetSizeMax(std::uint64_t*) override { return S_OK; }
  HRESULT IsSupportedAtVersion(std::int32_t version, VARIANT_BOOL* out) override {
    return out ? (*out = ToVariantBool(IsStorable(version, m_about.versions)), S_OK) : E_POINTER;
  }
  HRESULT ConvertToSupportedObject(std::int32_t, IUnknown**) override { return S_OK; }
  HRESULT Serialize(IXMLSerializeData* data) override { return WriteFields(m_about.name, data); }
  HRESULT Deserialize(IXMLSerializeData* data) override { return ReadFields(data); }
  HRESULT get_MinNamespaceSupported(BSTR* out) override { return HandOut(MapVersionToNamespace(4), out); }
  HRESULT get_TypeName(BSTR* out) override { return HandOut(View(m_about.name), out); }
  HRESULT SerializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override {
    return WriteFields(options, json);
  }
  HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override {
    return ReadFields(options, json);
  }

 private:
  const PersistedClass& m_about;
};

}  // namespace tovi
