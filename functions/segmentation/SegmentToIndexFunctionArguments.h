// Arguments of the segment to index function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

struct ISegmentToIndexFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "D24D119C-3E16-4264-988D-EE5725103D7F"_guid;
  ARGUMENT(IUnknown*, Raster, .widest = rstU8, .help = u"Segments, as SegmentMeanShift makes them.")
  ARGUMENT(std::int32_t, AddedFrameWidth, .fallback = 128, .low = 0,
           .help =
               u"Pixels around each block in which its segments are followed, so that parts that meet there get one "
               u"number. A larger segment, like a sea, can have several, unless this is the width of the raster.")
};

}  // namespace tovi
