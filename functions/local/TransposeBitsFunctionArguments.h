// Arguments of the transpose bits function.
#pragma once

#include "platform/pelmora/function/Arguments.h"

namespace tovi {

struct ITransposeBitsFunctionArguments : Interface<> {
  static constexpr GUID iid = "491417FA-9959-4BE9-80AF-CA9E7C74BF32"_guid;
  virtual HRESULT get_Raster(IUnknown** out) = 0;
  virtual HRESULT put_Raster(IUnknown* raster) = 0;
  virtual HRESULT get_InputBitPositions(ILongArray** out) = 0;
  virtual HRESULT put_InputBitPositions(ILongArray* positions) = 0;
  virtual HRESULT get_OutputBitPositions(ILongArray** out) = 0;
  virtual HRESULT put_OutputBitPositions(ILongArray* positions) = 0;
  virtual HRESULT get_ConstantFillCheck(VARIANT_BOOL* out) = 0;
  virtual HRESULT put_ConstantFillCheck(VARIANT_BOOL value) = 0;
  virtual HRESULT get_ConstantFillValue(std::int32_t* out) = 0;
  virtual HRESULT put_ConstantFillValue(std::int32_t value) = 0;
  virtual HRESULT get_FillRaster(IUnknown** out) = 0;
  virtual HRESULT put_FillRaster(IUnknown* raster) = 0;
};

}  // namespace tovi
