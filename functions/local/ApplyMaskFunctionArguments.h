// Arguments of the apply mask function.
#pragma once

#include "platform/pelmora/function/Arguments.h"

namespace tovi {

struct IApplyMaskFunctionArguments : Interface<> {
  static constexpr GUID iid = "F858A838-1519-4636-A1CF-172C13EA60B0"_guid;
  virtual HRESULT get_Raster(IUnknown** out) = 0;
  virtual HRESULT put_Raster(IUnknown* raster) = 0;
  virtual HRESULT get_MaskRaster(IUnknown** out) = 0;
  virtual HRESULT put_MaskRaster(IUnknown* raster) = 0;
  virtual HRESULT get_ExtentType(std::int32_t* out) = 0;
  virtual HRESULT put_ExtentType(std::int32_t type) = 0;
  virtual HRESULT get_CellsizeType(std::int32_t* out) = 0;
  virtual HRESULT put_CellsizeType(std::int32_t type) = 0;
};

}  // namespace tovi
