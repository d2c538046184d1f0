// An object of a class that is written in Python. Python is in a separate shared library, which is loaded for the first
// object. Without it, no object can be created. Each operation calls the method that is named beside it, if the class
// has it.
#pragma once

#include "platform/host/rasters/RasterInfo.h"

namespace tovi {

// Python exceptions become E_PYTHON, with their text in the error information.
struct IPyModule : Interface<> {
  static constexpr GUID iid = "043A036C-290D-463E-95D2-B25B5294E168"_guid;
  // Runs the file again and creates an object of the class. An empty class name means that of the file. Returns
  // E_ACCESSDENIED, before any code runs, if the file is not trusted (PythonModules.h).
  virtual HRESULT Load(const VARIANT& path, const char16_t* className, std::int32_t reserved) = 0;
  virtual HRESULT GetFunctionInfo(IPropertySet** out) = 0;                            // function_info()
  virtual HRESULT GetParameterInfo(IArray** out) = 0;                                 // parameter_info()
  virtual HRESULT GetConfiguration(IPropertySet* arguments, IPropertySet** out) = 0;  // configuration(arguments)
  // update_raster_info(arguments, inputs, output). The lists are parallel, with null for anything that an input lacks.
  // `blocks` has all pixels of the inputs that the class has asked to read in advance.
  virtual HRESULT UpdateRasterInfo(IPropertySet* arguments, IStringArray* names, IArray* infos, IArray* keyMetadata,
                                   IArray* blocks, IRasterInfo3* output) = 0;
  // select_rasters(top_left, properties, shape). Null means all inputs.
  virtual HRESULT SelectRasters(IPnt* topLeft, IRasterProps* properties, IPixelBlock* output, IPropertySet** out) = 0;
  // update_pixels(inputs, top_left, properties, configuration, output). S_FALSE means that the caller fills the block
  // as if there were no function. The masks of `output` are already set, and the class may change them. If `references`
  // is not null, the inputs are these paths instead of blocks.
  virtual HRESULT UpdatePixels(IStringArray* names, IArray* blocks, IVariantArray* references, IPnt* topLeft,
                               IRasterProps* properties, IPropertySet* configuration, IPixelBlock* output) = 0;
  // update_key_metadata(names, band, values). Without names, all keys are requested. Band -1 is the raster itself.
  virtual HRESULT UpdateKeyMetadata(IStringArray* names, std::int32_t band, IPropertySet* values) = 0;
  virtual HRESULT GetFields(VARIANT* out) = 0;             // fields(); empty if the class finds no features
  virtual HRESULT GetGeometryType(std::int32_t* out) = 0;  // geometry_type(); without it, `out` does not change
  virtual HRESULT Vectorize(IStringArray* names, IArray* blocks, IPropertySet* configuration,
                            BSTR* out) = 0;                 // vectorize(inputs, configuration): JSON in pixels
  virtual HRESULT Initialize(IPropertySet* arguments) = 0;  // initialize(arguments)
};
inline constexpr GUID CLSID_PyModule = "0CD324A1-34EF-434D-83B8-D35F0F333797"_guid;

}  // namespace tovi
