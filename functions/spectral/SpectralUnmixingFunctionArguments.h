// Arguments of the spectral unmixing function.
#pragma once

#include "functions/spectral/SpectralProfileArguments.h"

namespace tovi {

struct ISpectralUnmixingFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "89F3F9B6-2E5F-4D91-9125-EA70A1000887"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(String, SpectralProfileFile, .kind = ArgumentKind::File,
           .resolves = false)  // a path, or the definition's JSON itself
  ARGUMENT_ROW(String, SpectralProfileDefinition, .resolves = false)
  virtual HRESULT get_SpectralProfileDefinition(IJSONObject** out) = 0;
  virtual HRESULT put_SpectralProfileDefinition(IJSONObject* json) = 0;
  ARGUMENT(bool, NonNegative, .putsShort = true)  // no fraction is below 0
  // Polygons over pure materials, in place of a definition.
  ARGUMENT_ROW(ITable*, TrainingFeature, .alias = u"Table", .resolves = false)
  ARGUMENT_GET(ITable*, get_TrainingFeature, TrainingFeature)
  ARGUMENT_PUT(IUnknown*, put_TrainingFeature, TrainingFeature)
  ARGUMENT(bool, SumToOne, .putsShort = true)
};
struct ISpectralUnmixingFunctionArguments2 : Interface<ISpectralUnmixingFunctionArguments> {
  static constexpr GUID iid = "D94BE390-4ACD-40C3-B15F-A8BE4282FA91"_guid;
  ARGUMENT(bool, ContinuumRemoval, .resolves = false, .putsShort = true)  // only with a spectral library
};

using SpectralUnmixingFunctionArguments =
    SpectralProfileArguments<ISpectralUnmixingFunctionArguments::SpectralProfileFile,
                             ISpectralUnmixingFunctionArguments::SpectralProfileDefinition,
                             ISpectralUnmixingFunctionArguments2>;

}  // namespace tovi
