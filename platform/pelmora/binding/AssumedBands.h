// What functions say of bands that they choose for lack of a word about them.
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

// The bands of the image that see this light. Where it does not tell, the usual ones are taken, with a warning. Those
// of an image that tells of other light are refused if they must see it.
HRESULT FindLight(const Binding& binding, const Input& image, const UsualBands& usual, std::vector<std::int32_t>& out);

// Warns of names and wavelengths that no band has, and names the bands that were found in their place.
void WarnOfNearestBands(const Binding& binding, const Raster& raster, BandQuery query,
                        std::span<const std::int32_t> found);

// For functions that compute with different light: also refuses one band that was found for two wavelengths.
HRESULT CheckFoundBands(const Binding& binding, const char16_t* argument, const Raster& raster, const BandQuery& query,
                        std::span<const std::int32_t> found);

// "B4" in a formula is the fourth band. Who wrote it may mean another one that the file or its product calls so.
void WarnOfOtherNumber(const Binding& binding, const Raster& raster, TextView word);

// For formulas that combine rasters band by band, before they leave out bands that only some of them have. Single bands
// of other light may well meet.
void WarnOfOtherBands(const Binding& binding, const InputList<const Input>& rasters);
void WarnOfFewerBands(const Binding& binding, std::int32_t most, std::int32_t shown, TextView remedy);

}  // namespace tovi
