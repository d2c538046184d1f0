// Segments an image by mean shift. Each pixel climbs to where pixels like it are densest around it: Comaniciu and Meer,
// "Mean shift: a robust approach toward feature space analysis" (2002).
#pragma once

#include "platform/host/pixels/PixelBlock.h"

namespace tovi {

struct MeanShiftSettings {
  std::int32_t spatialRadius = 7;  // in pixels
  float spectralRadius = 6.5f;     // between grey values, or between colours in CIE L*u*v*
  std::int32_t leastPixels = 20;   // smaller segments join their most similar neighbour; with 1 or less nothing joins
};

// Gives the pixels of `segments` the colours of their segments, none of them 0. Both blocks are bytes of one size, with
// one band of grey or with red, green and blue. Pixels that are invalid in any band take no part; S_FALSE when all are.
// The result is the same for any number of threads.
HRESULT SegmentByMeanShift(const PixelBlock& image, const MeanShiftSettings& settings, PixelBlock& segments);

}  // namespace tovi
