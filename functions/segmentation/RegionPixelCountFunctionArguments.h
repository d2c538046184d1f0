// Arguments of the region pixel count function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

enum toviPixelNeighborhood : std::int32_t {
  toviFourNeighbors = 0,   // pixels that share a side are connected; also for all numbers except 1
  toviEightNeighbors = 1,  // or a corner
};
inline constexpr Choice pixelNeighborhoods[] = {{u"Four", toviFourNeighbors}, {u"Eight", toviEightNeighbors}};

struct IRegionPixelCountFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "18B899D3-C48C-4E83-A45C-F3B087D50334"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"A raster whose neighbours of equal value are regions, such as one of classes.")
  ARGUMENT(std::int32_t, MaxRegionSize, .low = 1, .need = Need::Always,
           .help =
               u"Pixels of the largest region that is counted; larger regions count as one pixel more than "
               u"this.")
  ARGUMENT(toviPixelNeighborhood, PixelNeighborhood, .choices = pixelNeighborhoods, .takesOthers = true,
           .whenAbsent = S_OK,
           .help = u"Whether pixels belong together only when they share a side (Four), or also at corners (Eight).")
};

}  // namespace tovi
