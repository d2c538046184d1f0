// Numbers that people write, as the pixels hold them that they are compared with.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// Whether the pixels are single-precision numbers, also where a wider type shows them: 0.1 is another number there.
bool AreSingles(const Raster& pixels);

// The number as such a pixel would hold it; one that is out of its range stays there. Whole numbers are compared with
// fractions as they are.
double AsPixelOf(const Raster& pixels, double number);
std::vector<double> AsPixelsOf(const Raster& pixels, std::vector<double> numbers);

}  // namespace tovi
