// Interfaces for hosts and functions to inspect a file with variables and dimensions without opening it as a raster.
#pragma once

#include "platform/host/documents/PropertySet.h"

namespace tovi {

struct IFields;
struct IMultidimensionalInfo;
struct IRasterDataset;

// Describes all variables of a source, including those on irregular grids. A key is the path of a slice.
struct IMultidimensionalSourceOpener : Interface<> {
  static constexpr GUID iid = "ED61A96B-8073-437C-8D4E-E4B02C315FFC"_guid;
  virtual HRESULT Open(const char16_t* path, IPropertySet* options, IMultidimensionalInfo** out) = 0;
  // Returns "Path", "Variable", "Group" and "Dimensions", a set with a number, or "start|end", for each dimension.
  virtual HRESULT DescribeKey(const VARIANT& key, IPropertySet** out) = 0;
  // Adds a field for each dimension, and one with the suffix "_Max" if the dimension has ranges.
  virtual HRESULT AddDimensionFields(IMultidimensionalInfo* info, IFields* fields) = 0;
  // Returns S_FALSE, because keys already have the final numbers.
  virtual HRESULT ConvertDimensionValue(const char16_t* dimension, const char16_t* variable,
                                        IMultidimensionalInfo* info, IDoubleArray* value) = 0;
};

struct IVariableNames : Interface<> {
  static constexpr GUID iid = "5E0C7B52-0F0B-4C7A-8B1E-9D3A6C2F4481"_guid;
  virtual HRESULT ReservedNames1() { return E_NOTIMPL; }
  virtual HRESULT ReservedNames2() { return E_NOTIMPL; }
  virtual HRESULT ReservedNames3() { return E_NOTIMPL; }
  virtual HRESULT GetVariableNames(VARIANT* names, VARIANT* reserved) = 0;  // an array of texts; `reserved` stays empty
};
struct IMultidimensionalSourceNames : Interface<> {
  static constexpr GUID iid = "D23D9945-3920-4319-B777-8DAFF282117D"_guid;
  virtual HRESULT OpenNames(const char16_t* path, IVariableNames** out) = 0;
};
inline constexpr GUID CLSID_MultidimensionalSourceOpener = "A9C5829E-FE22-4857-8DDD-98CB4A1B9CBC"_guid;

struct IVariableKeyNames : Interface<> {
  static constexpr GUID iid = "9AAF3C26-7796-4171-BB5A-2844DEF87E59"_guid;
  virtual HRESULT get_Variables(IStringArray** out) = 0;
  virtual HRESULT put_Variables(IStringArray* names) = 0;  // null or empty: all; ignores case
};
struct IVariableKeyPath : Interface<> {
  static constexpr GUID iid = "F8C71017-2A6C-4156-A443-1C33791CCC0A"_guid;
  virtual HRESULT put_Path(const char16_t* path) = 0;
};
struct IVariableKeyEnumeration : Interface<> {
  static constexpr GUID iid = "0B8D2A6E-6A43-4F2C-9C39-7E5B1D4A90F3"_guid;
  virtual HRESULT Next(VARIANT* out) = 0;  // a text, one for each slice in order; then S_FALSE and empty
};
struct IVariableKeys : Interface<> {
  static constexpr GUID iid = "A1631439-6F80-4AC3-B559-0D1836F6B13A"_guid;
  virtual HRESULT ReservedKeys() { return E_NOTIMPL; }
  virtual HRESULT GetKeys(std::int32_t reserved, IVariableKeyEnumeration** out) = 0;
};
inline constexpr GUID CLSID_VariableKeyEnumerator = "C41E9800-C4D2-493A-A9F3-78479F4C20F8"_guid;

// Implements IRasterDataset. OpenFromPath opens a multidimensional source while the option OPEN_AS_MDIM is set.
inline constexpr GUID CLSID_RasterDataset = "51298BDE-B405-446C-8A12-3EABC2716B0B"_guid;

struct IRasterOpenOptions : Interface<> {
  static constexpr GUID iid = "632E1FDE-A700-4094-A13A-211D9A19F315"_guid;
  virtual HRESULT SetOption(const char16_t* name, const char16_t* text) = 0;  // valid as long as the object exists
};
inline constexpr GUID CLSID_RasterOpenOptions = "D67EAA29-CA59-43A8-BD93-55919B9F70E8"_guid;

}  // namespace tovi
