// Arguments of the blend function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

struct IBlendFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "BF3A9806-BF1F-4166-95D7-FC7C546BF4C5"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"The foreground, which stays as it is wherever it has pixels.")
  ARGUMENT(IUnknown*, BackgroundRaster, .alias = u"Raster2", .need = Need::Never,
           .help =
               u"Fills the gaps and the surroundings of the foreground; missing: gaps are filled from the pixels "
               u"around them.")
  ARGUMENT(std::int32_t, Radius, .fallback = 5, .low = 0,
           .help =
               u"Within this distance, in pixels, values are estimated from the foreground, also in gaps and beyond "
               u"its edge; 0 fills gaps with the background as it is.")
  // In the raster's spatial reference unless it has its own.
  ARGUMENT(
      IEnvelope*, Extent, .resolves = false,
      .help = u"Area that the output covers; missing: the foreground's, wider by Radius when there is a background.")
};

}  // namespace tovi
