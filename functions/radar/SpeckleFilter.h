// Filters that calm the speckle of radar images and keep their edges.
#pragma once

#include "functions/radar/SpeckleFunctionArguments.h"

namespace tovi {

struct SpeckleFilter {
  toviSpeckleFilterType type;
  std::int32_t size;  // pixels on each side of the window; 7 for the refined Lee filter
  toviSpeckleNoiseModel noiseModel;
  double noiseVariance, additiveMean, multiplicativeMean;
  std::int32_t looks;
  double dampFactor;

  std::int32_t Border() const { return size / 2; }
  // `in` has real samples, and the border on each side of the output. Its first pixel lies where the request begins.
  HRESULT Compute(const PixelBlock& in, const Request& request, PixelBlock& out) const;
};

}  // namespace tovi
