// Arguments of the convolution function.
#pragma once

#include "platform/pelmora/function/Arguments.h"

namespace tovi {

// Filter types besides those of PredefinedKernel.
inline constexpr std::int32_t convolutionByOwnKernel = -1, noConvolution = 255;

struct IConvolutionFunctionArguments : Interface<> {
  static constexpr GUID iid = "C99E8C28-55EE-4C9C-8E6D-B6624B925878"_guid;
  virtual HRESULT get_Raster(IUnknown** out) = 0;
  virtual HRESULT put_Raster(IUnknown* raster) = 0;
  virtual HRESULT put_Type(std::int32_t type) = 0;
  virtual HRESULT get_Type(std::int32_t* out) = 0;
  virtual HRESULT put_Columns(std::int32_t columns) = 0;
  virtual HRESULT get_Columns(std::int32_t* out) = 0;
  virtual HRESULT put_Rows(std::int32_t rows) = 0;
  virtual HRESULT get_Rows(std::int32_t* out) = 0;
  virtual HRESULT get_Kernel(IDoubleArray** out) = 0;  // row by row from the upper left
  virtual HRESULT put_Kernel(IDoubleArray* kernel) = 0;
};

struct IConvolutionFunctionArgumentsImpl : Interface<> {
  static constexpr GUID iid = "CC5D9B54-80B1-4CD3-9002-CBE20DE74D37"_guid;
  virtual HRESULT put_MirrorEdges(VARIANT_BOOL value) = 0;
  virtual HRESULT get_MirrorEdges(VARIANT_BOOL* out) = 0;
};

}  // namespace tovi
