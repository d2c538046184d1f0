// Finds bands by the light that they show, and tells users which bands were used.
#pragma once

#include "platform/pelmora/binding/Binding.h"
#include "platform/pelmora/kernels/BandMatching.h"

namespace tovi {

// Where a function looks for light that no band is known to see.
struct UsualBands {
  std::vector<String> light;        // in words, like "NIR" or c_band_Red
  std::vector<std::int32_t> bands;  // that mostly see it, counted from 0
  TextView remedy;                  // a sentence that says how a user chooses others
  bool mustSeeIt = false;           // false colours, which show other light, will not do
};

// Returns a sentence for messages: "The image has 1 (B2), 2 (B3) and 3 (B4)."
String ListBands(const Raster& raster);

// Finds the bands for this light. If the image does not declare what its bands show, the usual ones are used, with a
// warning. With `mustSeeIt`, fails if the image declares other light for them.
HRESULT FindLight(const Binding& binding, const Input& image, const UsualBands& usual, std::vector<std::int32_t>& out);

// Warns of names and wavelengths that no band has, and names the bands that were found in their place.
void WarnOfNearestBands(const Binding& binding, const Raster& raster, BandQuery query,
                        std::span<const std::int32_t> found);

// For functions that compute with different light: also refuses one band that was found for two wavelengths.
HRESULT CheckFoundBands(const Binding& binding, const char16_t* argument, const Raster& raster, const BandQuery& query,
                        std::span<const std::int32_t> found);

// "B4" in a formula is the fourth band. Warns if the file or its product gives this name to another band.
void WarnOfOtherNumber(const Binding& binding, const Raster& raster, TextView word);

// For formulas that combine rasters band by band. Call this before bands are left out that only some rasters have. Does
// not warn about single bands, which are often combined on purpose.
void WarnOfOtherBands(const Binding& binding, const InputList<const Input>& rasters);
void WarnOfFewerBands(const Binding& binding, std::int32_t most, std::int32_t shown, TextView remedy);

}  // namespace tovi
