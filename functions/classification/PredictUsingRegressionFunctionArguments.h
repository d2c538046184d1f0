// Arguments of the function that predicts with a trained regression.
#pragma once

#include "platform/pelmora/arguments/Definitions.h"

namespace tovi {

// The inputs come in two shapes: one raster in this first version of the interface, or a list in
// the second, which inherits all that is declared here.
struct IPredictUsingRegressionFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "0FF19632-8A94-4315-89F9-E1CB463FE9F1"_guid;
  ARGUMENT(IUnknown*, Raster, .need = Need::Never, .isIdle = true)
  ARGUMENT(String, RegressionDefinitionFile, .kind = ArgumentKind::File, .need = Need::Depends,
           .help = u"The trained regression, a file in JSON; RegressionDefinition may stand in its place.")
  ARGUMENT(IJSONObject*, RegressionDefinition, .resolves = false, .need = Need::Depends,
           .form = uR"({"FileVersion": 3, "Definitions": [{"NumberBands": 4, "Classifier": "RandomTrees"}]})",
           .help = u"The trained regression itself, in place of its file.")
};
struct IPredictUsingRegressionFunctionArguments2 : Interface<IPredictUsingRegressionFunctionArguments> {
  static constexpr GUID iid = "22BCE5C0-7D30-4040-A8F2-0CA0F90EFD7C"_guid;
  ARGUMENT(IUnknown*, Rasters, .kind = ArgumentKind::Rasters, .alias = u"Raster[]",
           .help = u"The rasters with the values that the regression was trained on, in the same order.")
};

// Names the file argument and the definition argument to DefinitionArguments, so that the base can
// treat both as two sources of one regression. What is overridden here just points the base at the
// right argument or sets the order of reading.
class PredictUsingRegressionFunctionArguments final
    : public DefinitionArguments<IPredictUsingRegressionFunctionArguments::RegressionDefinitionFile,
                                 IPredictUsingRegressionFunctionArguments::RegressionDefinition,
                                 IPredictUsingRegressionFunctionArguments2> {
 public:
  using DefinitionArguments::DefinitionArguments;

  // Also of a text that names its file.
  HRESULT get_RegressionDefinition(IJSONObject** out) override {
    return GetDefinition(RegressionDefinition.Value(*this), out);
  }
  HRESULT Load(IStream* stream) override { return LoadWithDefinition(stream); }
  // One raster is asked for only where there is no list.
  HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override {
    // Refused before Guard, so the lambda can use json without another test.
    if (!json) return E_INVALIDARG;
    return Guard([&]() -> HRESULT {
      Variant list, one;
      // The list can stand under its name or under its alias "Raster[]". The second lookup runs
      // just when the first finds nothing, and the value found serves only as a sign that a list
      // is there.
      const bool hasList = TryGet(json, Rasters.name, list) || TryGet(json, Rasters.alias, list);
      if (hasList) RETURN_IF_FAILED(UpdateFromJSON(Rasters.name, json, mapper));
      // With neither key present, Raster is still updated, so its own rules decide about the
      // absence. A document with the list alone skips this line, and one with both keys updates
      // both arguments.
      if (!hasList || TryGet(json, Raster.name, one)) RETURN_IF_FAILED(UpdateFromJSON(Raster.name, json, mapper));
      // The cached definition comes last, after both arguments that it belongs to. A failure
      // returns at once and leaves the arguments updated so far as they are.
      RETURN_IF_FAILED(UpdateFromJSON(RegressionDefinition.name, json, mapper));
      RETURN_IF_FAILED(UpdateFromJSON(RegressionDefinitionFile.name, json, mapper));
      return ReadCachedDefinition(json);
    });
  }
};

}  // namespace tovi
