// For functions that need certain parts of the spectrum: finds the bands, and warns if the image does not declare them.
#pragma once

#include "platform/toolkit/binding/Binding.h"
#include "platform/toolkit/kernels/BandMatching.h"

namespace tovi {

// Bands that a function uses by default if the image does not declare which part of the spectrum its bands show.
struct UsualBands {
  std::vector<String> spectralBands;  // the needed parts of the spectrum, like "NIR" or c_band_Red
  std::vector<std::int32_t> bands;    // the bands that usually show them, counted from 0
  TextView remedy;                    // a sentence about how to choose other bands
  bool failsOnMismatch = false;       // fail if the image declares that these bands show another part of the spectrum
};

// Returns a sentence for messages: "The image has 1 (B2), 2 (B3) and 3 (B4)."
String ListBands(const Raster& raster);

// Finds the bands for these parts of the spectrum. If the image does not declare what its bands show, the usual ones
// are used, with a warning. With `failsOnMismatch`, fails if the image declares other bands.
HRESULT FindSpectralBands(const Binding& binding, const Input& image, const UsualBands& usual,
                          std::vector<std::int32_t>& out);

// Warns about requested names and wavelengths that no band has, and names the bands that are used instead.
void WarnOfNearestBands(const Binding& binding, const Raster& raster, BandQuery query,
                        std::span<const std::int32_t> found);

// Calls WarnOfNearestBands, for functions that combine different parts of the spectrum. Also fails if one band was
// found for two wavelengths.
HRESULT CheckFoundBands(const Binding& binding, const char16_t* argument, const Raster& raster, const BandQuery& query,
                        std::span<const std::int32_t> found);

// A formula reads "B4" as the fourth band. Warns if the file or its product gives this name to another band.
void WarnIfNameOfOtherBand(const Binding& binding, const Raster& raster, TextView word);

// For formulas that combine rasters band by band: warns if bands with the same number show different parts of the
// spectrum, or if the rasters have different numbers of bands. Call this before bands are dropped that only some
// rasters have. Ignores single bands, which are often combined on purpose.
void WarnOfOtherBands(const Binding& binding, const InputList<const Input>& rasters);
// Warns if the output has fewer bands than one of the rasters. `remedy` is a sentence.
void WarnOfFewerBands(const Binding& binding, std::int32_t mostBands, std::int32_t outputBands, TextView remedy);

}  // namespace tovi
