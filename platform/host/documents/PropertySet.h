// An ordered map from names to values. Names ignore letter case, and replacing a value keeps its position.
#pragma once

#include <mutex>

#include "platform/host/documents/Array.h"
#include "platform/host/documents/NameIndex.h"

namespace tovi {

struct IXMLSerializeData;

struct IPropertySet : Interface<> {
  static constexpr GUID iid = "F0BA6ABC-8E9F-11D0-B4AB-0000F8037368"_guid;
  virtual HRESULT get_Count(std::int32_t* out) = 0;
  virtual HRESULT GetProperty(const char16_t* name, VARIANT* out) = 0;  // S_FALSE and empty if absent
  // Returns several values at once, in the order of the names; absent ones are empty.
  virtual HRESULT GetProperties(const VARIANT& names, VARIANT* values) = 0;
  virtual HRESULT GetAllProperties(VARIANT* names, VARIANT* values) = 0;
  virtual HRESULT SetProperty(const char16_t* name, const VARIANT& value) = 0;
  virtual HRESULT SetProperties(const VARIANT& names, const VARIANT& values) = 0;  // null names are skipped
  virtual HRESULT IsEqual(IPropertySet* other, VARIANT_BOOL* out) = 0;
  virtual HRESULT RemoveProperty(const char16_t* name) = 0;  // S_FALSE if absent
};
struct IPropertySet2 : Interface<IPropertySet> {
  static constexpr GUID iid = "613C41D5-3325-11D4-8141-00C04F686238"_guid;
  virtual HRESULT IsEqualNoCase(IPropertySet* other, VARIANT_BOOL* out) = 0;  // ignores letter case in texts
};

// Marks an object that JSON documents contain as a property set. It also has IPropertySet.
struct IPropertySetOwner : Interface<> {
  static constexpr GUID iid = "A913D3DA-5878-479F-8A74-C80B7F54B445"_guid;
};

// Lets an object store results that take long to compute, like statistics, in the properties of a document.
struct IPersistProperties : Interface<> {
  static constexpr GUID iid = "D0A1150C-A66F-4E76-B2D9-9A81DABEFF98"_guid;
  virtual HRESULT SaveProperties(IPropertySet* set) = 0;
  virtual HRESULT LoadProperties(IPropertySet* set) = 0;
};

// The map itself, for use as a member.
class NamedValues {
 public:
  struct Entry {
    String name;
    Variant value;
  };
  const Variant* Find(TextView name) const noexcept;
  void Put(TextView name, Variant value) { Exchange(name, value); }
  void Exchange(TextView name, Variant& value);  // `value` receives the previous one
  bool Remove(TextView name);
  void Clear() noexcept {
    m_entries.clear();
    m_index.Clear();
  }
  std::size_t Count() const noexcept { return m_entries.size(); }
  auto begin() const noexcept { return m_entries.begin(); }
  auto end() const noexcept { return m_entries.end(); }

  // These two implement methods of IPropertySet: GetAllProperties, and IsEqual or IsEqualNoCase.
  HRESULT CopyToOut(VARIANT* names, VARIANT* values) const;
  bool IsEqual(IPropertySet* other, bool ignoreCase = false) const;

  // Adds the values whose names are missing here.
  void Merge(const NamedValues& more);

  HRESULT Save(IStream* stream) const;
  HRESULT Load(IStream* stream);
  HRESULT Serialize(const String& typeName, IXMLSerializeData* data) const;
  HRESULT Deserialize(IXMLSerializeData* data);

 private:
  void Append(TextView name, Variant value);

  std::vector<Entry> m_entries;
  NameIndex<StringLess> m_index;
};

// Thread-safe values of an object that several threads use. Replaced values are released after unlocking, because that
// may destroy datasets.
class SharedValues {
 public:
  // Returns a copy of the current values.
  NamedValues Now() const {
    const std::lock_guard lock(m_mutex);
    return m_values;
  }
  std::optional<Variant> Find(TextView name) const {
    const std::lock_guard lock(m_mutex);
    const Variant* const value = m_values.Find(name);
    return value ? std::optional(*value) : std::nullopt;
  }
  std::size_t Count() const {
    const std::lock_guard lock(m_mutex);
    return m_values.Count();
  }
  void Put(TextView name, Variant value) {
    const std::lock_guard lock(m_mutex);
    m_values.Exchange(name, value);
  }
  bool Remove(TextView name) {
    Variant former;  // released after unlocking
    const std::lock_guard lock(m_mutex);
    if (!m_values.Find(name)) return false;
    m_values.Exchange(name, former);
    return m_values.Remove(name);
  }
  void Replace(NamedValues values) {
    const std::lock_guard lock(m_mutex);
    std::swap(m_values, values);
  }

 private:
  mutable std::mutex m_mutex;
  NamedValues m_values;
};

// Implement IPropertySet's GetProperties and SetProperties by its methods for a single property.
HRESULT GetEach(IPropertySet& set, const VARIANT& names, VARIANT* values);
HRESULT SetEach(IPropertySet& set, const VARIANT& names, const VARIANT& values);

// Implements IPropertySet2 for `Base`, an object with this interface.
template <class Base>
class PropertySetObject : public Base {
 public:
  using Base::Base;

  HRESULT get_Count(std::int32_t* out) override { return SetOut(static_cast<std::int32_t>(m_values.Count()), out); }
  HRESULT GetProperty(const char16_t* name, VARIANT* out) override {
    if (!out) return E_POINTER;
    VariantClear(out);
    std::optional<Variant> value = m_values.Find(View(name));
    if (value) *out = value->Detach();
    return value ? S_OK : S_FALSE;
  }
  HRESULT GetProperties(const VARIANT& names, VARIANT* values) override { return GetEach(*this, names, values); }
  HRESULT GetAllProperties(VARIANT* names, VARIANT* values) override { return m_values.Now().CopyToOut(names, values); }
  HRESULT SetProperty(const char16_t* name, const VARIANT& value) override {
    if (View(name).empty()) return E_INVALIDARG;
    return Guard([&] { m_values.Put(name, Variant(value)); });
  }
  HRESULT SetProperties(const VARIANT& names, const VARIANT& values) override { return SetEach(*this, names, values); }
  HRESULT RemoveProperty(const char16_t* name) override { return m_values.Remove(View(name)) ? S_OK : S_FALSE; }
  HRESULT IsEqual(IPropertySet* other, VARIANT_BOOL* out) override {
    return SetOut(ToVariantBool(m_values.Now().IsEqual(other)), out);
  }
  HRESULT IsEqualNoCase(IPropertySet* other, VARIANT_BOOL* out) override {
    return SetOut(ToVariantBool(m_values.Now().IsEqual(other, /*ignoreCase=*/true)), out);
  }

 protected:
  SharedValues m_values;
};

inline constexpr GUID CLSID_PropertySet = "588E5A11-D09B-11D1-AA7C-00C04FA33A15"_guid;
// MakePropertySet({{u"Rows", m_rows}, {u"Unit", unit}})
ComPtr<IPropertySet> MakePropertySet(std::initializer_list<std::pair<const char16_t*, Variant>> values = {});

// Returns a value by its name; empty if it is missing or the set is null.
Variant PropertyOf(IPropertySet* set, const char16_t* name);
// Returns all values of a set; none for null.
NamedValues ValuesOf(IPropertySet* set);
// Key properties are listed as parallel arrays of names and values. CopyToOut returns S_FALSE if there are none.
NamedValues ValuesOf(IStringArray* names, IVariantArray* values);
HRESULT CopyToOut(const NamedValues& entries, IStringArray** names, IVariantArray** values);
// Returns the values that list(&names, &values) lists.
template <class List>
NamedValues CollectNamedValues(const List& list) {
  ComPtr<IStringArray> names;
  ComPtr<IVariantArray> values;
  return list(&names, &values) == S_OK ? ValuesOf(names, values) : NamedValues();
}
// These convert a value to text (with dates in ISO format), a number or a boolean. They return E_FAIL, leaving `out`
// unchanged, if the value is missing, empty or cannot be converted.
HRESULT GetPropertyText(IPropertySet* set, const char16_t* name, String& out);
// For a text, returns the number at its start, or NaN.
HRESULT GetDoubleProperty(IPropertySet* set, const char16_t* name, double& out);
HRESULT GetBoolProperty(IPropertySet* set, const char16_t* name, bool& out);

}  // namespace tovi
