// A list of raster infos that can be stored in streams, XML and JSON.
#include "module/ObjectMap.h"
#include "platform/host/documents/JsonConverter.h"

namespace tovi {
namespace {

// Save writes this number first, and Load refuses streams with a higher one. If the layout
// changes, raise it and let Load still read the old layout.
constexpr std::int16_t version = 1;
constexpr std::int32_t firstDocumentVersion = 4;
constexpr const char16_t* elementName = u"RasterInfo";

// While an object of this class exists, the JSON converter passes these options to the objects that it writes and
// reads.
class ConverterOptions {
 public:
  // The converter is registered with one instance per thread, so options set here also reach
  // conversions that start elsewhere while the scope exists. The earlier options are fetched first
  // because the next line replaces them.
  explicit ConverterOptions(IPropertySet* options) {
    m_converter->get_SerializeOptions(&m_earlier);
    m_converter->putref_SerializeOptions(options);
  }
  // Runs on early returns and exceptions too. Nested scopes end in reverse order, so each one puts
  // back what it found.
  ~ConverterOptions() { m_converter->putref_SerializeOptions(m_earlier); }
  // A copy would restore the earlier options a second time, possibly after another scope has set
  // its own.
  ConverterOptions(const ConverterOptions&) = delete;

 private:
  const ComPtr<IRasterJSONConverter> m_converter = Create<IRasterJSONConverter>(CLSID_RasterJSONConverter);
  ComPtr<IPropertySet> m_earlier;
};

// Holds the elements in order, and the same object may occur more than once. The stream methods
// append to what is there, while the XML and JSON readers empty the list first. Assign depends on
// this difference.
class RasterInfos final : public Object<IRasterInfos, IXMLSerialize, IJSONArraySerialize, IDocumentVersionSupport,
                                        IXMLVersionSupport, IXMLObjectArrayImpl, IPersistStream, IClone> {
 public:
  HRESULT get_Count(std::int32_t* out) override { return SetOut(static_cast<std::int32_t>(m_elements.size()), out); }
  HRESULT get_Element(std::int32_t index, IRasterInfo** out) override { return CopyElementToOut(index, out); }
  HRESULT Remove(std::int32_t index) override {
    if (!IsInside(index)) return E_INVALIDARG;
    m_elements.erase(m_elements.begin() + index);
    m_isDirty = true;
    return S_OK;
  }
  HRESULT RemoveAll() override {
    m_elements.clear();
    m_isDirty = true;
    return S_OK;
  }
  HRESULT Add(IRasterInfo* info) override { return Insert(/*index=*/-1, info); }
  // An index of -1 appends, as does an index equal to the count. With three elements, -1 and 3
  // both insert behind the last one, 0 inserts before the first, and 4 gives E_INVALIDARG.
  HRESULT Insert(std::int32_t index, IRasterInfo* info) override {
    const auto count = static_cast<std::int32_t>(m_elements.size());
    if (index < -1 || index > count) return E_INVALIDARG;
    return Guard([&] {
      m_elements.emplace(m_elements.begin() + (index < 0 ? count : index), info);
      m_isDirty = true;
    });
  }

  HRESULT get_Object(std::int32_t index, IUnknown** out) override { return CopyElementToOut(index, out); }
  // Removes only the first occurrence and returns S_FALSE if there is none. If the same object is
  // at 1 and 3, the one at 1 goes and the other moves to 2.
  HRESULT RemoveObject(IUnknown* object) override {
    if (!object) return E_POINTER;
    const auto found = std::find_if(m_elements.begin(), m_elements.end(),
                                    [&](const auto& element) { return IsSameObject(element.Get(), object); });
    return found == m_elements.end() ? S_FALSE : Remove(static_cast<std::int32_t>(found - m_elements.begin()));
  }
  HRESULT AddObject(IUnknown* object) override { return Add(Query<IRasterInfo>(object)); }

  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_RasterInfos, out); }
  HRESULT IsDirty() override { return m_isDirty ? -1 : S_OK; }  // unlike in COM, S_OK means that nothing has changed
  HRESULT IsSupportedAtVersion(std::int32_t document, VARIANT_BOOL* out) override {
    return SetOut(ToVariantBool(document >= firstDocumentVersion), out);
  }
  // Older documents get no substitute for the list, so the output is null whatever the version.
  HRESULT ConvertToSupportedObject(std::int32_t, IUnknown** out) override { return CopyToOut<IUnknown>(nullptr, out); }
  HRESULT get_MinNamespaceSupported(BSTR* out) override {
    return CopyToOut(View(MapVersionToNamespace(firstDocumentVersion)), out);
  }

  HRESULT Save(IStream* stream, bool clearDirty) override;
  HRESULT Load(IStream* stream) override;
  HRESULT Serialize(IXMLSerializeData* data) override;
  HRESULT Deserialize(IXMLSerializeData* data) override;
  HRESULT SerializeJSONArray(IPropertySet* options, IJSONArrayEx* json) override;
  HRESULT DeserializeJSONArray(IPropertySet* options, IJSONArrayEx* json) override;

  HRESULT Clone(IClone** out) override { return CloneByStream(*this, out); }
  HRESULT Assign(IClone* source) override {
    // This is kept as a number, not as an iterator, because loading can reallocate the vector and
    // make iterators invalid.
    const auto earlier = static_cast<std::ptrdiff_t>(m_elements.size());  // loading appends, but assigning replaces
    const HRESULT result = AssignByStream(*this, source);
    const auto loaded = m_elements.begin() + earlier;
    // With two old and three loaded elements, success erases the first two of five. If loading
    // fails after one element, the list has three, and erasing from position 2 on brings back the
    // old two.
    if (Succeeded(result)) m_elements.erase(m_elements.begin(), loaded);
    else m_elements.erase(loaded, m_elements.end());
    return result;
  }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* out) override { return IsEqualByStream(*this, other, out); }

 private:
  template <class I>
  HRESULT CopyElementToOut(std::int32_t index, I** out) {
    // The output is cleared first, so that a wrong index leaves null there and not an old pointer.
    RETURN_IF_FAILED(SetOut(nullptr, out));
    return IsInside(index) ? CopyToOut(m_elements[static_cast<std::size_t>(index)], out) : E_INVALIDARG;
  }
  bool IsInside(std::int32_t index) const { return index >= 0 && static_cast<std::size_t>(index) < m_elements.size(); }

  std::vector<ComPtr<IRasterInfo>> m_elements;
  bool m_isDirty = false;  // since the last stream was loaded
};

HRESULT RasterInfos::Save(IStream* stream, bool clearDirty) {
  if (!stream) return E_POINTER;
  // This check runs before anything is written, so a null element does not leave half a list in
  // the stream.
  for (const auto& element : m_elements)
    if (!element) return E_UNEXPECTED;  // because Load refuses null elements
  // The layout is a 16-bit version, a 32-bit count and then the elements. Load must read the same
  // widths in the same order.
  RETURN_IF_FAILED(Write(stream, version));
  RETURN_IF_FAILED(Write(stream, static_cast<std::int32_t>(m_elements.size())));
  for (const auto& element : m_elements) RETURN_IF_FAILED(SaveObject(element, stream, clearDirty));
  return S_OK;
}

// Appends to existing elements.
HRESULT RasterInfos::Load(IStream* stream) {
  if (!stream) return E_POINTER;
  std::int16_t read = 0;
  std::int32_t count = 0;
  RETURN_IF_FAILED(Read(stream, read));
  if (read > version) return E_FAIL;
  RETURN_IF_FAILED(Read(stream, count));
  // A count of 0 is valid: nothing is appended, and the list then counts as unchanged.
  if (count < 0) return E_FAIL;
  // Elements that were read before a failure stay at the end of the list, and m_isDirty keeps its
  // value. Assign cuts such a remainder off.
  return Guard([&]() -> HRESULT {
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IUnknown> element;
      RETURN_IF_FAILED(LoadObject(element, stream));
      if (!element) return E_UNEXPECTED;
      const auto info = element.Query<IRasterInfo>();
      if (!info) return E_NOINTERFACE;
      m_elements.push_back(info);
    }
    m_isDirty = false;
    return S_OK;
  });
}

HRESULT RasterInfos::Serialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  RETURN_IF_FAILED(data->put_TypeName(u"ArrayOfRasterInfo"));
  for (const auto& element : m_elements) RETURN_IF_FAILED(data->AddObject(elementName, element));
  return S_OK;
}

HRESULT RasterInfos::Deserialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  return Guard([&]() -> HRESULT {
    // The old elements are gone before the count is known, so a failure leaves the list empty or
    // partly filled.
    RemoveAll();
    std::int32_t count = 0;
    RETURN_IF_FAILED(data->get_Count(&count));
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IUnknown> element;
      RETURN_IF_FAILED(data->GetObject(i, elementName, &element));
      // Null elements are left out, so the list can be shorter than the count: three entries with
      // a null in the middle give two elements.
      if (!element) continue;
      const auto info = element.Query<IRasterInfo>();
      if (!info) return E_NOINTERFACE;
      RETURN_IF_FAILED(Add(info));
    }
    return S_OK;
  });
}

HRESULT RasterInfos::SerializeJSONArray(IPropertySet* options, IJSONArrayEx* json) {
  if (!json) return E_POINTER;
  return Guard([&]() -> HRESULT {
    const ConverterOptions scope(options);
    for (const auto& element : m_elements) {
      ComPtr<IUnknown> written;
      // Null elements are skipped here, while Save fails on them. The JSON array can therefore
      // have fewer members than the list has elements.
      if (!element) continue;
      RETURN_IF_FAILED(ObjectToJSON(element, written));
      RETURN_IF_FAILED(json->AddValue(Variant(written)));
    }
    return S_OK;
  });
}

HRESULT RasterInfos::DeserializeJSONArray(IPropertySet* options, IJSONArrayEx* json) {
  if (!json) return E_POINTER;
  return Guard([&]() -> HRESULT {
    const ConverterOptions scope(options);
    RemoveAll();
    // Only a Boolean that is true allows members to be skipped. A missing option or one of another
    // type means that the first unusable member ends the reading.
    const Variant ignore = PropertyOf(options, u"IgnoreMissingArrayElements");
    for (const Variant& member : ElementsOf(json)) {
      ComPtr<IUnknown> element;
      // The first attempt passes no type name, so that "type" in the member can choose the class.
      // The result of the second is not checked, because the query below decides whether there is
      // a raster info. Members that are not objects, such as numbers, leave the element null.
      if (member.vt == VT_UNKNOWN && Failed(ObjectFromJSON(member.punkVal, /*typeName=*/nullptr, element)))
        ObjectFromJSON(member.punkVal, elementName, element);  // if it has no "type"
      // Without the option, an object of another kind gives E_NOINTERFACE, and a member that gave
      // no object gives E_FAIL. Elements added before that stay in the list.
      if (const auto info = element.Query<IRasterInfo>()) Add(info);
      else if (ignore.vt != VT_BOOL || !ignore.boolVal) return element ? E_NOINTERFACE : E_FAIL;
    }
    return S_OK;
  });
}

const ObjectMapEntry entry({CLSID_RasterInfos, u"RasterInfos", CreateObject<RasterInfos>});

}  // namespace
}  // namespace tovi
