// Arguments of the region pixel count function.
#pragma once

#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi {

enum toviPixelNeighborhood : std::int32_t {
  toviFourNeighbors = 0,   // pixels that share a side are connected; any number except 1 means this
  toviEightNeighbors = 1,  // pixels that share a corner are connected, too
};
inline constexpr Choice pixelNeighborhoods[] = {{u"Four", toviFourNeighbors}, {u"Eight", toviEightNeighbors}};

struct IRegionPixelCountFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "18B899D3-C48C-4E83-A45C-F3B087D50334"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"A raster of classes. Neighbours with the same value form a region.")
  ARGUMENT(std::int32_t, MaxRegionSize, .low = 1, .need = Need::Always,
           .help = u"The largest region that is counted, in pixels. Larger regions get this number plus one.")
  ARGUMENT(toviPixelNeighborhood, PixelNeighborhood, .choices = pixelNeighborhoods, .skipsUserChecks = true,
           .codeIfAbsent = S_OK, .help = u"Whether neighbours share a side (Four), or a side or a corner (Eight).")
};

}  // namespace tovi
