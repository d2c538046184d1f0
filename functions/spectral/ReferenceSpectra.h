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
  ComPtr<ITable> polygons;  // null: the values hold for all slices; else they are to be learnt from each

  // Takes the values from the polygons on the slice, if there are any: NaN for what the slice does not show.
  HRESULT Learn(const Input& slice);
  std::int32_t Count() const { return static_cast<std::int32_t>(names.size()); }
};

// Which arguments hold them.
struct SpectraArguments {
  const Argument<ITable*>& polygons;
  const ArgumentRow &file, &definition;
};

enum class SpectralLibraries {
  Refused,
  Accepted,
  WithoutContinuum,  // of the spectra and of the image: the input becomes its continuum-removed form
};

// One value a band of the input for each spectrum, at least one spectrum, and no more than bands. Failures are filed
// under the arguments. An input that is compared with a library becomes reflectance where something leads there. Bands
// that are marked as bad are left out of the input and of the spectra.
HRESULT ReadReferenceSpectra(Binding& binding, const SpectraArguments& arguments, SpectralLibraries libraries,
                             Input& input, ReferenceSpectra& out);

}  // namespace tovi
