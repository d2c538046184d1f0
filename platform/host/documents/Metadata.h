// XML documents that describe datasets. Elements are reached by paths below the root "metadata", like
// "Tovi/DataProperties/RasterProperties"; "Function[2]" is the second one of that name.
#pragma once

#include "platform/host/documents/PropertySet.h"

namespace tovi {

struct IMetadataDocument : Interface<> {
  static constexpr GUID iid = "6C0C35E1-6A0C-4B3D-8E59-0B7A5E4C2D19"_guid;
  virtual HRESULT SetValue(const char16_t* path, const VARIANT& value) = 0;  // makes what is missing on the way
  virtual HRESULT GetValue(const char16_t* path, VARIANT* out) = 0;          // an element's text; S_FALSE when absent
  virtual HRESULT Delete(const char16_t* path) = 0;                          // with all below
  virtual HRESULT AddChild(const char16_t* parent, const char16_t* name, BSTR* path) = 0;  // behind all others
  virtual HRESULT SetXml(const char16_t* text) = 0;  // E_FAIL, and the content stays, for what is no XML
  virtual HRESULT GetXml(BSTR* out) = 0;
};

// The document is a file beside the dataset's, called like it with ".xml" behind.
struct IMetadata : Interface<> {
  static constexpr GUID iid = "5DE04A82-24E4-11D3-A641-0008C7D3AE50"_guid;
  virtual HRESULT get_Metadata(IMetadataDocument** out) = 0;  // null without a file
  virtual HRESULT put_Metadata(IMetadataDocument* document) = 0;
  virtual HRESULT Synchronize() = 0;  // writes what the dataset knows about itself into the document
};

struct IMetadataEdit : Interface<> {
  static constexpr GUID iid = "97FDB978-62A4-49C5-8252-B07837B33EE9"_guid;
  virtual HRESULT get_CanEditMetadata(VARIANT_BOOL* out) = 0;  // a false answer comes with S_FALSE
};

struct INativeTypeInfo : Interface<> {
  static constexpr GUID iid = "906DB24A-F0AD-4CA5-871B-5466E54FAB80"_guid;
  virtual HRESULT get_NativeType(IUnknown** out) = 0;  // of the database; null and S_FALSE without one
};

ComPtr<IMetadataDocument> MakeMetadataDocument();
// A text as the name of an element: what no name may hold becomes "_".
String XmlName(TextView text);

}  // namespace tovi
