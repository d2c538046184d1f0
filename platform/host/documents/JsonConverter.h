// Converts objects to JSON and back. The converter is a class of the library above this layer, with one instance per
// thread.
#pragma once

#include "platform/host/documents/Json.h"

namespace tovi {

struct IRasterObjectTypeMapper : Interface<> {
  static constexpr GUID iid = "3C49D492-C87D-4016-9EC7-8D26E53451AB"_guid;
  virtual HRESULT CreateObject(const char16_t* typeName, IUnknown** out) = 0;
};
// Lets a host add types for this thread: their objects are created as copies of a prototype.
struct IRasterJSONTypeMapper : Interface<IRasterObjectTypeMapper> {
  static constexpr GUID iid = "B23F8A0A-4AC9-456E-A18D-2B401348EF8D"_guid;
  virtual HRESULT Register(const char16_t* typeName, IUnknown* prototype) = 0;
  virtual HRESULT Unregister(const char16_t* typeNames) = 0;  // separated by commas; S_FALSE if none was known
  virtual HRESULT Clear() = 0;
};

struct IRasterJSONConverter : Interface<> {
  static constexpr GUID iid = "B069E5DA-F833-474A-A1F0-D9E77383963F"_guid;
  virtual HRESULT AddObjectMember(IJSONObject* parent, const char16_t* name, IUnknown* object) = 0;
  // E_FAIL if the member is not an object or array.
  virtual HRESULT GetObjectMember(IJSONObject* parent, const char16_t* name, const char16_t* typeName,
                                  IUnknown** out) = 0;
  virtual HRESULT ToJSON(IUnknown* object, IUnknown** out) = 0;  // null and S_OK for objects that write nothing
  // Without a type name, the value's own "type" decides, or else the names of its members.
  virtual HRESULT FromJSON(IUnknown* json, const char16_t* typeName, IUnknown** out) = 0;
  virtual HRESULT get_TypeMapper(IRasterObjectTypeMapper** out) = 0;
  // If true, an object that is written again becomes a reference to its first occurrence. Setting this, to either
  // value, forgets all objects and starts a new document.
  virtual HRESULT get_UseObjectDictionary(VARIANT_BOOL* out) = 0;
  virtual HRESULT put_UseObjectDictionary(VARIANT_BOOL value) = 0;
  virtual HRESULT get_SerializeOptions(IPropertySet** out) = 0;  // passed to every object that writes or reads itself
  virtual HRESULT putref_SerializeOptions(IPropertySet* options) = 0;
};
// Implemented by the hosts' own lists, so that they can be written.
struct IObjectList : Interface<> {
  static constexpr GUID iid = "6917D0FC-9228-4F9E-AB2D-20A9D406FB82"_guid;
  virtual HRESULT get_Objects(IArray** out) = 0;
};
struct INameValueList : Interface<> {
  static constexpr GUID iid = "2933BF80-7B36-11D2-B20E-00C04F983E60"_guid;
  virtual HRESULT Reset() = 0;
  virtual HRESULT Next(BSTR* name, BSTR* value) = 0;  // S_FALSE after the last
};

inline constexpr GUID CLSID_RasterJSONConverter = "AC906933-870D-41BC-A78A-506389AB67BC"_guid;

// The two conversions as functions, for callers that need neither a converter object nor options.
HRESULT ObjectToJSON(IUnknown* object, ComPtr<IUnknown>& out);
HRESULT ObjectFromJSON(IUnknown* json, const char16_t* typeName, ComPtr<IUnknown>& out);

// Convert a value of any type: objects are converted, and other values unchanged. JSON of an unknown type stays JSON.
HRESULT ValueToJSON(const VARIANT& value, Variant& out);
Variant ValueFromJSON(const VARIANT& json);
// Reads a list of objects. Objects that cannot be read stay JSON. Returns null if an element is not an object.
// `typeName` is for elements without a type.
ComPtr<IArray> ObjectsFromJSON(IJSONArray* json, const char16_t* typeName = nullptr);

}  // namespace tovi
