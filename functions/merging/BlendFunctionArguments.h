// Arguments of the blend function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

struct IBlendFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "BF3A9806-BF1F-4166-95D7-FC7C546BF4C5"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"The foreground. Its valid pixels do not change.")
  ARGUMENT(IUnknown*, BackgroundRaster, .alias = u"Raster2", .need = Need::Never,
           .help =
               u"The background: it fills NoData pixels of the foreground and the area around it. Default: NoData "
               u"pixels are filled from their neighbours.")
  ARGUMENT(
      std::int32_t, Radius, .fallback = 5, .low = 0,
      .help =
          u"The distance in pixels over which the foreground fades into the background, in NoData areas and beyond "
          u"its edge. 0: no fading.")
  // An extent without a spatial reference is in that of the raster.
  ARGUMENT(IEnvelope*, Extent, .acceptsCatalogFields = false,
           .help =
               u"The extent of the output. Default: the extent of the foreground, enlarged by Radius if there is a "
               u"background.")
};

}  // namespace tovi
