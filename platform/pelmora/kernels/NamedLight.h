// The light of a raster's bands, as far as these are called by numbers that satellites give.
#pragma once

#include "platform/host/products/BandNames.h"
#include "platform/pelmora/kernels/Wavelengths.h"

namespace tovi {

// What the bands are called: by their key property, else by their file or function.
std::vector<String> NamesOfBands(const Raster& raster);

// Numbers mean other light on each satellite. This is the light of the raster's bands by their numbers, once for each
// satellite that may have seen them: one, when SensorName or the numbers themselves tell.
std::vector<std::vector<BandLight>> LightByNumbers(const Raster& raster);
// What the bands themselves state, else what their numbers tell where only one satellite may have seen them.
std::vector<BandLight> KnownLight(const Raster& raster);
// Names like c_band_Red, once for each satellite.
std::vector<std::vector<String>> NamesByNumbers(const Raster& raster);
// Whether the pixels are like those of satellites' reflectances times 10000, of which means have fractions.
bool MayBePackedLight(const Raster& raster);
// Whether SensorName tells that or, for pixels like those of its products, the numbers.
bool IsOfSentinel2(const Raster& raster);

}  // namespace tovi
