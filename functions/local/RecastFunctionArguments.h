// Arguments of the recast function.
#pragma once

#include "platform/pelmora/function/Arguments.h"

namespace tovi {

struct IRecastFunctionArguments : Interface<> {
  static constexpr GUID iid = "8D988129-4711-47BB-AC48-D70EF1F38AD4"_guid;
  virtual HRESULT get_Raster(IUnknown** out) = 0;
  virtual HRESULT put_Raster(IUnknown* raster) = 0;
  // The new values as a set of properties; S_FALSE and null when none are given.
  virtual HRESULT get_Arguments(IUnknown** out) = 0;
  virtual HRESULT put_Arguments(IUnknown* values) = 0;
};

}  // namespace tovi
