// XML documents of objects. An object writes itself into an element, with one child per value, and reads itself by the
// names of the children.
#pragma once

#include "platform/runtime/Provided.h"
#include "platform/runtime/Variant.h"

namespace tovi {

// One element. An object may use it only during Serialize and Deserialize.
struct IXMLSerializeData : Interface<> {
  static constexpr GUID iid = "2B1C52D4-3A1E-4A86-9C0B-5F0D6B0E7A43"_guid;
  virtual HRESULT put_TypeName(const char16_t* name) = 0;  // must be called first
  virtual HRESULT AddString(const char16_t* name, const char16_t* value) = 0;
  virtual HRESULT AddInteger(const char16_t* name, std::int32_t value) = 0;
  virtual HRESULT AddDouble(const char16_t* name, double value) = 0;
  virtual HRESULT AddBoolean(const char16_t* name, VARIANT_BOOL value) = 0;
  virtual HRESULT AddVariant(const char16_t* name, const VARIANT& value) = 0;  // with its type
  virtual HRESULT AddObject(const char16_t* name, IUnknown* object) = 0;       // adds nothing if the object fails

  virtual HRESULT get_Count(std::int32_t* out) = 0;
  virtual HRESULT Find(const char16_t* name, std::int32_t* index) = 0;  // S_FALSE if absent
  virtual HRESULT GetString(std::int32_t index, BSTR* out) = 0;
  virtual HRESULT GetInteger(std::int32_t index, std::int32_t* out) = 0;  // E_FAIL if the text is not an integer
  virtual HRESULT GetDouble(std::int32_t index, double* out) = 0;
  virtual HRESULT GetBoolean(std::int32_t index, VARIANT_BOOL* out) = 0;
  virtual HRESULT GetVariant(std::int32_t index, VARIANT* out) = 0;
  // Creates an object of the element's own type, or of type `typeName` if the element has none.
  virtual HRESULT GetObject(std::int32_t index, const char16_t* typeName, IUnknown** out) = 0;
  virtual HRESULT get_DocumentNamespace(BSTR* out) = 0;
};

struct IXMLSerialize : Interface<> {
  static constexpr GUID iid = "C8545045-6615-48E3-AF27-52A0E5FC35E2"_guid;
  virtual HRESULT Serialize(IXMLSerializeData* data) = 0;
  virtual HRESULT Deserialize(IXMLSerializeData* data) = 0;
};
struct IXMLVersionSupport : Interface<> {
  static constexpr GUID iid = "72CA65B9-13DE-48B7-8443-717B69B72A99"_guid;
  // Returns the namespace of the oldest documents that can contain the object.
  virtual HRESULT get_MinNamespaceSupported(BSTR* out) = 0;
};

// Geometries, coordinate systems and pairs of numbers are written as JSON text, in an element "JSON". Returns the type
// name and the text; null for other objects.
extern ProvidedFunction<const char16_t*(IUnknown* object, String& text)> writeJSONText;
// Reads such a text. `sample` is a new object of the type; `out` is null if the type is none of these.
extern ProvidedFunction<HRESULT(IUnknown* sample, TextView text, ComPtr<IUnknown>& out)> readJSONText;

// Documents are written in the namespace of the current version, unless an older one is given.
HRESULT SaveAsXmlString(IUnknown* object, TextView elementName, String& out, TextView documentNamespace = {});
HRESULT SaveAsXmlFile(IUnknown* object, TextView elementName, TextView path);

// Loads the object in the document's root element. E_FAIL for invalid XML.
HRESULT LoadFromXmlString(TextView text, ComPtr<IUnknown>& out);
HRESULT LoadFromXmlFile(TextView path, ComPtr<IUnknown>& out);

// Returns the oldest namespace that supports everything in documents of this version.
const char16_t* MapVersionToNamespace(std::int32_t documentVersion);

}  // namespace tovi
