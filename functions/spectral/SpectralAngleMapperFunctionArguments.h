// Arguments of the spectral angle mapper.
#pragma once

#include "functions/spectral/SpectralProfileArguments.h"

namespace tovi {

struct ISpectralAngleMapperFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "8F166F2F-F55B-4A87-B1FD-0EA17F25B10D"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(String, SpectralProfileFile, .kind = ArgumentKind::File,
           .resolves = false)  // a path, or the definition's JSON itself
  ARGUMENT_ROW(String, SpectralProfileDefinition, .resolves = false)
  virtual HRESULT get_SpectralProfileDefinition(IJSONObject** out) = 0;
  virtual HRESULT put_SpectralProfileDefinition(IJSONObject* json) = 0;
  ARGUMENT(double, Threshold, .fallback = 2, .resolves = false)  // kept for hosts; no pixel depends on it
  // Polygons over the classes, in place of a definition.
  ARGUMENT_ROW(ITable*, TrainingFeature, .alias = u"Table", .resolves = false)
  ARGUMENT_GET(ITable*, get_TrainingFeature, TrainingFeature)
  ARGUMENT_PUT(IUnknown*, put_TrainingFeature, TrainingFeature)
};

using SpectralAngleMapperFunctionArguments =
    SpectralProfileArguments<ISpectralAngleMapperFunctionArguments::SpectralProfileFile,
                             ISpectralAngleMapperFunctionArguments::SpectralProfileDefinition,
                             ISpectralAngleMapperFunctionArguments>;

}  // namespace tovi
