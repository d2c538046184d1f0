// The unit in which the numbers of a band count.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// That of the band, or of the variable that a slice shows; empty when nobody knows.
String UnitOfBand(const Raster& raster, std::int32_t band);

}  // namespace tovi
