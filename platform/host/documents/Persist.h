// Implements persistence from one list of fields. A class lists its fields in Persist(), which is used for writing and
// reading streams, XML and JSON.
//
//   void Scalar::Persist(Archive& archive) { archive(u"Value", m_value); }
#pragma once

#include "platform/host/documents/Json.h"
#include "platform/host/documents/TypeNames.h"
#include "platform/host/documents/Xml.h"

namespace tovi {

// The document to write or read. Fields that a document lacks keep their value. After a failure, which Result()
// returns, nothing more is written or read. A missing value is not a failure.
class Archive {
 public:
  enum Form { Stream, Xml, Json };
  const Form form;
  const bool reads;
  std::int16_t version = 0;         // of the class, in a stream: determines which fields there are
  IPropertySet* options = nullptr;  // for a JSON document; may be null
  IJSONObject* json = nullptr;      // the JSON object, for members that need special treatment

  virtual ~Archive() = default;
  HRESULT Result() const { return m_result; }
  // Records the result of a step. Only the first failure counts.
  void Note(HRESULT result) {
    if (Failed(result) && !Failed(m_result)) m_result = result;
  }

  // Writes or reads one field: a number, a bool, an enumeration, a String, a Variant, or an object. Streams contain
  // fields in the order of the calls, XML and JSON by name. `type` is the type name of an object if the document has
  // none. Null objects are omitted in XML and JSON. Open datasets must be converted to names first: see
  // ConvertFunctionArgument.
  template <class T>
  void operator()(const char16_t* name, T& value, const char16_t* type = nullptr);
  // For a VARIANT_BOOL, which is a number in streams, and true or false in XML and JSON.
  void Flag(const char16_t* name, VARIANT_BOOL& value);
  // For a text that JSON omits if it is empty.
  void Optional(const char16_t* name, String& value) {
    if (form != Json || reads || !value.empty()) (*this)(name, value);
  }
  // For objects of one type; null ones keep their positions. A stream starts with their number, and reading it appends
  // to the list. XML names the elements "<type>_0", "<type>_1", and so on. JSON has an array with the name.
  template <class I>
  void List(const char16_t* name, const char16_t* type, std::vector<ComPtr<I>>& list) {
    auto objects = ListOf(list, [](const auto& object) { return object.template Query<IUnknown>(); });
    PersistObjects(name, type, objects);
    if (!reads) return;
    list.clear();
    for (const auto& object : objects) list.push_back(object.template Query<I>());
  }

 protected:
  Archive(Form ofDocument, bool isReading) : form(ofDocument), reads(isReading) {}
  // With `hasFixedType`, a field always has the type of `value`; otherwise, the document stores its type too. Get
  // returns S_FALSE if the field is absent.
  virtual HRESULT Put(const char16_t* name, const VARIANT& value, bool hasFixedType) = 0;
  virtual HRESULT Get(const char16_t* name, const char16_t* type, bool hasFixedType, Variant& value) = 0;

 private:
  void PersistObjects(const char16_t* name, const char16_t* type, std::vector<ComPtr<IUnknown>>& list);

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
    if (reads) value = static_cast<T>(number);
  } else {
    constexpr bool hasFixedType = !std::is_same_v<T, Variant>;
    Variant variant(value);
    if (!reads) return Note(Put(name, variant, hasFixedType));
    const HRESULT result = Get(name, type, hasFixedType, variant);
    if (result != S_OK) return Note(result);
    if constexpr (detail::IsPointer<T>::value) value = ObjectOf<typename detail::IsPointer<T>::Interface>(variant);
    else if constexpr (hasFixedType) To(variant, value);
    else value = std::move(variant);
  }
}

// Tells whether documents of a version can contain the object, or else what to store instead; null for nothing.
struct IDocumentVersionSupport : Interface<> {
  static constexpr GUID iid = "C9E7A782-3DDC-411F-8A66-908C579F123D"_guid;
  virtual HRESULT IsSupportedAtVersion(std::int32_t version, VARIANT_BOOL* out) = 0;
  virtual HRESULT ConvertToSupportedObject(std::int32_t version, IUnknown** out) = 0;
};

// The same interface with another identifier, which hosts use for lists and for names of tables.
struct IDocumentVersionSupportGEN : Interface<> {
  static constexpr GUID iid = "BB75DA81-8DFE-4122-A9C2-86F07C539AD5"_guid;
  virtual HRESULT IsSupportedAtVersion(std::int32_t version, VARIANT_BOOL* out) = 0;
  virtual HRESULT ConvertToSupportedObject(std::int32_t version, IUnknown** out) = 0;
};

// The common implementation of persisted objects.
template <class... Interfaces>
class DocumentObject : public Object<Interfaces..., IPersistStream, IDocumentVersionSupport, IXMLSerialize,
                                     IXMLVersionSupport, IJSONRasterSerialize> {
 public:
  // `firstVersion` is the oldest document version that can contain the class.
  DocumentObject(const GUID& clsid, const char16_t* className, std::int32_t firstVersion)
      : m_clsid(clsid), m_className(className), m_firstVersion(firstVersion) {}

  HRESULT GetClassID(GUID* out) override { return SetOut(m_clsid, out); }
  HRESULT GetSizeMax(std::uint64_t*) override { return S_OK; }
  HRESULT IsSupportedAtVersion(std::int32_t version, VARIANT_BOOL* out) override {
    return SetOut(ToVariantBool(version >= m_firstVersion), out);
  }
  HRESULT ConvertToSupportedObject(std::int32_t, IUnknown** out) override { return CopyToOut<IUnknown>(nullptr, out); }
  HRESULT get_MinNamespaceSupported(BSTR* out) override {
    return CopyToOut(View(MapVersionToNamespace(m_firstVersion)), out);
  }
  HRESULT get_TypeName(BSTR* out) override { return CopyToOut(DocumentTypeName(m_className), out); }

 protected:
  String TypeName() const { return String(DocumentTypeName(m_className)); }
  bool IsStorable(IStream* stream) const { return GetDocumentVersion(stream) >= m_firstVersion; }

 private:
  const GUID& m_clsid;
  const char16_t* m_className;
  std::int32_t m_firstVersion;
};

// Writes and reads the fields of a class in each format.
class PersistedFields {
 public:
  virtual void Persist(Archive& archive) = 0;

 protected:
  ~PersistedFields() = default;
  HRESULT WriteFields(IStream* stream, std::int16_t version = 0);
  HRESULT ReadFields(IStream* stream, std::int16_t version = 0);
  HRESULT WriteFields(IXMLSerializeData* data, const String& typeName, std::int16_t version = 0);
  HRESULT ReadFields(IXMLSerializeData* data);
  HRESULT WriteFields(IPropertySet* options, IJSONObject* json);
  HRESULT ReadFields(IPropertySet* options, IJSONObject* json);
};

struct PersistedClass {
  GUID clsid;
  const char16_t* name;
  // The version of the class for each document version; below 1 if the document cannot contain it. The last one is the
  // highest, and also holds for newer documents.
  std::span<const std::int16_t> versions;
};

// Implements all of the persistence of a class with a Persist method. A stream starts with the version of the class.
template <class... Interfaces>
class Persisted : public DocumentObject<Interfaces...>, public PersistedFields {
 public:
  explicit Persisted(const PersistedClass& about)
      : DocumentObject<Interfaces...>(about.clsid, about.name, FirstVersion(about.versions)), m_about(about) {}

  HRESULT Load(IStream* stream) override {
    if (!stream) return E_POINTER;
    std::int16_t version = 0;
    RETURN_IF_FAILED(Read(stream, version));
    return version > m_about.versions.back() ? E_FAIL : ReadFields(stream, version);
  }
  HRESULT Save(IStream* stream, bool) override {
    if (!stream) return E_POINTER;
    const std::int16_t version = GetClassVersion(GetDocumentVersion(stream), m_about.versions);
    if (version < 1) return E_FAIL;
    RETURN_IF_FAILED(Write(stream, version));
    return WriteFields(stream, version);
  }
  HRESULT Serialize(IXMLSerializeData* data) override { return WriteFields(data, this->TypeName()); }
  HRESULT Deserialize(IXMLSerializeData* data) override { return ReadFields(data); }
  HRESULT SerializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override {
    return WriteFields(options, json);
  }
  HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override {
    return ReadFields(options, json);
  }

 private:
  static std::int32_t FirstVersion(std::span<const std::int16_t> versions) {
    std::int32_t first = 0;
    while (versions[static_cast<std::size_t>(first)] < 1) ++first;
    return first;
  }

  const PersistedClass& m_about;
};

}  // namespace tovi
