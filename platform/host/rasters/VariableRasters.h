// Access to a variable in its own grid and pixel type. A raster of several variables shows all of them on the grid of
// the first, in a type that holds the values of all.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// Implemented by files with variables, and by functions that pass their pixels on unchanged.
struct IVariableRasters : Interface<> {
  static constexpr GUID iid = "F0536593-46E8-4C3D-8770-3168D16E16B5"_guid;
  virtual HRESULT OpenVariable(const char16_t* name, IRaster** out) = 0;  // S_FALSE and null if there is none
};

// Opens the variable as its file stores it, unless the raster has been given another pixel type. Null if unknown, or if
// the raster shows only a part of its dataset.
ComPtr<Raster> OpenVariableRaster(const Raster& raster, const String& variable);

}  // namespace tovi
