// An ordered list of argument values: rasters, functions, templates, variables, scalars. It contains a plain object
// array of the platform layer, and also has the interfaces of that array.
#include "platform/toolkit/arguments/ArgumentArray.h"
#include "module/ObjectMap.h"
#include "platform/host/documents/JsonConverter.h"
#include "platform/toolkit/arguments/Naming.h"
#include "platform/toolkit/arguments/Opening.h"

namespace tovi {
namespace {

// The version of the stream layout. Load accepts this one and lower ones.
constexpr std::int16_t version = 1;
constexpr std::int32_t firstDocumentVersion = 4;

// Aggregates the platform's array in the manner of COM: the inner array holds the elements, and
// callers see a single object that has the interfaces of both. The methods here replace how the
// elements are stored, and reach the list through List().
class ArgumentArray final : public DocumentObject<IArgumentArray, IDocumentVersionSupportGEN, IClone> {
 public:
  ArgumentArray() : DocumentObject(CLSID_ArgumentArray, u"ArgumentArray", firstDocumentVersion) {
    void* inner = nullptr;
    // Passing the own identity makes the inner array delegate its reference counts and queries to
    // this object. COM demands that an aggregated object is first requested as IUnknown.
    const HRESULT result = CreateInstance(CLSID_Array, Identity(), IUnknown::iid, &inner);
    if (Failed(result)) throw ResultError(result);
    m_inner = ComPtr<IUnknown>::Attach(static_cast<IUnknown*>(inner));
  }

  // Replaces the elements by those of the source, with names opened. An empty source returns
  // S_FALSE and leaves the present elements in place.
  HRESULT PutFromArray(IArray* source) override {
    if (!source) return E_INVALIDARG;
    return Guard([&]() -> HRESULT {
      const auto elements = ElementsOf(source);
      if (elements.empty()) return S_FALSE;
      const ComPtr<IArray> list = List();
      list->RemoveAll();
      for (ComPtr<IUnknown> element : elements) {
        ComPtr<IUnknown> opened;
        // A name that cannot be opened stays in the list as a name, so one missing dataset does
        // not make the call fail.
        if (const auto name = element.Query<IName>(); name && Succeeded(name->Open(&opened)) && opened)
          element = opened;
        list->Add(element);
      }
      return S_OK;
    });
  }

  // Reads the fields in the order in which Save writes them: version, element name, namespace,
  // count, elements.
  HRESULT Load(IStream* stream) override {
    if (!stream) return E_POINTER;
    std::int16_t read = 0;
    RETURN_IF_FAILED(Read(stream, read));
    if (read > version) return E_FAIL;
    return Guard([&]() -> HRESULT {
      String name, nameSpace;
      std::uint32_t count = 0;
      RETURN_IF_FAILED(Read(stream, name));
      RETURN_IF_FAILED(Read(stream, nameSpace));
      RETURN_IF_FAILED(Read(stream, count));
      const auto names = m_inner.Query<IArrayNames>();
      names->put_ElementName(name.c_str());
      names->put_ElementNamespace(nameSpace.c_str());
      for (std::uint32_t i = 0; i < count; ++i) {  // appends to existing elements
        ComPtr<IUnknown> element;
        RETURN_IF_FAILED(LoadObject(element, stream));
        List()->Add(element);
      }
      return S_OK;
    });
  }
  HRESULT Save(IStream* stream, bool clearDirty) override {
    if (!stream) return E_POINTER;
    // Checked before the first write, so that a refused stream receives no partial array.
    if (!IsStorable(stream)) return E_FAIL;
    return Guard([&]() -> HRESULT {
      BString name, nameSpace;
      const auto names = m_inner.Query<IArrayNames>();
      names->get_ElementName(&name);
      names->get_ElementNamespace(&nameSpace);
      const auto elements = ElementsOf(List().Get());
      RETURN_IF_FAILED(Write(stream, version));
      RETURN_IF_FAILED(Write(stream, name.Text()));
      RETURN_IF_FAILED(Write(stream, nameSpace.Text()));
      // Load relies on this count to know where the array ends, because nothing marks the end in
      // the stream.
      RETURN_IF_FAILED(Write(stream, static_cast<std::uint32_t>(elements.size())));
      for (const auto& element : elements) {
        Variant stored;
        // Only the converted value is written. The list keeps its own element.
        RETURN_IF_FAILED(ConvertFunctionArgument(Variant(element), /*inDocument=*/false, stored));
        RETURN_IF_FAILED(SaveObject(stored.punkVal, stream, clearDirty));
      }
      return S_OK;
    });
  }

  // The XML is that of the inner list.
  HRESULT Serialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    // The name stays set on the inner list, so a later Save writes it as well.
    m_inner.Query<IArrayNames>()->put_ElementName(u"Argument");
    return m_inner.Query<IXMLSerialize>()->Serialize(data);
  }
  HRESULT Deserialize(IXMLSerializeData* data) override {
    return data ? m_inner.Query<IXMLSerialize>()->Deserialize(data) : E_POINTER;
  }

  HRESULT SerializeJSONObject(IPropertySet*, IJSONObjectEx* json) override {
    if (!json) return E_INVALIDARG;
    return Guard([&]() -> HRESULT {
      const ComPtr<IJSONArrayEx> elements = MakeJSONArray();
      for (const auto& element : ElementsOf(List().Get())) {
        Variant stored, written;
        RETURN_IF_FAILED(ConvertFunctionArgument(Variant(element), /*inDocument=*/true, stored));
        RETURN_IF_FAILED(ValueToJSON(stored, written));
        RETURN_IF_FAILED(elements->AddValue(written));
      }
      return json->AddValue(u"elements", Variant(elements));
    });
  }
  // Without the key "elements", the list stays as it is. With an empty array there, it is cleared.
  HRESULT DeserializeJSONObject(IPropertySet*, IJSONObjectEx* json) override {
    if (!json) return E_INVALIDARG;
    return Guard([&]() -> HRESULT {
      ComPtr<IJSONArray> elements;
      if (!TryGet(json, u"elements", elements)) return S_OK;
      List()->RemoveAll();
      for (const Variant& element : ElementsOf(elements)) {
        // Elements must be JSON objects. A bare number or text ends the reading with E_FAIL, when
        // the list has already been cleared.
        if (element.vt != VT_UNKNOWN) return E_FAIL;
        ComPtr<IUnknown> read;
        RETURN_IF_FAILED(ObjectFromJSON(element.punkVal, /*typeName=*/nullptr, read));
        List()->Add(read);
      }
      return S_OK;
    });
  }

  HRESULT Clone(IClone** out) override { return CloneByStream(*this, out); }
  HRESULT Assign(IClone* source) override {
    // With 2 elements here and 3 in the source, loading gives 5. Removing index 0 twice then
    // leaves the 3 from the source, in their order.
    std::int32_t earlier = 0;  // loading appends, but assigning replaces
    List()->get_Count(&earlier);
    // A failure returns before the removal, so the earlier elements are kept.
    RETURN_IF_FAILED(AssignByStream(*this, source));
    while (earlier-- > 0) List()->Remove(/*index=*/0);
    return S_OK;
  }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* out) override { return IsEqualByStream(*this, other, out); }

  const char16_t* ErrorSource() const noexcept override { return u"\"toviDataSourcesRaster.ArgumentArray\""; }
  const char16_t* ErrorHelpFile() const noexcept override { return u"MOSAICDATASET_HELPFILE"; }

 protected:
  // Answers queries for interfaces. Those of this class come first, so its own storing methods
  // take precedence over those of the inner array. IUnknown must come from here, since COM
  // compares objects by that pointer. While the constructor creates the inner array, m_inner is
  // still null and there is nothing to forward to.
  void* Find(const GUID& wanted) noexcept override {
    if (void* listed = DocumentObject::Find(wanted)) return listed;
    // The inner object contributes its interfaces, but never its identity or its class.
    if (wanted == IUnknown::iid || wanted == IClassID::iid || !m_inner) return nullptr;
    // The inner array delegates its counting, so a successful query adds the reference to this
    // object, and it is this object's Release that takes it back.
    void* found = nullptr;
    if (Succeeded(m_inner->QueryInterface(wanted, &found))) Release();  // because the caller of Find adds a reference
    return found;
  }

 private:
  // Queried anew for each use. A stored IArray pointer would count as a reference to this object
  // itself, which would then never be destroyed.
  ComPtr<IArray> List() { return m_inner.Query<IArray>(); }

  // The inner array's own IUnknown, which does not delegate. It is the one pointer that controls
  // the lifetime of the inner array.
  ComPtr<IUnknown> m_inner;
};

const ObjectMapEntry entry({CLSID_ArgumentArray, u"ArgumentArray", CreateObject<ArgumentArray>});

}  // namespace
}  // namespace tovi
