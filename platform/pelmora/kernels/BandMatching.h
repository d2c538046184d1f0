// Finds the bands that people ask for by name or by wavelength.
#pragma once

#include "platform/host/products/BandNames.h"
#include "platform/pelmora/kernels/Wavelengths.h"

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

// The indices of the bands, in the order asked. A name is what the file or its product calls a band. Red, NIR and the
// like (see ReadLight) also find the band whose stated wavelength is such light or, where none is stated, the one that
// the file marks in that colour. A wavelength finds a band whose range holds it, else the nearest one within the
// tolerance. For a band that is not found the action decides: E_BAND_MISSING, or the nearest band however far, and
// noBand when nothing can be compared.
HRESULT ComputeBandIndexes(const Raster& raster, const BandQuery& query, std::vector<std::int32_t>& out);

// The bands that all of these names find; none unless each finds one.
std::vector<std::int32_t> FindBands(const Raster& raster, const std::vector<String>& names);

// What a word in a formula or a list stands for: "B4" and "4" are the fourth band, whatever it is called, and any other
// word is a name. noBand for a number beyond the bands and for unknown names.
std::int32_t BandOfWord(const Raster& raster, TextView word);

// What each band is known to see, for people: "red light", "light of 665 nm"; empty where nobody knows.
std::vector<String> DescribeSeenLight(const Raster& raster);

// Whether three or more bands are known to show light, as those of a photo or a sensor's image do: nobody sees the
// fractions of their means.
bool IsImage(const Raster& raster);

// Whether a band is marked as the opacity of the others, and so sees no light.
bool IsOpacity(const Raster& raster, std::int32_t band);
std::int32_t FindOpacity(const Raster& raster);  // noBand: there is nothing else, or no such band

// The first band that sees other light in one raster than in the other, as those of two satellites may.
struct OtherLight {
  std::int32_t band = noBand;
  String one, other;  // for people: "near infrared light", "light of 665 nm"
};
std::optional<OtherLight> FindOtherLight(const Raster& a, const Raster& b);

// "There is no band 4, only 1 to 3.", where somebody counts from 1.
String NoSuchBand(double band, std::int32_t bands, std::int32_t first);

// What the bands are called: by their key property, else by their file or function.
std::vector<String> NamesOfBands(const Raster& raster);
// What the datasets call the bands: "Band_1" and so on where they know no better.
std::vector<String> OwnBandNames(const Raster& raster);
// The key property "BandName" of each band, empty where it is missing; no list when no band has one.
std::vector<String> GetBandNames(const Raster& raster);
// The place of the first equal name, letter case aside; noBand for an unknown or an empty one.
std::int32_t FindBandName(std::span<const String> names, TextView wanted);

}  // namespace tovi
