// Arguments of the colormap to RGB function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

struct IColormapToRGBFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "EF37B122-FF7B-4729-8375-D1F00E6CE3B3"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"A raster of one band with a colormap.")
  ARGUMENT(
      bool, UnmappedAsRandomColor, .putsShort = true,
      .help = u"Whether values beyond the colormap get its colours again from the start; otherwise they become NoData.")
};

}  // namespace tovi
