// The light that the bands of a raster see.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// In nanometres, one entry for each band. A list is there only when every band has its value, the edges only together.
struct BandWavelengths {
  std::vector<double> minimums, maximums, centres;
};

// E_FAIL when the bands do not say.
HRESULT QueryWavelengths(const Raster& raster, BandWavelengths& out);

// Bands that a sensor's maker or a user marked as useless.
bool IsBadBand(const Raster& raster, std::int32_t band);

}  // namespace tovi
