// Arguments of the function that classifies pixels and segments.
#pragma once

#include "platform/pelmora/function/Definitions.h"

namespace tovi {

struct IClassifyFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "E5DA8515-3ACF-4C21-98F8-69A175CD1F41"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(String, ClassifierDefinitionFile, .kind = ArgumentKind::File)
  ARGUMENT(IJSONObject*, ClassifierDefinition, .resolves = false)     // or the path of its file
  ARGUMENT(IUnknown*, Raster2)                                        // more bands; for segments the image below them
  ARGUMENT(std::int32_t, AddedFrameWidth, .fallback = 256, .low = 0)  // pixels around a block where segments may go on
  // What the detectors of targets know, one after the other: for each class its bands, and of the background each band.
  ARGUMENT(IDoubleArray*, BandWeights, .resolves = false)
  ARGUMENT(ILongArray*, BandIsValid, .resolves = false)  // above 0: the band counts
  ARGUMENT(IDoubleArray*, BackgroundCovariance, .resolves = false)
  ARGUMENT(IDoubleArray*, BackgroundMean, .resolves = false)
};
struct IClassifyFunctionArguments2 : Interface<IClassifyFunctionArguments> {
  static constexpr GUID iid = "8841D732-39F6-4FAA-8D3F-65D240DF6C8D"_guid;
};
struct IInterIndexClassifyArguments : ArgumentsInterface {
  static constexpr GUID iid = "F08DF1F7-39DC-47E3-88AB-67824CB750AC"_guid;
  ARGUMENT(IUnknown*, InterIndexRaster)  // gives each segment a number that holds in all blocks
  // 1: spectral classifiers give the likeness to each class instead of the class.
  ARGUMENT_ROW(std::int32_t, ComputeScores, .resolves = false)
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
