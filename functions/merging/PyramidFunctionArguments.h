// Arguments of the pyramid function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

// An earlier interface, in which hosts request a single raster. It is not implemented.
struct IPyramidFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "D3DE7D9C-E048-489B-BB2E-09A5191CE5C3"_guid;
  virtual HRESULT get_Raster(IUnknown**) { return E_NOTIMPL; }
  virtual HRESULT put_Raster(IUnknown*) { return E_NOTIMPL; }
  virtual HRESULT get_Pyramids(IUnknown**) { return E_NOTIMPL; }
  virtual HRESULT put_Pyramids(IUnknown*) { return E_NOTIMPL; }
};

struct IPyramidFunctionArguments2 : ArgumentsInterface {
  static constexpr GUID iid = "1E48A171-158E-46C8-A323-A9496E1B981B"_guid;
  ARGUMENT(IArray*, Rasters, .kind = ArgumentKind::Rasters, .codeIfAbsent = S_OK,
           .help =
               u"Rasters of the same scene with different cell sizes. Each read uses the raster with the closest cell "
               u"size, like an overview.")
  ARGUMENT(IRasterLODInfos*, LODInfos, .kind = ArgumentKind::DoubleArray, .codeIfAbsent = S_OK,
           .help =
               u"The cell size of each raster in map units, in the order of Rasters. Default: the cell sizes that the "
               u"rasters state.")
};

}  // namespace tovi
