/*
 * Keeps named values in insertion order and offers them through COM as a property set that can be
 * saved, written to XML, cloned and compared. NamedValues does the work on a vector of entries
 * plus a name index, which has to be brought up to date whenever entries are added or removed. The
 * PropertySet object holds its values in a SharedValues, so it works on a copy or swaps in a
 * finished map instead of running foreign code under the lock. The free functions at the end
 * convert between sets, parallel arrays and single typed values.
 */
#include "platform/host/documents/PropertySet.h"

#include "platform/host/documents/Xml.h"

namespace tovi {

// Scans the entries one by one until the index is built. Both ways must agree on which names are
// equal, or a lookup would change its answer as the map grows. The pointer refers into m_entries,
// so adding or removing an entry may invalidate it.
const Variant* NamedValues::Find(TextView name) const noexcept {
  if (m_index.IsBuilt()) {
    const std::size_t place = m_index.Find(name);
    return place == m_index.absent ? nullptr : std::addressof(m_entries[place].value);
  }
  const auto entry =
      std::find_if(m_entries.begin(), m_entries.end(), [&](const Entry& e) { return EqualNoCase(e.name, name); });
  return entry == m_entries.end() ? nullptr : std::addressof(entry->value);
}

// Swapping destroys nothing here: the former value ends up in the caller's variable. SharedValues
// relies on this to release it after unlocking. For a new name, the value is moved into the map
// and the caller's variable has no former value to receive.
void NamedValues::Exchange(TextView name, Variant& value) {
  if (const Variant* present = Find(name)) std::swap(const_cast<Variant&>(*present), value);  // `this` is not const
  else Append(name, std::move(value));
}

void NamedValues::Append(TextView name, Variant value) {
  // Does not look for an equal name, so callers such as Exchange and Merge check with Find first.
  m_entries.push_back({String(name), std::move(value)});
  m_index.Grow(m_entries.size(), [this](std::size_t i) { return TextView(m_entries[i].name); });
}

bool NamedValues::Remove(TextView name) {
  if (std::erase_if(m_entries, [&](const Entry& e) { return EqualNoCase(e.name, name); }) == 0) return false;
  // The index stores positions, and every entry behind the erased one has moved forward, so it is
  // rebuilt from nothing instead of being extended.
  m_index.Clear();
  m_index.Grow(m_entries.size(), [this](std::size_t i) { return TextView(m_entries[i].name); });
  return true;
}

void NamedValues::Merge(const NamedValues& more) {
  for (const auto& [name, value] : more)
    if (!Find(name)) Append(name, value);
}

HRESULT NamedValues::Save(IStream* stream) const {
  RETURN_IF_FAILED(Write(stream, static_cast<std::uint32_t>(m_entries.size())));
  for (const auto& [name, value] : m_entries) {
    RETURN_IF_FAILED(Write(stream, TextView(name)));
    RETURN_IF_FAILED(WriteVariant(stream, value));
  }
  return S_OK;
}

HRESULT NamedValues::Load(IStream* stream) {
  std::uint32_t count = 0;
  RETURN_IF_FAILED(Read(stream, count));
  // Reads into a separate map, so a stream that ends early or holds an unreadable value leaves the
  // current values as they were.
  NamedValues read;
  for (std::uint32_t i = 0; i < count; ++i) {
    String name;
    Variant value;
    RETURN_IF_FAILED(Read(stream, name));
    RETURN_IF_FAILED(ReadVariant(stream, value));
    read.Append(name, std::move(value));
  }
  *this = std::move(read);
  return S_OK;
}

HRESULT NamedValues::Serialize(const String& typeName, IXMLSerializeData* data) const {
  if (!data) return E_POINTER;
  return Guard([&]() -> HRESULT {
    ComPtr<IStringArray> names;
    ComPtr<IVariantArray> values;
    // An empty map makes CopyToOut return S_FALSE, which is no failure, so two empty lists are
    // still written. The qualified name is needed because the member CopyToOut hides the free
    // function.
    RETURN_IF_FAILED(tovi::CopyToOut(*this, &names, &values));
    RETURN_IF_FAILED(data->put_TypeName(typeName.c_str()));
    RETURN_IF_FAILED(data->AddObject(u"Names", names));
    return data->AddObject(u"Values", values);
  });
}

HRESULT NamedValues::Deserialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  return Guard([&]() -> HRESULT {
    std::int32_t nameIndex = 0, valueIndex = 0;
    // If either list is missing, this succeeds and keeps the current values.
    if (data->Find(u"Names", &nameIndex) != S_OK || data->Find(u"Values", &valueIndex) != S_OK) return S_OK;
    ComPtr<IUnknown> names, values;
    RETURN_IF_FAILED(data->GetObject(nameIndex, u"ArrayOfString", &names));
    RETURN_IF_FAILED(data->GetObject(valueIndex, u"ArrayOfVariant", &values));
    const std::vector<String> nameList = ElementsOf(names.Query<IStringArray>().Get());
    std::vector<Variant> valueList = ElementsOf(values.Query<IVariantArray>().Get());
    // Checked before Clear, so lists of different lengths leave the map unchanged.
    if (nameList.size() != valueList.size()) return E_FAIL;
    Clear();
    // Put lets a repeated name replace the earlier value: names A, B, a with values 1, 2, 3 give A
    // = 3, B = 2.
    for (std::size_t i = 0; i < nameList.size(); ++i) Put(nameList[i], std::move(valueList[i]));
    return S_OK;
  });
}

// Returns two parallel arrays in the order of the entries. An empty map gives two empty variants,
// not arrays of length zero.
HRESULT NamedValues::CopyToOut(VARIANT* names, VARIANT* values) const {
  VariantClear(names);
  VariantClear(values);
  if (m_entries.empty()) return S_OK;
  return Guard([&] {
    Variant nameArray = MakeArray(VT_BSTR, Count()), valueArray = MakeArray(VT_VARIANT, Count());
    std::size_t i = 0;
    for (const auto& [name, value] : m_entries) {
      // Detach hands the ownership of the copied string to the array, which frees it with its
      // other elements.
      ArrayElements<BSTR>(nameArray, VT_BSTR)[i] = BString(name).Detach();
      ArrayElements<VARIANT>(valueArray, VT_VARIANT)[i++] = Variant(value).Detach();
    }
    *names = nameArray.Detach();
    *values = valueArray.Detach();
  });
}

// The order of the entries does not matter. With equal counts, finding each of our names on the
// other side is enough, so the other set is not searched for extra names.
bool NamedValues::IsEqual(IPropertySet* other, bool ignoreCase) const {
  // A count of -1 matches no map, so a null set is unequal even to an empty one.
  std::int32_t count = -1;
  if (other) other->get_Count(&count);
  if (count != static_cast<std::int32_t>(Count())) return false;
  for (const auto& [name, value] : m_entries) {
    Variant theirs;
    if (other->GetProperty(name.c_str(), &theirs) != S_OK || !tovi::IsEqual(value, theirs, ignoreCase)) return false;
  }
  return true;
}

HRESULT GetEach(IPropertySet& set, const VARIANT& names, VARIANT* values) {
  if (!values) return E_POINTER;
  return Guard([&]() -> HRESULT {
    const auto nameList = ArrayElements<BSTR>(names, VT_BSTR);
    // Collects into a new array, so `values` is replaced only after every lookup has succeeded. An
    // absent name gives S_FALSE, which does not stop the loop and leaves its element empty.
    Variant found = MakeArray(VT_VARIANT, nameList.size());
    for (std::size_t i = 0; i < nameList.size(); ++i)
      RETURN_IF_FAILED(set.GetProperty(nameList[i], &ArrayElements<VARIANT>(found, VT_VARIANT)[i]));
    VariantClear(values);
    *values = found.Detach();
    return S_OK;
  });
}
// Sets the values one after another without undoing anything: if the third of five fails, the
// first two stay set. The lengths are compared first, so a mismatch changes nothing.
HRESULT SetEach(IPropertySet& set, const VARIANT& names, const VARIANT& values) {
  const auto nameList = ArrayElements<BSTR>(names, VT_BSTR);
  const std::size_t count = values.vt & VT_ARRAY && values.parray ? values.parray->Count() : 0;
  if (nameList.size() != count) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    for (std::size_t i = 0; i < count; ++i)
      if (nameList[i]) RETURN_IF_FAILED(set.SetProperty(nameList[i], ArrayElement(values, i)));
    return S_OK;
  });
}

namespace {

constexpr std::int16_t version = 1;

class PropertySet final
    : public PropertySetObject<Object<IPropertySet2, IPropertySetOwner, IPersistStream, IXMLSerialize, IClone>> {
 public:
  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_PropertySet, out); }
  HRESULT Load(IStream* stream) override {
    std::int16_t storedVersion = 0;
    RETURN_IF_FAILED(Read(stream, storedVersion));
    // Streams of an older or the same version are accepted, newer ones are refused before any
    // value is read.
    if (storedVersion > version) return E_FAIL;
    NamedValues values;
    RETURN_IF_FAILED(values.Load(stream));
    m_values.Replace(std::move(values));
    return S_OK;
  }
  HRESULT Save(IStream* stream, bool) override {
    RETURN_IF_FAILED(Write(stream, version));
    return m_values.Now().Save(stream);
  }

  HRESULT Serialize(IXMLSerializeData* data) override { return m_values.Now().Serialize(u"PropertySet", data); }
  HRESULT Deserialize(IXMLSerializeData* data) override {
    // Starts from the current values because NamedValues::Deserialize keeps them if the lists are
    // missing. Starting from an empty map would erase them in that case.
    NamedValues values = m_values.Now();
    RETURN_IF_FAILED(values.Deserialize(data));
    m_values.Replace(std::move(values));
    return S_OK;
  }

  // Clones the objects in the set if they can be cloned; others are shared.
  HRESULT Clone(IClone** out) override {
    return Guard([&] {
      auto copy = Make<PropertySet>();
      // Iterates over a copy, so the lock is not held while the contained objects clone
      // themselves.
      for (const auto& [name, value] : m_values.Now()) {
        ComPtr<IUnknown> object;
        if (value.vt == VT_UNKNOWN && Succeeded(CloneAs<IUnknown>(value.punkVal, &object)) && object)
          copy->m_values.Put(name, object);
        else copy->m_values.Put(name, value);
      }
      return CopyToOut(copy, out);
    });
  }
  HRESULT Assign(IClone* source) override {
    const ComPtr<IPropertySet> other = Query<IPropertySet>(source);
    // A null source is a bad argument, while an object that is no property set is a failure.
    if (!other) return source ? E_FAIL : E_INVALIDARG;
    // The other set is read completely before Replace takes the lock, so assigning a set to itself
    // does not lock the mutex twice.
    return Guard([&] { m_values.Replace(ValuesOf(other)); });
  }
  using PropertySetObject::IsEqual;
  // A source without IPropertySet becomes null here and so compares as unequal.
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* out) override { return IsEqual(Query<IPropertySet>(other).Get(), out); }
};

}  // namespace

ComPtr<IPropertySet> MakePropertySet(std::initializer_list<std::pair<const char16_t*, Variant>> values) {
  const auto set = Make<PropertySet>();
  for (const auto& [name, value] : values) set->SetProperty(name, value);
  return set;
}

Variant PropertyOf(IPropertySet* set, const char16_t* name) {
  Variant value;
  if (!set || set->GetProperty(name, &value) != S_OK) return {};
  return value;
}

NamedValues ValuesOf(IPropertySet* set) {
  NamedValues all;
  Variant names, values;
  if (!set || Failed(set->GetAllProperties(&names, &values))) return all;
  const auto nameList = ArrayElements<BSTR>(names, VT_BSTR);
  for (std::size_t i = 0; i < nameList.size(); ++i) all.Put(View(nameList[i]), ArrayElement(values, i));
  return all;
}
// Stops at the end of the shorter array: three names with two values give two entries.
NamedValues ValuesOf(IStringArray* names, IVariantArray* values) {
  NamedValues all;
  const std::vector<String> nameList = ElementsOf(names);
  const std::vector<Variant> valueList = ElementsOf(values);
  for (std::size_t i = 0; i < std::min(nameList.size(), valueList.size()); ++i) all.Put(nameList[i], valueList[i]);
  return all;
}
HRESULT CopyToOut(const NamedValues& entries, IStringArray** names, IVariantArray** values) {
  if (!names || !values) return E_POINTER;
  return Guard([&] {
    const ComPtr<IStringArray> nameList = MakeStringArray();
    const ComPtr<IVariantArray> valueList = MakeVariantArray();
    for (const auto& [name, value] : entries) {
      nameList->Add(name.c_str());
      valueList->Add(value);
    }
    // Both lists are handed out even if they are empty; the caller learns of that only from
    // S_FALSE.
    CopyToOut(nameList, names);
    CopyToOut(valueList, values);
    return entries.Count() > 0 ? S_OK : S_FALSE;
  });
}

HRESULT GetPropertyText(IPropertySet* set, const char16_t* name, String& out) {
  const Variant value = PropertyOf(set, name);
  return !IsEmpty(value) && To(value, out) ? S_OK : E_FAIL;
}
HRESULT GetDoubleProperty(IPropertySet* set, const char16_t* name, double& out) {
  const Variant value = PropertyOf(set, name);
  // Texts bypass To, so even one without a number gives S_OK, and the caller has to test for NaN.
  if (value.vt == VT_BSTR) {
    out = ToDouble(View(value.bstrVal));
    return S_OK;
  }
  return !IsEmpty(value) && To(value, out) ? S_OK : E_FAIL;
}

HRESULT GetBoolProperty(IPropertySet* set, const char16_t* name, bool& out) {
  const Variant value = PropertyOf(set, name);
  return !IsEmpty(value) && To(value, out) ? S_OK : E_FAIL;
}

const ClassRegistration PropertySetClass{CLSID_PropertySet, u"PropertySet", CreateObject<PropertySet>};

}  // namespace tovi
