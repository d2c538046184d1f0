// Arguments of the slope aspect index.
#pragma once

#include "platform/pelmora/function/Arguments.h"

namespace tovi {

struct ISAIFunctionArguments : Interface<> {
  static constexpr GUID iid = "B1B58723-1FE1-4158-8AFE-A77EC8EC8785"_guid;
  virtual HRESULT get_DEM(IUnknown** out) = 0;
  virtual HRESULT put_DEM(IUnknown* raster) = 0;
  virtual HRESULT get_ZFactor(double* out) = 0;
  virtual HRESULT put_ZFactor(double factor) = 0;
};

}  // namespace tovi
