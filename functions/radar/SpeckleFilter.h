// Speckle filters for radar images, which keep edges.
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
  // `in` has real samples, and is larger than `out` by Border() on each side. The request describes `out`.
  HRESULT Compute(const PixelBlock& in, const Request& request, PixelBlock& out) const;
};

}  // namespace tovi
