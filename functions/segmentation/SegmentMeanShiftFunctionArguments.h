// Arguments of the segment mean shift function.
#pragma once

#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi {

// Each radius can also be given as a detail from 1 to 20, which replaces it: more detail is a smaller radius.
struct ISegmentMeanShiftFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "4E91D1ED-E61C-4BF9-AAD9-0352A8FEA4BD"_guid;
  ARGUMENT(IUnknown*, Raster, .widestIntegerType = rstU8,
           .help = u"An 8-bit image with one or three bands. Stretch converts other images.")
  ARGUMENT(double, SpectralRadius, .fallback = 6.5, .low = above0, .onlyWithout = u"SpectralDetail",
           .help = u"The largest difference of colours or grey values within a segment, on a scale from 0 to 255.")
  ARGUMENT(std::int32_t, SpatialRadius, .fallback = 7, .low = 1, .onlyWithout = u"SpatialDetail",
           .help = u"The largest distance at which pixels influence each other, in pixels.")
  ARGUMENT(double, SpectralDetail, .low = above0,
           .help =
               u"The spectral detail, from 1 to 20. Higher numbers separate more similar colours. It replaces "
               u"SpectralRadius.")
  ARGUMENT(std::int32_t, SpatialDetail, .low = 1,
           .help = u"The spatial detail, from 1 to 20. Higher numbers keep smaller details. It replaces SpatialRadius.")
  ARGUMENT(
      std::int32_t, MinNumPixelsPerSegment, .fallback = 20, .low = 0,
      .help = u"The minimum size of a segment, in pixels of the raster. Smaller segments are merged with a neighbour.")
  ARGUMENT(std::int32_t, AddedFrameWidth, .fallback = 128, .low = 0,
           .help =
               u"The number of pixels around each block that are segmented with it, to continue segments in the next "
               u"block. Rasters with more than 16 million pixels have blocks of 2048 x 2048, and seams can be visible.")
  ARGUMENT(bool, BoundariesOnly, .help = u"Whether the output has only the boundaries of segments, as 1.")
  ARGUMENT(std::int32_t, NumThreadsToUse, .fallback = -1, .helpOmitsDefault = true,
           .help = u"The number of threads for one block. Below 1: as many as a read usually has.")
};

struct ISegmentMeanShiftFunctionArguments2 : Interface<ISegmentMeanShiftFunctionArguments> {
  static constexpr GUID iid = "B36AAB3D-A1FA-48F8-8438-B22D9299E33E"_guid;
  ARGUMENT(std::int32_t, MaxNumPixelsPerSegment, .fallback = -1, .low = 2, .skipsUserChecks = true,
           .helpOmitsDefault = true,
           .help =
               u"The maximum size of a segment, in pixels. Larger segments are split. Below 2: no limit. It must not "
               u"be below the minimum size.")
};

}  // namespace tovi
