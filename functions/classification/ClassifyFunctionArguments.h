// Arguments of the classify function.
#pragma once

#include "platform/toolkit/arguments/Definitions.h"

namespace tovi {

struct IClassifyFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "E5DA8515-3ACF-4C21-98F8-69A175CD1F41"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"The image, or its segments if the classifier was trained on segments.")
  ARGUMENT(String, ClassifierDefinitionFile, .kind = ArgumentKind::File, .need = Need::Depends,
           .help =
               u"The JSON file of the trained classifier. ClassifierDefinition can replace it. SID and SIDSAM stretch "
               u"spectra from their minimum to their maximum, so published thresholds do not apply.")
  ARGUMENT(IJSONObject*, ClassifierDefinition, .acceptsCatalogFields = false, .need = Need::Depends,
           .form = uR"({"FileVersion": 3, "Definitions": [{"NumberBands": 4, "Classifier": "RandomTrees"}]})",
           .help = u"The trained classifier in JSON, instead of a file.")
  ARGUMENT(IUnknown*, Raster2, .need = Need::Never,
           .help = u"Additional bands of the image. If Raster has segments, this is the image itself.")
  ARGUMENT(std::int32_t, AddedFrameWidth, .fallback = 256, .low = 0,
           .help = u"The number of pixels around a block in which its segments are continued.")
  ARGUMENT(IDoubleArray*, BandWeights, .acceptsCatalogFields = false,
           .help = u"Weights for target detectors: a number per band for each class.")
  ARGUMENT(ILongArray*, BandIsValid, .acceptsCatalogFields = false,
           .help =
               u"The bands that target detectors use: a number per band for each class. Bands with a number above 0 "
               u"are used.")
  ARGUMENT(IDoubleArray*, BackgroundCovariance, .acceptsCatalogFields = false,
           .help = u"The covariance matrix of the bands in the background, row by row, for target detectors.")
  ARGUMENT(IDoubleArray*, BackgroundMean, .acceptsCatalogFields = false,
           .help = u"The mean of each band in the background, for target detectors.")
};
struct IClassifyFunctionArguments2 : Interface<IClassifyFunctionArguments> {  // adds nothing; hosts query it
  static constexpr GUID iid = "8841D732-39F6-4FAA-8D3F-65D240DF6C8D"_guid;
};
struct IInterIndexClassifyArguments : ArgumentsInterface {
  static constexpr GUID iid = "F08DF1F7-39DC-47E3-88AB-67824CB750AC"_guid;
  ARGUMENT(IUnknown*, InterIndexRaster, .need = Need::Never,
           .help = u"A raster that numbers the segments of the whole image.")
  ARGUMENT_WITHOUT_ACCESSORS(
      std::int32_t, ComputeScores, .acceptsCatalogFields = false,
      .help =
          u"1 returns a band per class with the similarity of each pixel, instead of the class. Only for "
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
