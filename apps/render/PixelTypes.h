// The pixel types that an output can have.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi::render {

// By the library's name or GDAL's, in any letter case. Complains of other names.
rstPixelType OutputTypeNamed(const std::string& name);

// After a failed rendering: a sentence on the types that would do, if the raster's type is at fault; else empty.
std::string ExplainRefusedType(const Raster& raster);

// Means of zeros and ones keep their fractions, also where a formula makes percents of them. Only a type that was
// chosen rounds the results. Looks in few places.
void KeepShares(Raster& raster, bool hasChosenType);

// What the type that was chosen made of numbers that it does not hold, like "above 255 became 255"; empty where it
// holds all. Looks in few places.
std::string DescribeCut(const Raster& raster);

// Whether the raster's type rounds nearly all pixels to 0 or 1, as they are fractions. Looks at some in the middle.
bool LosesFractions(const Raster& raster);

}  // namespace tovi::render
