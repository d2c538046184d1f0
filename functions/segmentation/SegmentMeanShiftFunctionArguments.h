// Arguments of the segment mean shift function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

// Each radius can also be given as a detail from 1 to 20, which replaces it: more detail is a smaller radius.
struct ISegmentMeanShiftFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "4E91D1ED-E61C-4BF9-AAD9-0352A8FEA4BD"_guid;
  ARGUMENT(IUnknown*, Raster, .widest = rstU8,
           .help = u"An image of 8 bits with one band or three; Stretch makes one of others.")
  ARGUMENT(double, SpectralRadius, .fallback = 6.5, .low = above0, .onlyWithout = u"SpectralDetail",
           .help = u"How far colours or grey values, from 0 to 255, may lie apart and still join one segment.")
  ARGUMENT(std::int32_t, SpatialRadius, .fallback = 7, .low = 1, .onlyWithout = u"SpatialDetail",
           .help = u"How far pixels may lie apart and still influence each other, in pixels.")
  ARGUMENT(double, SpectralDetail, .low = above0,
           .help = u"How finely colours are told apart, from 1 to 20 for the finest, in place of SpectralRadius.")
  ARGUMENT(
      std::int32_t, SpatialDetail, .low = 1,
      .help = u"How small the details are that stay apart, from 1 to 20 for the smallest, in place of SpatialRadius.")
  ARGUMENT(std::int32_t, MinNumPixelsPerSegment, .fallback = 20, .low = 0,
           .help = u"Segments with fewer pixels than this join a neighbour; pixels count in the raster's own size.")
  ARGUMENT(std::int32_t, AddedFrameWidth, .fallback = 128, .low = 0,
           .help =
               u"Pixels around each block that are segmented with it, so that segments go on in the next block. Blocks "
               u"have 2048 x 2048 pixels in rasters of more than 16 million, where seams can show.")
  ARGUMENT(bool, BoundariesOnly, .help = u"Shows only the boundaries between segments, as 1.")
  ARGUMENT(std::int32_t, NumThreadsToUse, .fallback = -1, .isUnset = true,
           .help = u"How many threads segment one block; below 1: as many as a read usually has.")
};

struct ISegmentMeanShiftFunctionArguments2 : Interface<ISegmentMeanShiftFunctionArguments> {
  static constexpr GUID iid = "B36AAB3D-A1FA-48F8-8438-B22D9299E33E"_guid;
  ARGUMENT(
      std::int32_t, MaxNumPixelsPerSegment, .fallback = -1, .low = 2, .takesOthers = true, .isUnset = true,
      .help = u"Cuts segments with more pixels than this into pieces; below 2: none are cut. Not below the minimum.")
};

}  // namespace tovi
