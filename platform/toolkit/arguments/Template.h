// Templates are functions with their arguments, in which named variables represent missing values. A template is both a
// function and a variable, so it can be used instead of any raster, also in other templates. The classes are in the
// class library.
#pragma once

#include "platform/host/documents/PropertySet.h"

namespace tovi {

struct IAggregationDefinition;
struct IJSONObject;
struct IRasterFunction;
struct IRasterFunctionTemplateMapper;

// A placeholder, or the value that replaced it.
struct IRasterFunctionVariable : Interface<> {
  static constexpr GUID iid = "BF661E16-879D-4B7E-8A05-96E2476EEF17"_guid;
  virtual HRESULT get_Name(BSTR* out) = 0;
  virtual HRESULT put_Name(const char16_t* text) = 0;
  virtual HRESULT get_Value(VARIANT* out) = 0;
  virtual HRESULT put_Value(const VARIANT& value) = 0;
  // Sets the value with this name from a set of named values (or a raster, if the variable represents one). S_FALSE if
  // there is none.
  virtual HRESULT UpdateValue(IUnknown* source) = 0;
  virtual HRESULT put_Description(const char16_t* text) = 0;
  virtual HRESULT get_Description(BSTR* out) = 0;
  virtual HRESULT put_Aliases(IStringArray* aliases) = 0;  // other names under which UpdateValue finds the value
  virtual HRESULT get_Aliases(IStringArray** out) = 0;
  virtual HRESULT put_IsDataset(VARIANT_BOOL value) = 0;  // whether the variable represents a raster
  virtual HRESULT get_IsDataset(VARIANT_BOOL* out) = 0;
};
struct IRasterFunctionVariable2 : Interface<IRasterFunctionVariable> {
  static constexpr GUID iid = "EA5D0C91-BCD7-43F7-9B39-78F8F9D0A568"_guid;
  virtual HRESULT get_IsFixed(VARIANT_BOOL* out) = 0;  // UpdateValue does not change the value
  virtual HRESULT put_IsFixed(VARIANT_BOOL value) = 0;
  virtual HRESULT put_IsPublic(VARIANT_BOOL value) = 0;  // users of the template can set it
  virtual HRESULT get_IsPublic(VARIANT_BOOL* out) = 0;   // S_FALSE if it was not specified
};
inline constexpr GUID CLSID_RasterFunctionVariable = "1799317A-C5AB-4AEE-8C99-96A5CF1BA0E6"_guid;

// What a template processes in a mosaic: each raster, each group of rasters, or the whole collection.
enum toviFunctionType : std::int32_t { toviFunctionItem = 1, toviFunctionGroup = 2, toviFunctionCollection = 3 };

struct IRasterFunctionTemplate : Interface<> {
  static constexpr GUID iid = "C395D08B-7FC8-4A61-AC3F-C114D690BE52"_guid;
  virtual HRESULT get_Function(IRasterFunction** out) = 0;
  virtual HRESULT put_Function(IRasterFunction* function) = 0;
  virtual HRESULT put_Arguments(IUnknown* arguments) = 0;
  virtual HRESULT get_Arguments(IUnknown** out) = 0;
  virtual HRESULT get_Variables(IArray** out) = 0;  // all below the template, the outermost first
  virtual HRESULT get_Help(BSTR* out) = 0;
  virtual HRESULT put_Help(const char16_t* text) = 0;
  virtual HRESULT get_Properties(IPropertySet** out) = 0;  // of the dataset as which the template is opened
  virtual HRESULT put_Properties(IPropertySet* properties) = 0;
  // These search the template and everything below it, and return the outermost result first.
  virtual HRESULT FindMemberFunctionsByCLSID(const GUID& clsid, IArray** out) = 0;
  virtual HRESULT FindMemberFunctionsByName(const char16_t* name, IArray** out) = 0;
  virtual HRESULT FindMemberFunctionsArgumentsByCLSID(const GUID& clsid, IArray** out) = 0;
  virtual HRESULT ToJSON(IJSONObject** out) = 0;
  // Also accepts the short form that users write:
  // {"rasterFunction": "Slope", "rasterFunctionArguments": {"DEM": "$Elevation", "ZFactor": 2}}
  // The mapper, which may be null, finds templates by name.
  virtual HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) = 0;
  virtual HRESULT get_FunctionType(std::int32_t* out) = 0;  // a toviFunctionType
  virtual HRESULT put_FunctionType(std::int32_t type) = 0;
  // The picture with which hosts show the template. ThumbnailEx is stored separately, as a text.
  virtual HRESULT get_Thumbnail(VARIANT* out) = 0;
  virtual HRESULT put_Thumbnail(const VARIANT& value) = 0;
  // A text for the functions below the template, which can read it in Bind as the setting "_RFT_Definition".
  virtual HRESULT get_Definition(BSTR* out) = 0;
  virtual HRESULT put_Definition(const char16_t* text) = 0;
  // For a template that processes groups: the catalog's field whose value is the same for all rasters of a group, and
  // the field that names each raster of a group, like "Pan".
  virtual HRESULT get_Group(BSTR* out) = 0;
  virtual HRESULT put_Group(const char16_t* text) = 0;
  virtual HRESULT get_Tag(BSTR* out) = 0;
  virtual HRESULT put_Tag(const char16_t* text) = 0;
  // The file is in XML. Data in the same folder are found even after both were moved.
  virtual HRESULT SaveToFile(const char16_t* path) = 0;
  virtual HRESULT LoadFromFile(const char16_t* path) = 0;
  virtual HRESULT SaveToString(BSTR* out) = 0;
  virtual HRESULT LoadFromString(const char16_t* text) = 0;
  virtual HRESULT get_ThumbnailEx(BSTR* out) = 0;
  virtual HRESULT put_ThumbnailEx(const char16_t* text) = 0;
};
// Later versions of the template's interface have no additional methods.
struct IRasterFunctionTemplate2 : Interface<IRasterFunctionTemplate> {
  static constexpr GUID iid = "E312D8AF-1B60-482B-AE13-B8E111CFC894"_guid;
};
struct IRasterFunctionTemplate3 : Interface<IRasterFunctionTemplate2> {
  static constexpr GUID iid = "A4D65F9B-2ACE-4089-941D-EB9ADE49A29B"_guid;
};
struct IRasterFunctionTemplate4 : Interface<IRasterFunctionTemplate3> {
  static constexpr GUID iid = "BECF4D58-0108-46E3-BD03-816371D6BC87"_guid;
};
struct IRasterFunctionTemplate5 : Interface<IRasterFunctionTemplate4> {
  static constexpr GUID iid = "6EC82E83-FC45-4609-841C-25BB07D9DB85"_guid;
};
inline constexpr GUID CLSID_RasterFunctionTemplate = "0B67BD89-4783-4A6F-BE52-143DB3660C11"_guid;

// The named values for binding a template.
inline constexpr GUID CLSID_RasterFunctionTemplateArguments = "E7E9FA4F-FCC6-483D-9450-FF38B6A2C315"_guid;

// Implemented by functions of a collection of rasters.
struct IRasterCollectionFunction : Interface<> {
  static constexpr GUID iid = "4A9B568D-75EA-4891-BD64-6DB765D43E86"_guid;
  // The functions for each raster, for each group of rasters, and for the result. Null if there is none: with
  // S_FALSE for the first two, and S_OK for the result.
  virtual HRESULT get_ItemFunction(IRasterFunction** out) = 0;
  virtual HRESULT put_ItemFunction(IRasterFunction* function) = 0;
  virtual HRESULT get_AggregationFunction(IRasterFunction** out) = 0;
  virtual HRESULT put_AggregationFunction(IRasterFunction* function) = 0;
  virtual HRESULT get_ProcessingFunction(IRasterFunction** out) = 0;
  virtual HRESULT put_ProcessingFunction(IRasterFunction* function) = 0;
  // How a mosaic combines its items: an operator or its code; empty for the mosaic's own.
  virtual HRESULT get_MosaicOperation(VARIANT* out) = 0;
  virtual HRESULT put_MosaicOperation(const VARIANT& value) = 0;
  virtual HRESULT get_Definition(BSTR* out) = 0;  // a where clause
  virtual HRESULT put_Definition(const char16_t* clause) = 0;
  virtual HRESULT get_AggregationDefinition(IAggregationDefinition** out) = 0;  // E_PENDING before Bind
};

// Finds templates by name.
struct IRasterFunctionTemplateMapper : Interface<> {
  static constexpr GUID iid = "FAD854E0-E6E6-42B3-9505-A44D62607932"_guid;
  virtual HRESULT CreateFunctionTemplate(const char16_t* name, IRasterFunctionTemplate** out) = 0;  // a new copy
};
inline constexpr GUID CLSID_RasterJSONTypeMapper = "246DB223-ADA0-49BB-9C2E-F9525FF45661"_guid;

// Creates a template: from its XML or JSON, from a file with one of these, or from the one that is registered under a
// name.
HRESULT LoadRasterFunction(TextView text, ComPtr<IRasterFunctionTemplate>& out);

}  // namespace tovi
