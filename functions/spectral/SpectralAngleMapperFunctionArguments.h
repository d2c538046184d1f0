// Arguments of the spectral angle mapper.
#pragma once

#include "functions/spectral/SpectralProfileArguments.h"

namespace tovi {

struct ISpectralAngleMapperFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "8F166F2F-F55B-4A87-B1FD-0EA17F25B10D"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"An image of many bands, in the unit of the spectra.")
  // A path, or the definition's JSON itself.
  ARGUMENT(String, SpectralProfileFile, .kind = ArgumentKind::File, .resolves = false, .need = Need::Depends,
           .help =
               u"File with the spectra of the classes to which pixels are compared: the JSON that "
               u"SpectralProfileDefinition shows, with one value for each band.")
  ARGUMENT_ROW(String, SpectralProfileDefinition, .resolves = false, .need = Need::Depends, .form = formOfSpectra,
               .help = u"The spectra of the classes themselves, in place of a file.")
  virtual HRESULT get_SpectralProfileDefinition(IJSONObject** out) = 0;
  virtual HRESULT put_SpectralProfileDefinition(IJSONObject* json) = 0;
  ARGUMENT(double, Threshold, .fallback = 2, .resolves = false, .isIdle = true)
  ARGUMENT_ROW(ITable*, TrainingFeature, .alias = u"Table", .resolves = false, .need = Need::Depends,
               .help =
                   u"Polygons over known examples of each class, from which the spectra are learnt in place of a file. "
                   u"Their field Value has the number of the class, and Classname its name, which its band gets.")
  ARGUMENT_GET(ITable*, get_TrainingFeature, TrainingFeature)
  ARGUMENT_PUT(IUnknown*, put_TrainingFeature, TrainingFeature)
};

using SpectralAngleMapperFunctionArguments =
    SpectralProfileArguments<ISpectralAngleMapperFunctionArguments::SpectralProfileFile,
                             ISpectralAngleMapperFunctionArguments::SpectralProfileDefinition,
                             ISpectralAngleMapperFunctionArguments>;

}  // namespace tovi
