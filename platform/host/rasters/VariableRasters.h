// The way to a variable's own cells and pixel type. A raster of several variables shows all of them on the cells of the
// first, in a type that holds the values of all.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// Answered by files with variables, and by what hands their pixels on as they are.
struct IVariableRasters : Interface<> {
  static constexpr GUID iid = "F0536593-46E8-4C3D-8770-3168D16E16B5"_guid;
  virtual HRESULT OpenVariable(const char16_t* name, IRaster** out) = 0;  // none: S_FALSE and null
};

// The variable as its file has it, unless another pixel type has been chosen for the raster. Null when nobody knows, or
// when the raster shows another part of its dataset than all.
ComPtr<Raster> OpenOwnRaster(const Raster& raster, const String& variable);

}  // namespace tovi
