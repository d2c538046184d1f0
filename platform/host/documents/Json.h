// JSON as a tree of values. An object is an ordered list of named values, an array a list of values, and nested ones
// are held by reference. Whole numbers are VT_I4, or VT_I8 if they do not fit, and others VT_R8.
#pragma once

#include <memory>
#include <set>

#include "platform/host/documents/Array.h"

namespace tovi {

struct IPropertySet;

struct IJSONObject : Interface<> {
  static constexpr GUID iid = "EEA70515-FA6B-4DEE-AB79-D7935BF3A838"_guid;
  // Replaces the content. Returns E_FAIL for a text that is not a JSON object; ToText then returns this text, so that
  // an object can carry the path of a dataset.
  virtual HRESULT Parse(const char16_t* text) = 0;
  virtual HRESULT get_Count(std::int32_t* out) = 0;
  virtual HRESULT get_Member(std::int32_t index, BSTR* name, VARIANT* value) = 0;  // in order of insertion
  // Names are case-sensitive. If the member is absent or null, `found` is false and `out` unchanged.
  virtual HRESULT TryGetValue(const char16_t* name, VARIANT* out, VARIANT_BOOL* found) = 0;
  // Replaces an existing member in place. Objects must be JSON objects or arrays; returns E_INVALIDARG for others.
  virtual HRESULT AddValue(const char16_t* name, const VARIANT& value) = 0;
  virtual HRESULT Remove(const char16_t* name) = 0;              // S_FALSE if absent
  virtual HRESULT ToText(std::int32_t reserved, BSTR* out) = 0;  // one line, without blanks
};
struct IJSONObjectEx : Interface<IJSONObject> {  // adds nothing; hosts query it
  static constexpr GUID iid = "912E9E23-2730-4194-AF50-2ED87FB62289"_guid;
};

struct IJSONArray : Interface<> {
  static constexpr GUID iid = "4ABE3BC0-6D3C-4FBA-9C55-C9AC7C32D9B1"_guid;
  virtual HRESULT Parse(const char16_t* text) = 0;
  virtual HRESULT get_Count(std::int32_t* out) = 0;
  virtual HRESULT get_Element(std::int32_t index, VARIANT* out) = 0;  // E_INVALIDARG if out of range
  virtual HRESULT AddValue(const VARIANT& value) = 0;
  virtual HRESULT ToText(std::int32_t reserved, BSTR* out) = 0;
};
struct IJSONArrayEx : Interface<IJSONArray> {  // adds nothing; hosts query it
  static constexpr GUID iid = "99EDD4E2-2D7D-4996-BDF5-184B6420BDAC"_guid;
};

ComPtr<IJSONObjectEx> MakeJSONObject();
ComPtr<IJSONArrayEx> MakeJSONArray();
// Returns null if the text is not a JSON object.
ComPtr<IJSONObjectEx> ParseJSONObject(TextView text);
// Returns the text of a JSON object or array; E_INVALIDARG for any other object, E_FAIL if it contains itself.
HRESULT TextOf(IUnknown* json, String& out);
std::vector<Variant> ElementsOf(IJSONArray* array);  // none for null
struct JSONMember {
  String name;
  Variant value;
};
std::vector<JSONMember> MembersOf(IJSONObject* json);  // none for null

// Converts a JSON value to T: bool, std::int32_t, double, String, Variant or a pointer to an interface. Returns false,
// leaving `out` unchanged, if the value has another type. Numbers may also be written as texts; NaN and infinities
// always are.
template <class T>
bool JSONTo(const VARIANT& value, T& out);
template <class I>
bool JSONTo(const VARIANT& value, ComPtr<I>& out) {
  ComPtr<I> object = ObjectOf<I>(value);
  if (!object) return false;
  out = std::move(object);
  return true;
}
template <class T>
bool TryGet(IJSONObject* json, const char16_t* name, T& out) {
  Variant value;
  VARIANT_BOOL found = VARIANT_FALSE;
  return json && Succeeded(json->TryGetValue(name, &value, &found)) && found && JSONTo(value, out);
}

// Finds misspelt members, which would silently keep their defaults: pass Shown() instead of the object to the function
// that reads it. NeverRequested() then returns the members that this function never requested.
class WatchedMembers {
 public:
  explicit WatchedMembers(IJSONObject* json);
  IJSONObjectEx* Shown() const { return m_shown.Get(); }
  std::vector<String> NeverRequested() const;  // except "type"
  std::vector<String> Known() const;           // the names that were requested, each in one spelling

 private:
  std::shared_ptr<std::set<String>> m_requestedNames = std::make_shared<std::set<String>>();
  ComPtr<IJSONObjectEx> m_shown;
  ComPtr<IJSONObject> m_json;
};

// Returns the JSON name of an object's property: "function" for "Function", "lodInfos" for "LODInfos". Arguments of
// functions keep their names. Hand-written documents may contain either form, so readers look for both.
String AsJSONName(TextView name);

// Arrays of one type: [1, 2] is a long array; [1, 2.5] and [1.0, 2.0] are double arrays; an empty one is neither.
bool IsArrayLong(IJSONArray* array);
bool IsArrayDouble(IJSONArray* array);
// Return null if an element has another type.
ComPtr<ILongArray> ToLongArray(IJSONArray* array);
ComPtr<IDoubleArray> ToDoubleArray(IJSONArray* array);
ComPtr<IStringArray> ToStringArray(IJSONArray* array);  // leaves out empty texts, and converts numbers to texts

// Implemented by objects that write and read their own JSON. `options` are the SerializeOptions of the converter, and
// may be null.
struct IJSONObjectSerialize : Interface<> {
  static constexpr GUID iid = "6D7E3A0F-78EA-4859-AA1B-0D9245E9128C"_guid;
  virtual HRESULT SerializeJSONObject(IPropertySet* options, IJSONObjectEx* json) = 0;
  virtual HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObjectEx* json) = 0;
};
struct IJSONRasterSerialize : Interface<IJSONObjectSerialize> {
  static constexpr GUID iid = "09358410-A035-4691-9F6C-AE1FFAE4AFD4"_guid;
  virtual HRESULT get_TypeName(BSTR* out) = 0;  // written as the member "type"
};
struct IJSONArraySerialize : Interface<> {
  static constexpr GUID iid = "66A3C6D2-10EB-49AD-8B57-1F9D238DE55E"_guid;
  virtual HRESULT SerializeJSONArray(IPropertySet* options, IJSONArrayEx* json) = 0;
  virtual HRESULT DeserializeJSONArray(IPropertySet* options, IJSONArrayEx* json) = 0;
};

}  // namespace tovi
