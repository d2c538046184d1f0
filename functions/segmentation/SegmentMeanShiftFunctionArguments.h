// Arguments of the segment mean shift function.
#pragma once

#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

// Each radius can also be given as a detail from 1 to 20, which then counts: more detail is a smaller radius.
struct ISegmentMeanShiftFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "4E91D1ED-E61C-4BF9-AAD9-0352A8FEA4BD"_guid;
  static constexpr double above0 = std::numeric_limits<double>::denorm_min();
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(double, SpectralRadius, .fallback = 6.5, .low = above0)  // between colours or grey values
  ARGUMENT(std::int32_t, SpatialRadius, .fallback = 7, .low = 1)    // in pixels
  ARGUMENT(double, SpectralDetail, .low = above0)
  ARGUMENT(std::int32_t, SpatialDetail, .low = 1)
  ARGUMENT(std::int32_t, MinNumPixelsPerSegment, .fallback = 20, .low = 0)  // in pixels of the raster's own size
  ARGUMENT(std::int32_t, AddedFrameWidth, .fallback = 128,
           .low = 0)  // pixels around a block that are segmented with it
  ARGUMENT(bool, BoundariesOnly)
  ARGUMENT(std::int32_t, NumThreadsToUse, .fallback = -1)  // less than 1: as many as a read usually has
};

struct ISegmentMeanShiftFunctionArguments2 : Interface<ISegmentMeanShiftFunctionArguments> {
  static constexpr GUID iid = "B36AAB3D-A1FA-48F8-8438-B22D9299E33E"_guid;
  ARGUMENT(std::int32_t, MaxNumPixelsPerSegment, .fallback = -1, .low = 2)  // larger ones are cut; below 2: none are
};

}  // namespace tovi
