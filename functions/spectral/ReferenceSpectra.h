// The spectra of known materials, with which pixels are compared. They are the means of the pixels in polygons, or come
// from a JSON definition: of endmembers, of a classifier, or a library of measured spectra.
#pragma once

#include "platform/toolkit/arguments/TypedArguments.h"
#include "platform/toolkit/binding/RasterFunction.h"

namespace tovi {

struct ReferenceSpectra {
  std::vector<String> names;
  std::vector<double> values;  // one for each band of the raster, spectrum after spectrum
  bool areOfLibrary = false;
  ComPtr<ITable> polygons;  // if not null, call ComputeFromPolygons for each slice

  // Computes the values from the polygons, if there are any. NaN for classes that the slice does not show.
  HRESULT ComputeFromPolygons(const Input& slice);
  std::int32_t Count() const { return static_cast<std::int32_t>(names.size()); }
};

struct SpectraArguments {
  const Argument<ITable*>& polygons;
  const ArgumentRow &file, &definition;
};

enum class SpectralLibraries {
  Refused,
  Accepted,
  WithoutContinuum,  // removes the continuum of the spectra and of the input
};

// Reads spectra with a value for each band of the input. There must be at least one, and at most as many as bands.
// Errors are reported for the arguments. Bad bands are removed from the input and from the spectra. If the spectra come
// from a library, the input is converted to reflectance if possible.
HRESULT ReadReferenceSpectra(Binding& binding, const SpectraArguments& arguments, SpectralLibraries libraries,
                             Input& input, ReferenceSpectra& out);

}  // namespace tovi
