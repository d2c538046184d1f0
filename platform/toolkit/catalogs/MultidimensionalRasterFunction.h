// The interface of functions that show a file as a multidimensional raster.
#pragma once

#include "platform/runtime/Text.h"
#include "platform/runtime/Unknown.h"

namespace tovi {

struct IMultidimensionalRasterFunctionImpl : Interface<> {
  static constexpr GUID iid = "599CD43F-B123-4374-96B4-1D9A7825F9A0"_guid;
  // A table with a row for each slice, and the mosaic that reads them. They fail if slices are read directly from the
  // file.
  virtual HRESULT get_Catalog(IUnknown** out) = 0;
  virtual HRESULT get_MosaicFunction(IUnknown** out) = 0;
  virtual HRESULT get_Path(BSTR* out) = 0;  // of the file; S_FALSE before Bind
};

// Implemented by mosaics.
struct IMosaicEdits : Interface<> {
  static constexpr GUID iid = "8D076B50-AD95-4535-960E-FBFA0549E31D"_guid;
  virtual bool IsEdited() const = 0;  // whether a host has changed settings or items, apart from the arguments
};

}  // namespace tovi
