// One object of a class written in Python. Python itself is in a shared object of its own, which is loaded for the
// first of these; without it none can be created. Each operation calls the method named beside it, when the class has
// it.
#pragma once

#include "platform/host/rasters/RasterInfo.h"

namespace tovi {

// A Python exception is E_PYTHON, and its text stands in the error information.
struct IPyModule : Interface<> {
  static constexpr GUID iid = "043A036C-290D-463E-95D2-B25B5294E168"_guid;
  // Runs the file afresh and makes an object of the class; an empty name is that of the file. E_ACCESSDENIED, before a
  // line of it runs, for a file that is not trusted (PythonModules.h).
  virtual HRESULT Load(const VARIANT& path, const char16_t* className, std::int32_t reserved) = 0;
  virtual HRESULT GetFunctionInfo(IPropertySet** out) = 0;                            // function_info()
  virtual HRESULT GetParameterInfo(IArray** out) = 0;                                 // parameter_info()
  virtual HRESULT GetConfiguration(IPropertySet* arguments, IPropertySet** out) = 0;  // configuration(arguments)
  // update_raster_info(arguments, inputs, output). The lists are parallel; what an input lacks is null in them.
  virtual HRESULT UpdateRasterInfo(IPropertySet* arguments, IStringArray* names, IArray* infos, IArray* keyMetadata,
                                   IArray* blocks, IRasterInfo3* output) = 0;
  // select_rasters(top_left, properties, shape). Null: all inputs.
  virtual HRESULT SelectRasters(IPnt* topLeft, IRasterProps* properties, IPixelBlock* output, IPropertySet** out) = 0;
  // update_pixels(inputs, top_left, properties, configuration, output). S_FALSE: the caller shall fill the block as if
  // there were no function. The output's masks come as they are without the class, which may change them.
  virtual HRESULT UpdatePixels(IStringArray* names, IArray* blocks, IVariantArray* references, IPnt* topLeft,
                               IRasterProps* properties, IPropertySet* configuration, IPixelBlock* output) = 0;
  // update_key_metadata(names, band, values). Without names all are asked for; band -1 is the raster.
  virtual HRESULT UpdateKeyMetadata(IStringArray* names, std::int32_t band, IPropertySet* values) = 0;
  virtual HRESULT GetFields(VARIANT* out) = 0;             // fields(); empty from a class that finds no features
  virtual HRESULT GetGeometryType(std::int32_t* out) = 0;  // geometry_type(); else `out` stays
  virtual HRESULT Vectorize(IStringArray* names, IArray* blocks, IPropertySet* configuration,
                            BSTR* out) = 0;                 // vectorize(inputs, configuration): JSON in pixels
  virtual HRESULT Initialize(IPropertySet* arguments) = 0;  // initialize(arguments)
};
inline constexpr GUID CLSID_PyModule = "0CD324A1-34EF-434D-83B8-D35F0F333797"_guid;

}  // namespace tovi
