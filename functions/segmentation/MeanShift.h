// Mean shift segmentation: each pixel moves to where similar pixels around it are densest. Comaniciu and Meer, "Mean
// shift: a robust approach toward feature space analysis" (2002).
#pragma once

#include "platform/host/pixels/PixelBlock.h"

namespace tovi {

struct MeanShiftSettings {
  std::int32_t spatialRadius = 7;  // in pixels
  float spectralRadius = 6.5f;     // between grey values, or between colours in CIE L*u*v*
  // Smaller segments are merged with their most similar neighbour. 1 or less merges none.
  std::int32_t minimumPixels = 20;
};

// Gives each pixel of `segments` the colour of its segment, which is never 0. Both blocks have the type U8, the same
// size, and one grey band or red, green and blue. Ignores pixels that are invalid in any band; returns S_FALSE if all
// are. The result does not depend on the number of threads.
HRESULT SegmentByMeanShift(const PixelBlock& image, const MeanShiftSettings& settings, PixelBlock& segments);

}  // namespace tovi
