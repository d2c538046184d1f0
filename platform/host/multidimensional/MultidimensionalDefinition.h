// Definitions of slices as objects, which wrap a SliceDefinition.
#pragma once

#include "platform/host/documents/Json.h"
#include "platform/host/multidimensional/CubeInfo.h"

namespace tovi {

struct IMultidimensionalInfo;
struct IMultidimensionalDefinition;

struct IDefinitionEntry : Interface<> {
  static constexpr GUID iid = "30E433E7-F5B1-4595-93FC-E3A3A16E1889"_guid;
  virtual HRESULT get_VariableName(BSTR* out) = 0;
  virtual HRESULT put_VariableName(const char16_t* text) = 0;
  virtual HRESULT get_DimensionName(BSTR* out) = 0;
  virtual HRESULT put_DimensionName(const char16_t* text) = 0;
  virtual HRESULT get_Values(IDoubleArray** out) = 0;
  virtual HRESULT put_Values(IDoubleArray* values) = 0;
  virtual HRESULT get_EndValues(IDoubleArray** out) = 0;  // the values if none were set
  virtual HRESULT put_EndValues(IDoubleArray* values) = 0;
  virtual HRESULT get_Properties(IPropertySet** out) = 0;  // passed along, but they select nothing
  virtual HRESULT put_Properties(IPropertySet* properties) = 0;
};
inline constexpr GUID CLSID_DefinitionEntry = "6877A80A-99A5-4A57-9398-06EB8FCD5A5D"_guid;

struct IMultidimensionalDefinition : Interface<> {
  static constexpr GUID iid = "2576990B-04EA-436F-93FE-F301AD80CF76"_guid;
  virtual HRESULT get_Count(std::int32_t* out) = 0;
  virtual HRESULT GetEntry(std::int32_t index, IDefinitionEntry** out) = 0;  // not a copy
  virtual HRESULT Add(IDefinitionEntry* entry) = 0;
};
inline constexpr GUID CLSID_MultidimensionalDefinition = "27AEBDC9-D676-4015-8F2C-424F54B47B58"_guid;

// Implemented by the same class as IMultidimensionalDefinition.
struct ISliceDefinition : Interface<> {
  static constexpr GUID iid = "472DD2CD-C4E8-48E9-90A2-FBCC22BEC75C"_guid;
  virtual HRESULT get_Index(std::int32_t* out) = 0;  // of a single slice among those of its variable; -1 if unknown
  virtual HRESULT put_Index(std::int32_t index) = 0;
  virtual HRESULT get_VariableName(BSTR* out) = 0;
  virtual HRESULT GetDimensionValue(const char16_t* dimension, double* out) = 0;  // the first; E_INVALIDARG if none
  virtual HRESULT DropDimension(const char16_t* variable, const char16_t* dimension) = 0;  // null: for all variables
  // Returns the definition with the exact names and values that it selects in a raster with this info. S_FALSE and null
  // if nothing changes or nothing is selected.
  virtual HRESULT Resolve(IMultidimensionalInfo* info, IMultidimensionalDefinition** out) = 0;
};

// Convert the object to a value and back. Null restricts nothing.
SliceDefinition ValueOf(IMultidimensionalDefinition* definition);
ComPtr<IMultidimensionalDefinition> MakeDefinition(const SliceDefinition& definition);

// Parses one entry, or a list of entries:
// [{"variable":"sst","dimension":"StdTime","values":["2020-01-01",["2020-02-01","2020-03-01"],43951]}]
// With `cube`, texts are values of its dimensions: a year, a month or a day selects all slices in it or, if slices are
// to be made, one position. E_INVALIDARG for anything else.
enum class SlicesAre { Chosen, Made };  // whether a definition selects existing slices, or describes new ones
HRESULT ParseDefinition(TextView text, const CubeInfo* cube, SliceDefinition& out,
                        SlicesAre slices = SlicesAre::Chosen);
// Reads the same from an argument, which may also be JSON or the object. An empty argument restricts nothing.
HRESULT ReadDefinition(const Variant& written, const CubeInfo& cube, SliceDefinition& out,
                       SlicesAre slices = SlicesAre::Chosen);
// Parses a text like ParseDefinition, and returns the object. `info`, which may be null, describes the cube.
HRESULT ToMultidimensionalDefinition(const char16_t* text, IMultidimensionalInfo* info,
                                     IMultidimensionalDefinition** out);
String ToText(const SliceDefinition& definition);                     // numbers only, with all their digits
ComPtr<IJSONArrayEx> ToJSON(std::span<const DimensionValue> values);  // a number for a point, a pair for a range

}  // namespace tovi
