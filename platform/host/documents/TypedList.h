// Lists of objects of one type, in which null elements keep their positions.
#pragma once

#include "platform/host/documents/JsonConverter.h"
#include "platform/host/documents/Xml.h"

namespace tovi {

// The interface of such a list. A concrete one derives from it and adds its own iid, clsid and
// elementName, which TypedList reads.
template <class T>
struct TypedListInterface : Interface<> {
  using Element = T;
  virtual HRESULT get_Count(std::int32_t* out) = 0;
  virtual HRESULT get_Element(std::int32_t index, T** out) = 0;  // E_INVALIDARG outside the list
  virtual HRESULT Add(T* element) = 0;

 protected:
  // Not virtual, hence protected: a list is released through its reference count and cannot be
  // deleted through this interface.
  ~TypedListInterface() = default;
};

// Copies the elements into a vector that owns a reference to each.
template <class T>
std::vector<ComPtr<T>> ElementsOf(TypedListInterface<T>* list) {
  const std::int32_t count = CallGetter(list, &TypedListInterface<T>::get_Count);
  std::vector<ComPtr<T>> elements;
  // The slot is added before the call, so an element that is null or cannot be returned still
  // takes its place and the later ones keep their indexes.
  for (std::int32_t i = 0; i < count; ++i) list->get_Element(i, &elements.emplace_back());
  return elements;
}

// Implements a list interface that defines `clsid` and `elementName`. XML and JSON contain it like any array of
// objects, and reading them returns such an array.
template <class List>
class TypedList final : public Object<List, IPersistStream, IXMLSerialize, IJSONArraySerialize> {
 public:
  using Element = typename List::Element;

  // The element name is set before anything else because the inner array writes it into XML.
  explicit TypedList(const std::vector<ComPtr<Element>>& elements = {}) {
    m_objects.Query<IArrayNames>()->put_ElementName(List::elementName);
    for (const auto& element : elements) m_objects->Add(element.template Query<IUnknown>());
  }

  HRESULT get_Count(std::int32_t* out) override { return m_objects->get_Count(out); }
  // The inner array knows its elements only as IUnknown, so the interface of the element type is
  // asked for on each access.
  HRESULT get_Element(std::int32_t index, Element** out) override {
    ComPtr<IUnknown> object;
    RETURN_IF_FAILED(m_objects->get_Element(index, &object));
    return CopyToOut(object.Query<Element>(), out);
  }
  HRESULT Add(Element* element) override { return m_objects->Add(Query<IUnknown>(element)); }

  HRESULT GetClassID(GUID* out) override { return SetOut(List::clsid, out); }
  // The binary and XML forms are those of the inner array, so changing its format changes that of
  // each typed list.
  HRESULT Load(IStream* stream) override { return m_objects.Query<IPersistStream>()->Load(stream); }
  HRESULT Save(IStream* stream, bool clearDirty) override {
    return m_objects.Query<IPersistStream>()->Save(stream, clearDirty);
  }
  HRESULT Serialize(IXMLSerializeData* data) override { return m_objects.Query<IXMLSerialize>()->Serialize(data); }
  HRESULT Deserialize(IXMLSerializeData* data) override { return m_objects.Query<IXMLSerialize>()->Deserialize(data); }

  HRESULT SerializeJSONArray(IPropertySet*, IJSONArrayEx* json) override {
    return Guard([&]() -> HRESULT {
      for (const ComPtr<IUnknown>& object : ElementsOf(m_objects.Get())) {
        // Stays empty for a null element and is added all the same, so the positions in the JSON
        // array match those in the list.
        Variant written;
        if (object) RETURN_IF_FAILED(ValueToJSON(Variant(object), written));
        RETURN_IF_FAILED(json->AddValue(written));
      }
      return S_OK;
    });
  }
  HRESULT DeserializeJSONArray(IPropertySet*, IJSONArrayEx* json) override {
    return Guard([&]() -> HRESULT {
      // The whole array is converted before RemoveAll, so JSON that cannot be read leaves the old
      // elements in place.
      const ComPtr<IArray> read = ObjectsFromJSON(json, List::elementName);
      if (!read) return E_FAIL;
      m_objects->RemoveAll();
      for (const ComPtr<IUnknown>& object : ElementsOf(read.Get())) RETURN_IF_FAILED(m_objects->Add(object));
      return S_OK;
    });
  }

 private:
  // Stays the same array for the life of the list; reading replaces its contents, not the array.
  const ComPtr<IArray> m_objects = MakeObjectArray();
};

}  // namespace tovi
