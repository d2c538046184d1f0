// Arguments of the segment to index function.
#pragma once

#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi {

struct ISegmentToIndexFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "D24D119C-3E16-4264-988D-EE5725103D7F"_guid;
  ARGUMENT(IUnknown*, Raster, .widestIntegerType = rstU8, .help = u"A segmented image from SegmentMeanShift.")
  ARGUMENT(
      std::int32_t, AddedFrameWidth, .fallback = 128, .low = 0,
      .help =
          u"The number of pixels around each block in which segments are followed, so that connected parts get one "
          u"number. Larger segments, like a sea, can have several numbers, unless this is the width of the raster.")
};

}  // namespace tovi
