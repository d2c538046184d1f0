// XML documents of objects. An object writes itself into an element, one child for each value, and reads itself back by
// the names of the children.
#pragma once

#include "platform/runtime/Provided.h"
#include "platform/runtime/Variant.h"

namespace tovi {

// One element. The object that it belongs to uses it only during Serialize and Deserialize.
struct IXMLSerializeData : Interface<> {
  static constexpr GUID iid = "2B1C52D4-3A1E-4A86-9C0B-5F0D6B0E7A43"_guid;
  virtual HRESULT put_TypeName(const char16_t* name) = 0;  // called first
  virtual HRESULT AddString(const char16_t* name, const char16_t* value) = 0;
  virtual HRESULT AddInteger(const char16_t* name, std::int32_t value) = 0;
  virtual HRESULT AddDouble(const char16_t* name, double value) = 0;
  virtual HRESULT AddBoolean(const char16_t* name, VARIANT_BOOL value) = 0;
  virtual HRESULT AddVariant(const char16_t* name, const VARIANT& value) = 0;  // with its kind
  virtual HRESULT AddObject(const char16_t* name, IUnknown* object) = 0;       // a failed one leaves nothing behind

  virtual HRESULT get_Count(std::int32_t* out) = 0;
  virtual HRESULT Find(const char16_t* name, std::int32_t* index) = 0;  // S_FALSE when absent
  virtual HRESULT GetString(std::int32_t index, BSTR* out) = 0;
  virtual HRESULT GetInteger(std::int32_t index, std::int32_t* out) = 0;  // E_FAIL for a text of another kind
  virtual HRESULT GetDouble(std::int32_t index, double* out) = 0;
  virtual HRESULT GetBoolean(std::int32_t index, VARIANT_BOOL* out) = 0;
  virtual HRESULT GetVariant(std::int32_t index, VARIANT* out) = 0;
  // An object of the element's own type. `typeName` counts only when the element states none.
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
  virtual HRESULT get_MinNamespaceSupported(BSTR* out) = 0;
};

// Geometries, coordinate systems and pairs of numbers have one text form, that of JSON, which an element "JSON" holds.
// Gives the type name with the text; null for other objects.
extern Provided<const char16_t*(IUnknown* object, String& text)> writeJSONText;
// `sample` is a new object of the type. Null when that is none of these, else the object that the text describes.
extern Provided<HRESULT(IUnknown* sample, TextView text, ComPtr<IUnknown>& out)> readJSONText;

// Documents are written in the namespace of the current version unless an older one is asked for.
HRESULT SaveAsXmlString(IUnknown* object, TextView elementName, String& out, TextView documentNamespace = {});
HRESULT SaveAsXmlFile(IUnknown* object, TextView elementName, TextView path);

// The object of the document's root element. E_FAIL for what is no XML.
HRESULT LoadFromXmlString(TextView text, ComPtr<IUnknown>& out);
HRESULT LoadFromXmlFile(TextView path, ComPtr<IUnknown>& out);

// The oldest namespace that holds what a version of the document can.
const char16_t* MapVersionToNamespace(std::int32_t documentVersion);

}  // namespace tovi
