// Arguments of the mosaic rasters function.
#pragma once

#include "functions/mosaic/MosaicOperators.h"
#include "platform/pelmora/function/RasterInfo.h"
#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

struct IMosaicRastersFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "C67E338B-BDC7-4F41-9CAA-854871C2BE85"_guid;
  ARGUMENT(IUnknown*, Rasters, .kind = ArgumentKind::Rasters)
  ARGUMENT(rstMosaicOperatorType, MosaicType, .fallback = rstMosaicFirst, .choices = mosaicOperators,
           .acceptsNames = true)
  ARGUMENT_ROW(IRasterInfo*, RasterInfo)
  // Hosts put these by their names.
  ARGUMENT_ROW(String, CacheFile, .name = u"_cachefile", .inJson = false)
  ARGUMENT_ROW(std::int32_t, MaxMosaicImageCount, .name = u"_MaxMosaicImageCount", .inJson = false)
  ARGUMENT_ROW(std::int32_t, LockRasterID, .name = u"_LockRasterID", .inJson = false)
  ARGUMENT_ROW(bool, MosaicMethodNone, .name = u"_MosaicMethodNone", .inJson = false)
};

}  // namespace tovi
