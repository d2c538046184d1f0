// XML documents that describe datasets. Elements are addressed by paths below the root "metadata", like
// "Tovi/DataProperties/RasterProperties"; "Function[2]" is the second element with that name.
#pragma once

#include "platform/host/documents/PropertySet.h"

namespace tovi {

struct IMetadataDocument : Interface<> {
  static constexpr GUID iid = "6C0C35E1-6A0C-4B3D-8E59-0B7A5E4C2D19"_guid;
  virtual HRESULT SetValue(const char16_t* path, const VARIANT& value) = 0;  // creates missing elements
  virtual HRESULT GetValue(const char16_t* path, VARIANT* out) = 0;  // the text of an element; S_FALSE if absent
  virtual HRESULT Delete(const char16_t* path) = 0;                  // with everything below
  virtual HRESULT AddChild(const char16_t* parent, const char16_t* name, BSTR* path) = 0;  // after all others
  virtual HRESULT SetXml(const char16_t* text) = 0;  // E_FAIL for invalid XML, with the content unchanged
  virtual HRESULT GetXml(BSTR* out) = 0;
};

// The document is a file next to the dataset, with the same name plus ".xml".
struct IMetadata : Interface<> {
  static constexpr GUID iid = "5DE04A82-24E4-11D3-A641-0008C7D3AE50"_guid;
  virtual HRESULT get_Metadata(IMetadataDocument** out) = 0;  // null if there is no file
  virtual HRESULT put_Metadata(IMetadataDocument* document) = 0;
  virtual HRESULT Synchronize() = 0;  // writes the dataset's own properties into the document
};

struct IMetadataEdit : Interface<> {
  static constexpr GUID iid = "97FDB978-62A4-49C5-8252-B07837B33EE9"_guid;
  virtual HRESULT get_CanEditMetadata(VARIANT_BOOL* out) = 0;  // S_FALSE if false
};

struct INativeTypeInfo : Interface<> {
  static constexpr GUID iid = "906DB24A-F0AD-4CA5-871B-5466E54FAB80"_guid;
  // Returns the dataset's type in its database; null and S_FALSE if it has none.
  virtual HRESULT get_NativeType(IUnknown** out) = 0;
};

ComPtr<IMetadataDocument> MakeMetadataDocument();
// Converts a text to a valid element name, with "_" in place of invalid characters.
String XmlName(TextView text);

}  // namespace tovi
