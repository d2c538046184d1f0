// Arguments of the clip function.
#pragma once

#include "platform/pelmora/function/Arguments.h"

namespace tovi {

struct IClipFunctionArguments : Interface<> {
  static constexpr GUID iid = "79B3DEB7-E147-4233-B3C2-5C69AA3555CD"_guid;
  virtual HRESULT get_Raster(IUnknown** out) = 0;
  virtual HRESULT put_Raster(IUnknown* raster) = 0;
  // The area, whatever form it was given in: a geometry, JSON, or a file whose shapes come out as a bag. S_FALSE when
  // there is none.
  virtual HRESULT get_ClippingGeometry(IGeometry** out) = 0;
  virtual HRESULT put_ClippingGeometry(IGeometry* geometry) = 0;
  virtual HRESULT get_ClippingType(std::int32_t* out) = 0;  // toviClippingType
  virtual HRESULT put_ClippingType(std::int32_t type) = 0;
  virtual HRESULT get_Extent(IEnvelope** out) = 0;  // of the output; S_FALSE: that of the input
  virtual HRESULT put_Extent(IEnvelope* extent) = 0;
};
struct IClipFunctionArguments2 : Interface<IClipFunctionArguments> {
  static constexpr GUID iid = "6C38E640-980E-4076-9751-ABDBDB87D4B3"_guid;
  virtual HRESULT get_ClippingRaster(IUnknown** out) = 0;  // its cells other than 0 are the area
  virtual HRESULT put_ClippingRaster(IUnknown* raster) = 0;
};

}  // namespace tovi
