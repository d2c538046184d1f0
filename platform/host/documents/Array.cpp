/*
 * Implements the lists of objects, texts, numbers and variants with one template, ListObject. It
 * keeps the elements in a vector and takes what depends on their type from a small struct of
 * static functions. The same vector is persisted in three ways: in a stream as a count and the
 * elements, in XML as named children, and in JSON as an array. For the last two, overloads chosen
 * by the stored type convert each element. ObjectArray adds names that a host can put. Assign and
 * IsEqual read the other list through its interface, by means of ElementsOf.
 */
#include "platform/host/documents/Array.h"

#include "platform/host/documents/JsonConverter.h"
#include "platform/host/documents/Xml.h"

namespace tovi {
namespace {

// How each type of element is stored, returned and persisted. `name` is the name of an element in XML.
struct ObjectElement {
  using Stored = ComPtr<IUnknown>;
  using List = IArray;
  static constexpr GUID clsid = CLSID_Array;
  static constexpr const char16_t* name = u"Element";
  static HRESULT Out(const Stored& stored, IUnknown** out) { return CopyToOut(stored, out); }
  static HRESULT Save(IStream* stream, const Stored& stored) { return SaveObject(stored, stream); }
  static HRESULT Load(IStream* stream, Stored& stored) { return LoadObject(stored, stream); }
};
struct TextElement {
  using Stored = BString;
  using List = IStringArray;
  static constexpr GUID clsid = "A7F92065-36CE-47B6-A463-4763DA947CC2"_guid;
  static constexpr const char16_t* name = u"String";
  static HRESULT Out(const Stored& stored, BSTR* out) { return CopyToOut(stored.Text(), out); }
  static HRESULT Save(IStream* stream, const Stored& stored) { return Write(stream, stored.Text()); }
  static HRESULT Load(IStream* stream, Stored& stored) {
    // Read fills a String, so the text takes this detour; if reading fails, `stored` is unchanged.
    String text;
    RETURN_IF_FAILED(Read(stream, text));
    stored = BString(text);
    return S_OK;
  }
};
// The class ID is a parameter because the lists of doubles and integers share this code but need
// different classes. Every type other than double gets the name Long.
template <class T, class I, GUID id>
struct NumberElement {
  using Stored = T;
  using List = I;
  static constexpr GUID clsid = id;
  static constexpr const char16_t* name = std::is_same_v<T, double> ? u"Double" : u"Long";
  static HRESULT Out(const Stored& stored, T* out) {
    *out = stored;
    return S_OK;
  }
  static HRESULT Save(IStream* stream, const Stored& stored) { return Write(stream, stored); }
  static HRESULT Load(IStream* stream, Stored& stored) { return Read(stream, stored); }
};
using DoubleElement = NumberElement<double, IDoubleArray, "60C06CA7-E09E-11D2-9F7B-00C04F8ECE27"_guid>;
using LongElement = NumberElement<std::int32_t, ILongArray, "98BFB808-E91F-11D2-9F81-00C04F8ECE27"_guid>;
struct ValueElement {
  using Stored = Variant;
  using List = IVariantArray;
  static constexpr GUID clsid = "762F0474-ECA2-475B-99F4-26678D79436E"_guid;
  static constexpr const char16_t* name = u"Variant";
  static HRESULT Out(const Stored& stored, VARIANT* out) { return VariantCopy(out, stored); }
  static HRESULT Save(IStream* stream, const Stored& stored) { return WriteVariant(stream, stored); }
  static HRESULT Load(IStream* stream, Stored& stored) { return ReadVariant(stream, stored); }
};

// Makes a copy of an incoming text, while the template below passes other values through. For a
// text pointer both match equally well, and the compiler then prefers the function that is not a
// template.
BString AsStored(const char16_t* text) { return BString(View(text)); }
template <class T>
const T& AsStored(const T& value) {
  return value;
}

HRESULT Put(IXMLSerializeData* data, const char16_t* name, const BString& text) {
  return data->AddString(name, text.Get());
}
HRESULT Put(IXMLSerializeData* data, const char16_t* name, double number) { return data->AddDouble(name, number); }
HRESULT Put(IXMLSerializeData* data, const char16_t* name, std::int32_t number) {
  return data->AddInteger(name, number);
}
HRESULT Put(IXMLSerializeData* data, const char16_t* name, const Variant& value) {
  return data->AddVariant(name, value);
}
HRESULT Put(IXMLSerializeData* data, const char16_t* name, const ComPtr<IUnknown>& object) {
  return data->AddObject(name, object);
}
HRESULT Get(IXMLSerializeData* data, std::int32_t index, BString& text) { return data->GetString(index, &text); }
HRESULT Get(IXMLSerializeData* data, std::int32_t index, double& number) { return data->GetDouble(index, &number); }
HRESULT Get(IXMLSerializeData* data, std::int32_t index, std::int32_t& n) { return data->GetInteger(index, &n); }
HRESULT Get(IXMLSerializeData* data, std::int32_t index, Variant& value) { return data->GetVariant(index, &value); }
HRESULT Get(IXMLSerializeData* data, std::int32_t index, ComPtr<IUnknown>& object) {
  return data->GetObject(index, /*typeName=*/nullptr, &object);
}

// Accepts every kind of JSON value and so always returns true, unlike the other two, which report
// when JSONTo cannot convert.
bool FromJSON(const VARIANT& json, Variant& out) {
  out = ValueFromJSON(json);
  return true;
}
bool FromJSON(const VARIANT& json, BString& out) {
  String text;
  if (!JSONTo(json, text)) return false;
  out = BString(text);
  return true;
}
// For numbers and objects. Variants and texts go to the overloads above, which are preferred
// because they are not templates.
template <class T>
bool FromJSON(const VARIANT& json, T& out) {
  return JSONTo(json, out);
}

template <class Element>
class ListObject : public Object<typename Element::List, IPersistStream, IXMLSerialize, IJSONArraySerialize, IClone> {
 public:
  using List = typename Element::List;
  using In = typename List::ElementIn;
  using OutValue = typename List::ElementOut;

  // Public because MakeList fills it directly.
  std::vector<typename Element::Stored> elements;

  HRESULT get_Count(std::int32_t* out) override { return SetOut(static_cast<std::int32_t>(elements.size()), out); }
  HRESULT get_Element(std::int32_t index, OutValue* out) override {
    return IsInside(index) ? Element::Out(elements[static_cast<std::size_t>(index)], out) : E_INVALIDARG;
  }
  HRESULT Add(In value) override {
    return Guard([&] { elements.emplace_back(AsStored(value)); });
  }
  HRESULT Insert(std::int32_t index, In value) override {
    // Unlike in the other methods, the size itself is a valid index: with three elements, 3
    // appends and 4 is refused. IsInside would refuse both.
    if (index < 0 || static_cast<std::size_t>(index) > elements.size()) return E_INVALIDARG;
    return Guard([&] { elements.emplace(elements.begin() + index, AsStored(value)); });
  }
  HRESULT Remove(std::int32_t index) override {
    if (!IsInside(index)) return E_INVALIDARG;
    elements.erase(elements.begin() + index);
    return S_OK;
  }
  HRESULT RemoveAll() override {
    elements.clear();
    return S_OK;
  }
  HRESULT put_Element(std::int32_t index, In value) override {
    if (!IsInside(index)) return E_INVALIDARG;
    return Guard([&] { elements[static_cast<std::size_t>(index)] = AsStored(value); });
  }

  HRESULT GetClassID(GUID* out) override { return SetOut(Element::clsid, out); }
  HRESULT Load(IStream* stream) override {
    std::uint32_t count = 0;
    RETURN_IF_FAILED(Read(stream, count));
    return Guard([&]() -> HRESULT {
      // The elements are collected separately and replace the old ones only after the last was
      // read, so a stream that ends early leaves the list as it was. No memory is reserved for
      // `count`, which comes from the stream: if it is too large, the loop ends at the first read
      // that fails.
      std::vector<typename Element::Stored> read;
      for (std::uint32_t i = 0; i < count; ++i) RETURN_IF_FAILED(Element::Load(stream, read.emplace_back()));
      elements = std::move(read);
      return S_OK;
    });
  }
  // The second parameter has no effect, since the list does not record whether it was changed. The
  // count is written with 32 bits, as Load expects it.
  HRESULT Save(IStream* stream, bool) override {
    RETURN_IF_FAILED(Write(stream, static_cast<std::uint32_t>(elements.size())));
    for (const auto& element : elements) RETURN_IF_FAILED(Element::Save(stream, element));
    return S_OK;
  }

  HRESULT Serialize(IXMLSerializeData* data) override {
    // One name serves for both the type and its elements: a list of doubles becomes ArrayOfDouble
    // with children called Double. In an ObjectArray with the element name Point, they are
    // ArrayOfPoint and Point.
    const String name = ElementName();
    RETURN_IF_FAILED(data->put_TypeName((u"ArrayOf" + name).c_str()));
    for (const auto& element : elements) RETURN_IF_FAILED(Put(data, name.c_str(), element));
    return S_OK;
  }
  HRESULT Deserialize(IXMLSerializeData* data) override {
    const std::int32_t count = CallGetter(data, &IXMLSerializeData::get_Count);
    elements.clear();
    // Children are read by position and their names are not compared, so it does not matter which
    // element name was used for writing. Unlike in Load, the old elements are already gone if a
    // child cannot be read.
    for (std::int32_t i = 0; i < count; ++i) RETURN_IF_FAILED(Get(data, i, elements.emplace_back()));
    return S_OK;
  }
  HRESULT SerializeJSONArray(IPropertySet*, IJSONArrayEx* json) override {
    for (const auto& element : elements) {
      Variant value;
      RETURN_IF_FAILED(ValueToJSON(AsVariant(element), value));
      RETURN_IF_FAILED(json->AddValue(value));
    }
    return S_OK;
  }
  HRESULT DeserializeJSONArray(IPropertySet*, IJSONArrayEx* json) override {
    elements.clear();
    // Each element is first added empty and then filled in place; the first value that cannot be
    // converted ends the loop.
    for (const Variant& value : ElementsOf(json))
      if (!FromJSON(value, elements.emplace_back())) return E_FAIL;
    return S_OK;
  }

  HRESULT Clone(IClone** out) override {
    return Guard([&] {
      // MakeEmpty is virtual so that the copy of an ObjectArray is an ObjectArray with the same
      // names. Copying the vector copies pointers, not the objects behind them, so both lists then
      // share their objects.
      const ComPtr<ListObject> copy = MakeEmpty();
      copy->elements = elements;
      return CopyToOut(copy, out);
    });
  }
  HRESULT Assign(IClone* source) override {
    const ComPtr<List> other = Query<List>(source);
    // Any implementation of the same list interface is accepted as the source. E_INVALIDARG means
    // that there was no source, E_FAIL that it is something else, such as a list of another
    // element type.
    if (!other) return source ? E_FAIL : E_INVALIDARG;
    return Guard([&]() -> HRESULT {
      elements.clear();
      for (const auto& element : ElementsOf(other.Get())) elements.emplace_back(element);
      return S_OK;
    });
  }
  HRESULT IsEqual(IClone* source, VARIANT_BOOL* out) override {
    const ComPtr<List> other = Query<List>(source);
    const auto theirs = ElementsOf(other.Get());
    // This is false for a missing interface or a different length. The loop tests it before the
    // index, so neither vector is read beyond its end.
    bool equal = other && theirs.size() == elements.size();
    // Both sides are turned into variants, so one comparison serves all types of elements.
    for (std::size_t i = 0; equal && i < theirs.size(); ++i)
      equal = tovi::IsEqual(Variant(theirs[i]), AsVariant(elements[i]));
    *out = ToVariantBool(equal);
    return S_OK;
  }

 protected:
  virtual String ElementName() const { return Element::name; }
  virtual ComPtr<ListObject> MakeEmpty() const { return Make<ListObject>(); }

 private:
  static Variant AsVariant(const BString& text) { return Variant(text.Text()); }
  template <class T>
  static Variant AsVariant(const T& value) {
    return Variant(value);
  }
  // The sign is tested before the cast, which would turn -1 into the largest std::size_t. With
  // three elements, 0 to 2 are inside.
  bool IsInside(std::int32_t index) const { return index >= 0 && static_cast<std::size_t>(index) < elements.size(); }
};

class ObjectArray final : public Extended<ListObject<ObjectElement>, IArrayNames> {
 public:
  HRESULT get_ElementName(BSTR* out) override { return CopyToOut(m_name, out); }
  HRESULT get_ElementNamespace(BSTR* out) override { return CopyToOut(m_namespace, out); }
  HRESULT put_ElementName(const char16_t* text) override { return SetMember(m_name, View(text)); }
  HRESULT put_ElementNamespace(const char16_t* text) override { return SetMember(m_namespace, View(text)); }

 protected:
  // The JSON converter handles lists of objects by their interface IArray, and omits empty elements.
  void* Find(const GUID& wanted) noexcept override {
    // The methods for JSON arrays are still inherited, but a query for their interface finds
    // nothing. All other interfaces are left to the base class.
    return wanted == IJSONArraySerialize::iid ? nullptr : Extended::Find(wanted);
  }
  // Without a name from the host, the elements are called Element and the type ArrayOfElement.
  String ElementName() const override { return m_name.empty() ? ListObject::ElementName() : m_name; }
  ComPtr<ListObject> MakeEmpty() const override {
    // The variable has the derived type, not the returned one, because the names are members of
    // ObjectArray only.
    auto copy = Make<ObjectArray>();
    copy->m_name = m_name;
    copy->m_namespace = m_namespace;
    return copy;
  }

 private:
  String m_name, m_namespace;
};

template <class Element, class Values>
ComPtr<typename Element::List> MakeList(const Values& values) {
  auto list = Make<ListObject<Element>>();
  for (const auto& value : values) list->elements.emplace_back(value);
  return list;
}

// Uses only get_Count and get_Element, so it works for any implementation of the interface, not
// just for ListObject.
template <class T, class List>
std::vector<T> Elements(List* list) {
  std::vector<T> elements;
  const std::int32_t count = CallGetter(list, &List::get_Count);
  for (std::int32_t i = 0; i < count; ++i) {
    // Starts as zero or empty. An element that get_Element does not fill is added in this state,
    // so the positions in the vector remain those of the list.
    T value{};
    list->get_Element(i, &value);
    elements.push_back(std::move(value));
  }
  return elements;
}

}  // namespace

// Not a plain ListObject, which would lack IArrayNames and offer the interface for JSON arrays.
ComPtr<IArray> MakeObjectArray() { return Make<ObjectArray>(); }
ComPtr<IStringArray> MakeStringArray(std::span<const String> values) { return MakeList<TextElement>(values); }
ComPtr<IDoubleArray> MakeDoubleArray(std::span<const double> values) { return MakeList<DoubleElement>(values); }
ComPtr<ILongArray> MakeLongArray(std::span<const std::int32_t> values) { return MakeList<LongElement>(values); }
ComPtr<IVariantArray> MakeVariantArray() { return Make<ListObject<ValueElement>>(); }

std::vector<ComPtr<IUnknown>> ElementsOf(IArray* array) { return Elements<ComPtr<IUnknown>>(array); }
std::vector<double> ElementsOf(IDoubleArray* array) { return Elements<double>(array); }
std::vector<std::int32_t> ElementsOf(ILongArray* array) { return Elements<std::int32_t>(array); }
std::vector<Variant> ElementsOf(IVariantArray* array) { return Elements<Variant>(array); }
std::vector<String> ElementsOf(IStringArray* array) {
  // The getter fills a BString, so the texts are fetched as such and then copied into Strings.
  return ListOf(Elements<BString>(array), [](const BString& text) { return String(text.Text()); });
}

// Registered with the ID from ObjectElement because ObjectArray inherits GetClassID, which returns
// that ID. The two must agree so that a persisted list is created as the same class again.
const ClassRegistration ArrayClass{ObjectElement::clsid, u"Array", CreateObject<ObjectArray>};
// From here on, the registered names equal the type names that Serialize puts, ArrayOf and the
// element's name, so a change of `name` in an element struct must be repeated here.
const ClassRegistration StringArrayClass{TextElement::clsid, u"ArrayOfString", CreateObject<ListObject<TextElement>>};
const ClassRegistration DoubleArrayClass{DoubleElement::clsid, u"ArrayOfDouble",
                                         CreateObject<ListObject<DoubleElement>>};
const ClassRegistration LongArrayClass{LongElement::clsid, u"ArrayOfLong", CreateObject<ListObject<LongElement>>};
const ClassRegistration VariantArrayClass{ValueElement::clsid, u"ArrayOfVariant",
                                          CreateObject<ListObject<ValueElement>>};

}  // namespace tovi
