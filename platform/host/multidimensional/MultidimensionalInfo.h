// The description of a multidimensional raster as an object, which wraps a CubeInfo.
#pragma once

#include "platform/host/documents/Json.h"
#include "platform/host/documents/Xml.h"
#include "platform/host/multidimensional/CubeInfo.h"
#include "platform/host/multidimensional/StdTime.h"

namespace tovi {

struct IAggregationDefinition;
struct IMultidimensionalDefinition;

// "*" stands for every variable. Getters return live objects, not copies. Unknown names are E_INVALIDARG.
struct IMultidimensionalInfo : Interface<> {
  static constexpr GUID iid = "583C9454-50F0-4DEF-BAD5-C9B39ADD39D2"_guid;
  virtual HRESULT AddVariable(const char16_t* name, IPropertySet* properties) = 0;
  virtual HRESULT GetVariableProperties(const char16_t* name, IPropertySet** out) = 0;  // "*": of the whole dataset
  virtual HRESULT RemoveVariable(const char16_t* name) = 0;  // only one: E_INVALIDARG for "*"
  virtual HRESULT get_VariableNames(IStringArray** out) = 0;
  virtual HRESULT AddDimension(const char16_t* dimension, const char16_t* variable, IPropertySet* properties) = 0;
  virtual HRESULT GetDimensionNames(const char16_t* variable, IStringArray** out) = 0;
  virtual HRESULT GetDimensionProperties(const char16_t* dimension, const char16_t* variable, IPropertySet** out) = 0;
  virtual HRESULT SetDimensionValues(const char16_t* dimension, const char16_t* variable, IDoubleArray* starts,
                                     IDoubleArray* ends) = 0;
  virtual HRESULT GetDimensionValues(const char16_t* dimension, const char16_t* variable, IDoubleArray** starts,
                                     IDoubleArray** ends) = 0;  // for points, the ends equal the starts
};

enum MultidimensionalLayout : std::int32_t {
  LayoutSlices = 0,  // the source is read slice by slice
  LayoutSeries = 2,  // the source computes only whole series of pixels
};

struct IMultidimensionalInfo3 : Interface<IMultidimensionalInfo> {
  static constexpr GUID iid = "CA498124-469B-4BE1-9E25-1A78BE553F78"_guid;
  virtual HRESULT AddDimensionValue(const char16_t* dimension, const char16_t* variable, double start, double end) = 0;
  virtual HRESULT RemoveDimension(const char16_t* dimension, const char16_t* variable) = 0;
  // Returns a copy without these dimensions. RemoveDimension changes this object instead.
  virtual HRESULT DropDimensions(IStringArray* dimensions, IMultidimensionalInfo3** out) = 0;
  // If another variable already has the new name, the renamed variable is removed.
  virtual HRESULT RenameVariable(const char16_t* oldName, const char16_t* newName, IPropertySet* properties) = 0;
  // S_FALSE if there is no such dimension, and E_INVALIDARG if another one already has the new name.
  virtual HRESULT RenameDimension(const char16_t* variable, const char16_t* oldName, const char16_t* newName) = 0;
  virtual HRESULT get_SliceCount(std::int32_t* out) = 0;
  // Returns the slices of one variable or all ("*"), and of one index or all (-1).
  virtual HRESULT GetSlices(const char16_t* variable, std::int32_t index, IArray** out) = 0;
  virtual HRESULT Subset(IMultidimensionalDefinition* definition, IMultidimensionalInfo3** out) = 0;
  virtual HRESULT Aggregate(IAggregationDefinition* definition, IMultidimensionalInfo3** out) = 0;
  virtual HRESULT Merge(IMultidimensionalInfo* other) = 0;   // adds the variables, dimensions and values missing here
  virtual HRESULT Update(IMultidimensionalInfo* other) = 0;  // sets the dimensions of `other` in every variable here
  // Converts a text like a date to a value of the dimension.
  virtual HRESULT ConvertDimensionText(const char16_t* dimension, const char16_t* variable, const char16_t* text,
                                       double* out) = 0;
  // Returns values from the minimum to the maximum, one in each interval. With `ranges`, each lasts for the duration,
  // or up to the next value if the duration is negative; otherwise `ends` is null. NaN as minimum or maximum stands for
  // that of the dimension.
  virtual HRESULT GenerateDimensionValues(const char16_t* dimension, double minimum, double maximum, double duration,
                                          double interval, toviTimeUnits unit, VARIANT_BOOL ranges,
                                          IDoubleArray** starts, IDoubleArray** ends) = 0;
  virtual HRESULT PutVariableProperties(const char16_t* name, IPropertySet* properties) = 0;
  virtual HRESULT get_IsEmpty(VARIANT_BOOL* out) = 0;  // no variable
  // Belongs to the raster whose function set it, so copies start with LayoutSlices.
  virtual HRESULT get_Layout(std::int32_t* out) = 0;
  virtual HRESULT put_Layout(std::int32_t layout) = 0;
};

class MultidimensionalInfo final : public Object<IMultidimensionalInfo3, IClone, IPersistStream, IXMLSerialize,
                                                 IXMLVersionSupport, IJSONRasterSerialize> {
 public:
  static constexpr GUID iid = "5C0E9A1D-7B1F-4E43-9D0C-2F1B8B6A5E70"_guid;
  static constexpr GUID clsid = "6CFDCC77-373A-4A99-8E5B-14AC99D71692"_guid;

  explicit MultidimensionalInfo(CubeInfo content = {}) : cube(std::move(content)) {}

  CubeInfo cube;  // constant as soon as several objects use it
  MultidimensionalLayout layout = LayoutSlices;

  HRESULT AddVariable(const char16_t* name, IPropertySet* properties) override;
  HRESULT GetVariableProperties(const char16_t* name, IPropertySet** out) override;
  HRESULT RemoveVariable(const char16_t* name) override;
  HRESULT get_VariableNames(IStringArray** out) override;
  HRESULT AddDimension(const char16_t* dimension, const char16_t* variable, IPropertySet* properties) override;
  HRESULT GetDimensionNames(const char16_t* variable, IStringArray** out) override;
  HRESULT GetDimensionProperties(const char16_t* dimension, const char16_t* variable, IPropertySet** out) override;
  HRESULT SetDimensionValues(const char16_t* dimension, const char16_t* variable, IDoubleArray* starts,
                             IDoubleArray* ends) override;
  HRESULT GetDimensionValues(const char16_t* dimension, const char16_t* variable, IDoubleArray** starts,
                             IDoubleArray** ends) override;
  HRESULT AddDimensionValue(const char16_t* dimension, const char16_t* variable, double start, double end) override;
  HRESULT RemoveDimension(const char16_t* dimension, const char16_t* variable) override;
  HRESULT DropDimensions(IStringArray* dimensions, IMultidimensionalInfo3** out) override;
  HRESULT RenameVariable(const char16_t* oldName, const char16_t* newName, IPropertySet* properties) override;
  HRESULT RenameDimension(const char16_t* variable, const char16_t* oldName, const char16_t* newName) override;
  HRESULT get_SliceCount(std::int32_t* out) override;
  HRESULT GetSlices(const char16_t* variable, std::int32_t index, IArray** out) override;
  HRESULT Subset(IMultidimensionalDefinition* definition, IMultidimensionalInfo3** out) override;
  HRESULT Aggregate(IAggregationDefinition* definition, IMultidimensionalInfo3** out) override;
  HRESULT Merge(IMultidimensionalInfo* other) override;
  HRESULT Update(IMultidimensionalInfo* other) override;
  HRESULT ConvertDimensionText(const char16_t* dimension, const char16_t* variable, const char16_t* text,
                               double* out) override;
  HRESULT GenerateDimensionValues(const char16_t* dimension, double minimum, double maximum, double duration,
                                  double interval, toviTimeUnits unit, VARIANT_BOOL ranges, IDoubleArray** starts,
                                  IDoubleArray** ends) override;
  HRESULT PutVariableProperties(const char16_t* name, IPropertySet* properties) override;
  HRESULT get_IsEmpty(VARIANT_BOOL* out) override { return SetOut(ToVariantBool(cube.variables.empty()), out); }
  HRESULT get_Layout(std::int32_t* out) override { return SetOut<std::int32_t>(layout, out); }
  HRESULT put_Layout(std::int32_t value) override;

  HRESULT Clone(IClone** out) override;
  HRESULT Assign(IClone* source) override;
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* out) override;
  HRESULT GetClassID(GUID* out) override { return SetOut(clsid, out); }
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, bool clearDirty) override;
  HRESULT Serialize(IXMLSerializeData* data) override;
  HRESULT Deserialize(IXMLSerializeData* data) override;
  HRESULT get_MinNamespaceSupported(BSTR* out) override;
  HRESULT SerializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override;
  HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override;
  HRESULT get_TypeName(BSTR* out) override;

 protected:
  void* Find(const GUID& wanted) noexcept override { return wanted == iid ? this : Object::Find(wanted); }
};

// Returns the content of an information object; null for any other object, and for an information without variables.
const CubeInfo* CubeOf(IUnknown* info);
// Returns the object itself, or null under the same conditions.
ComPtr<MultidimensionalInfo> InformationOf(IUnknown* info);

}  // namespace tovi
