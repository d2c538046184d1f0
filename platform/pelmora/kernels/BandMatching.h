// Finds the bands that people ask for by name or by wavelength.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

enum toviMissingBandAction : std::int32_t {
  toviMissingBandBestMatch = 0,
  toviMissingBandFail = 1,
};

inline constexpr double usualWavelengthTolerance = 60;  // nanometres
inline constexpr std::int32_t noBand = -1;

// The i-th name and the i-th wavelength ask for the same band; the wavelength serves where the name finds none.
struct BandQuery {
  std::vector<String> names = {};
  std::vector<double> wavelengths = {};  // nanometres; numbers below 100 are micrometres
  double tolerance = usualWavelengthTolerance;
  toviMissingBandAction action = toviMissingBandBestMatch;
};

// The indices of the bands, in the order asked. A wavelength finds a band whose range holds it, else the nearest one
// within the tolerance. For a band that is not found the action decides: E_BAND_MISSING, or the nearest band however
// far, and noBand when nothing can be compared.
HRESULT ComputeBandIndexes(const Raster& raster, const BandQuery& query, std::vector<std::int32_t>& out);

// What the datasets call the bands: "Band_1" and so on where they know no better.
std::vector<String> OwnBandNames(const Raster& raster);
// The key property "BandName" of each band, empty where it is missing; no list when no band has one.
std::vector<String> GetBandNames(const Raster& raster);
// The place of the first equal name, letter case aside; noBand for an unknown or an empty one.
std::int32_t FindBandName(std::span<const String> names, TextView wanted);

}  // namespace tovi
