// Arguments of the classify function.
#pragma once

#include "platform/pelmora/arguments/Definitions.h"

namespace tovi {

struct IClassifyFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "E5DA8515-3ACF-4C21-98F8-69A175CD1F41"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"The image, or its segments when the classifier was trained on segments.")
  ARGUMENT(String, ClassifierDefinitionFile, .kind = ArgumentKind::File, .need = Need::Depends,
           .help =
               u"The trained classifier, a file in JSON; ClassifierDefinition may stand in its place. SID and SIDSAM "
               u"compare spectra that are stretched from their minimum to their maximum, so published thresholds do "
               u"not fit.")
  ARGUMENT(IJSONObject*, ClassifierDefinition, .resolves = false, .need = Need::Depends,
           .form = uR"({"FileVersion": 3, "Definitions": [{"NumberBands": 4, "Classifier": "RandomTrees"}]})",
           .help = u"The trained classifier itself, in place of its file.")
  ARGUMENT(IUnknown*, Raster2, .need = Need::Never,
           .help = u"More bands of the image; with segments in Raster the image itself.")
  ARGUMENT(std::int32_t, AddedFrameWidth, .fallback = 256, .low = 0,
           .help = u"How far beyond a block segments are followed, in pixels.")
  ARGUMENT(IDoubleArray*, BandWeights, .resolves = false,
           .help = u"What detectors of targets multiply the bands with: for each class a number for each band.")
  ARGUMENT(ILongArray*, BandIsValid, .resolves = false,
           .help = u"Which bands detectors of targets use: for each class a number for each band, above 0 for yes.")
  ARGUMENT(IDoubleArray*, BackgroundCovariance, .resolves = false,
           .help =
               u"The covariances of the bands in the background, for detectors of targets: one square matrix, row by "
               u"row.")
  ARGUMENT(IDoubleArray*, BackgroundMean, .resolves = false,
           .help = u"The mean of each band in the background, for detectors of targets.")
};
struct IClassifyFunctionArguments2 : Interface<IClassifyFunctionArguments> {
  static constexpr GUID iid = "8841D732-39F6-4FAA-8D3F-65D240DF6C8D"_guid;
};
struct IInterIndexClassifyArguments : ArgumentsInterface {
  static constexpr GUID iid = "F08DF1F7-39DC-47E3-88AB-67824CB750AC"_guid;
  ARGUMENT(IUnknown*, InterIndexRaster, .need = Need::Never,
           .help = u"A raster that gives each segment a number that holds in the whole image.")
  ARGUMENT_ROW(std::int32_t, ComputeScores, .resolves = false,
               .help =
                   u"1 for bands with the likeness of each pixel to each class, instead of the class; only for "
                   u"spectral classifiers.")
};

using ClassifyArguments = DefinitionArguments<IClassifyFunctionArguments::ClassifierDefinitionFile,
                                              IClassifyFunctionArguments::ClassifierDefinition,
                                              IClassifyFunctionArguments2, IInterIndexClassifyArguments>;

class ClassifyFunctionArguments final : public ClassifyArguments {
 public:
  using ClassifyArguments::ClassifyArguments;

  HRESULT get_ClassifierDefinition(IJSONObject** out) override {
    return GetDefinition(ValueOf(ClassifierDefinition), out);
  }
  HRESULT Load(IStream* stream) override { return LoadWithDefinition(stream); }
};

}  // namespace tovi
