// Arguments of the blend function.
#pragma once

#include "platform/host/geometry/Geometry.h"
#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

struct IBlendFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "BF3A9806-BF1F-4166-95D7-FC7C546BF4C5"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(IUnknown*, BackgroundRaster, .alias = u"Raster2")
  ARGUMENT(std::int32_t, Radius, .fallback = 5, .low = 0)
  ARGUMENT(IEnvelope*, Extent, .resolves = false, .inJson = false)  // in the raster's reference unless it has its own
};

}  // namespace tovi
