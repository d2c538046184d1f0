// The smoothed input of the downsample function.
#pragma once

#include "platform/pelmora/inputs/Input.h"

namespace tovi {

struct Blur {
  std::vector<double> across, down;  // weights, an odd number of each
  bool isOfAllPixels;                // false: only of those that resampling looks at
};

// Fills the block with the input, blurred on its own grid and then resampled by its own method.
HRESULT ReadBlurred(const Input& input, const Blur& blur, const Request& request, PixelBlock& out);

}  // namespace tovi
