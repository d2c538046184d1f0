// The spectra of known materials, which pixels are compared with. They are learnt from polygons over a raster, or come
// from a definition: of endmembers, of a classifier, or a library of measured spectra.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"
#include "platform/pelmora/binding/RasterFunction.h"

namespace tovi {

struct ReferenceSpectra {
  std::vector<String> names;
  std::vector<double> values;  // one for each band of the raster, spectrum after spectrum
  bool areOfLibrary = false;
  ComPtr<ITable> polygons;  // if not null, Learn must compute the values for each slice

  // Computes the values from the polygons, if there are any. NaN for classes that the slice does not show.
  HRESULT Learn(const Input& slice);
  std::int32_t Count() const { return static_cast<std::int32_t>(names.size()); }
};

// The arguments that contain the spectra.
struct SpectraArguments {
  const Argument<ITable*>& polygons;
  const ArgumentRow &file, &definition;
};

enum class SpectralLibraries {
  Refused,
  Accepted,
  WithoutContinuum,  // removes the continuum of the spectra and of the input
};

// Reads at least one spectrum, and at most as many as there are bands, with a value for each band. Errors are reported
// for the arguments. If the spectra come from a library, the input is converted to reflectance if possible. Bad bands
// are removed from the input and from the spectra.
HRESULT ReadReferenceSpectra(Binding& binding, const SpectraArguments& arguments, SpectralLibraries libraries,
                             Input& input, ReferenceSpectra& out);

}  // namespace tovi
