// Finds out what the dimensions of an array mean: times, spectral bands, or others, like depth.
#pragma once

#include "platform/host/stored/CubeArrays.h"

namespace tovi {

// What the file says about the bands along a dimension.
struct Spectrum {
  Array source = nullptr;                // of the wavelengths; null if there are none
  std::vector<double> wavelengths = {};  // in nanometres
  std::vector<double> goodBands = {};    // 1 for good ones, 0 for bad ones; empty if the file does not say it
};
Spectrum FindSpectrum(const CubeArrays& file, const Dimension& dimension);

bool HasTimes(const Dimension& dimension);
bool HasTimesAnywhere(const CubeArrays& file);

// Describes the variable's dimensions, except those of the map, or its time if it has no dimension of time.
void DescribeDimensions(const CubeArrays& file, const SourceVariable& source, CubeVariable& variable, CubeArray& array);

}  // namespace tovi
