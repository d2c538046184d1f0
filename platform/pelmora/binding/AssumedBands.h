// What functions say of bands that they choose for lack of a word about them.
#pragma once

#include "platform/pelmora/binding/Binding.h"
#include "platform/pelmora/kernels/BandMatching.h"

namespace tovi {

// Takes these bands of the image, counted from 0, for those of the light, by names like c_band_Red, and warns of it.
// The remedy is a sentence that says how a user can choose others. Opacity is refused.
HRESULT AssumeBands(const Binding& binding, const Input& image, std::span<const std::int32_t> bands,
                    const std::vector<String>& light, TextView remedy);

// Warns of names and wavelengths that no band has, and names the bands that were found in their place.
void WarnOfNearestBands(const Binding& binding, const Raster& raster, BandQuery query,
                        std::span<const std::int32_t> found);

// For functions that compute with different light: also refuses one band that was found for two wavelengths.
HRESULT CheckFoundBands(const Binding& binding, const char16_t* argument, const Raster& raster, const BandQuery& query,
                        std::span<const std::int32_t> found);

// For formulas that combine rasters band by band, before they leave out bands that only some of them have. Bands of
// other light may well meet, but not those of two images that have the same in another order.
void WarnOfOtherBands(const Binding& binding, const InputList<const Input>& rasters);
void WarnOfFewerBands(const Binding& binding, std::int32_t most, std::int32_t shown, TextView remedy);

}  // namespace tovi
