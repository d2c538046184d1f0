// Arguments of the spectral unmixing function.
#pragma once

#include "functions/spectral/SpectralProfileArguments.h"

namespace tovi {

// Declares what spectral unmixing takes: a raster, the spectra of the materials as a file, a
// definition or training polygons, and conditions on the fractions. A second interface adds
// continuum removal. The alias at the end passes the file and definition arguments to
// SpectralProfileArguments, which stores the definition as text and implements its accessors for
// JSON objects.
struct ISpectralUnmixingFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "89F3F9B6-2E5F-4D91-9125-EA70A1000887"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"An image of many bands, in the unit of the spectra.")
  // A path, or the definition's JSON itself.
  ARGUMENT(String, SpectralProfileFile, .kind = ArgumentKind::File, .resolves = false, .need = Need::Depends,
           .help =
               u"File with the spectra of the pure materials of which pixels are mixed: the JSON that "
               u"SpectralProfileDefinition shows, with one value for each band, or a library of reflectances at any "
               u"wavelengths, like "
               uR"({"FileType": "TOVI Spectral Library", "WavelengthUnit": "nm", "Wavelengths": [400, 700], )"
               uR"("Spectra": [{"Name": "Grass", "Values": [0.04, 0.06]}]}.)")
  ARGUMENT_ROW(String, SpectralProfileDefinition, .resolves = false, .need = Need::Depends, .form = formOfSpectra,
               .help = u"The spectra of the pure materials themselves, in place of a file.")
  virtual HRESULT get_SpectralProfileDefinition(IJSONObject** out) = 0;
  // An object is turned into text before it is stored, and null stores an empty text.
  virtual HRESULT put_SpectralProfileDefinition(IJSONObject* json) = 0;
  // Without this condition, least squares can give fractions such as -0.1 and 1.1. Together with
  // SumToOne it keeps each fraction between 0 and 1.
  ARGUMENT(bool, NonNegative, .putsShort = true, .help = u"Allows no fraction below 0.")
  ARGUMENT_ROW(
      ITable*, TrainingFeature, .alias = u"Table", .resolves = false, .need = Need::Depends,
      .help =
          u"Polygons over places of one pure material each, from which the spectra are learnt in place of a file. "
          u"Their field Value has the number of the material, and Classname its name, which its band gets.")
  ARGUMENT_GET(ITable*, get_TrainingFeature, TrainingFeature)
  ARGUMENT_PUT(IUnknown*, put_TrainingFeature, TrainingFeature)
  ARGUMENT(bool, SumToOne, .putsShort = true, .help = u"Makes the fractions of each pixel add up to 1.")
};
// Inherits the arguments above, so the alias below needs to name only this interface to offer them
// all.
struct ISpectralUnmixingFunctionArguments2 : Interface<ISpectralUnmixingFunctionArguments> {
  static constexpr GUID iid = "D94BE390-4ACD-40C3-B15F-A8BE4282FA91"_guid;
  // Removing the continuum changes the spectra that are compared, not the conditions on the
  // fractions.
  ARGUMENT(bool, ContinuumRemoval, .resolves = false, .putsShort = true,
           .help = u"Compares only how deeply materials absorb, not how bright they are; it needs a spectral library.")
};

using SpectralUnmixingFunctionArguments =
    SpectralProfileArguments<ISpectralUnmixingFunctionArguments::SpectralProfileFile,
                             ISpectralUnmixingFunctionArguments::SpectralProfileDefinition,
                             ISpectralUnmixingFunctionArguments2>;

}  // namespace tovi
