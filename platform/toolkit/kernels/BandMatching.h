// Finds bands by name or by wavelength.
#pragma once

#include "platform/host/products/BandNames.h"
#include "platform/toolkit/kernels/Wavelengths.h"

namespace tovi {

enum toviMissingBandAction : std::int32_t {
  toviMissingBandBestMatch = 0,
  toviMissingBandFail = 1,
};

inline constexpr double usualWavelengthTolerance = 60;  // nanometres
inline constexpr std::int32_t noBand = -1;

// The i-th name and the i-th wavelength refer to the same band; the wavelength is used if the name is not found.
struct BandQuery {
  std::vector<String> names = {};
  std::vector<double> wavelengths = {};  // in nanometres; numbers below 100 are micrometres
  double tolerance = usualWavelengthTolerance;
  toviMissingBandAction action = toviMissingBandBestMatch;
};

// Returns the indices of the bands, in the order of the query. A name can be the one in the file or in its product.
// Red, NIR and so on (see SpectralBandOfName) also find the band with such a wavelength or, if there are no
// wavelengths, with this colour interpretation. A wavelength finds the band whose range contains it, or else the
// nearest one within the tolerance. If a band is not found, the action decides: E_BAND_MISSING, or the nearest band at
// any distance, or noBand if the bands have no wavelengths.
HRESULT ComputeBandIndexes(const Raster& raster, const BandQuery& query, std::vector<std::int32_t>& out);

// Returns the bands with these names; empty if any of them is missing.
std::vector<std::int32_t> FindBands(const Raster& raster, const std::vector<String>& names);

// Returns the band for a word in a formula or a list: "B4" and "4" are always the fourth band, and any other word is a
// name. noBand if the number is too large or the name is unknown.
std::int32_t BandOfWord(const Raster& raster, TextView word);
TextView DigitsOfBand(TextView word);  // "4" for "B4" and "4", empty for a name

// Whether it is known for at least one band which part of the spectrum it shows.
bool HasKnownSpectrum(const Raster& raster);

// Returns the number of each band, counted from 1, and its name or what it shows, for messages: "4 (B8)", "1 (red)",
// "2 (560 nm)", "4 (opacity)", or only "3" if nothing is known.
std::vector<String> LabelsOfBands(const Raster& raster);

// Whether at least three bands show parts of the spectrum, like in a photo or an image of a sensor. Means of such
// pixels can be rounded, because the fractions would be invisible.
bool IsImage(const Raster& raster);

// Whether a band contains the opacity of the other bands, instead of an image.
bool IsOpacity(const Raster& raster, std::int32_t band);
std::int32_t FindOpacity(const Raster& raster);  // noBand if there is no such band, or no other band

// The first band that shows different parts of the spectrum in two rasters, for example of two satellites.
struct SpectralDifference {
  std::int32_t band = noBand;
  String one, other;  // for messages: "near infrared", "665 nm"
};
std::optional<SpectralDifference> FindSpectralDifference(const Raster& a, const Raster& b);

// Returns "There is no band 4, only 1 to 3." if `first` is 1.
String NoSuchBand(double band, std::int32_t bands, std::int32_t first);

// Returns the names of the bands: their key property or, if there is none, the name in the file or of the function.
std::vector<String> NamesOfBands(const Raster& raster);
// Returns the datasets' names of the bands: "Band_1" and so on if there are no others.
std::vector<String> DatasetBandNames(const Raster& raster);
// Returns the key property "BandName" of each band, or an empty text if it is missing. The list is empty if no band has
// one.
std::vector<String> GetBandNames(const Raster& raster);
// Returns the index of the first name that is equal, ignoring case; noBand for an unknown or empty name.
std::int32_t FindBandName(std::span<const String> names, TextView wanted);

}  // namespace tovi
