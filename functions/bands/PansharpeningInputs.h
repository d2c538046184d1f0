// Opens the images of both pan-sharpening functions. The output has the cells of PanImage and the bands of MSImage.
#pragma once

#include "platform/toolkit/arguments/TypedArguments.h"
#include "platform/toolkit/binding/RasterFunction.h"

namespace tovi {

// Settings of both pan-sharpening functions. They have no getters and setters.
struct PansharpeningSwitches : ArgumentsInterface {
  static constexpr bool onlyRastersAcceptCatalogFields = true;
  ARGUMENT_WITHOUT_ACCESSORS(bool, Resampling,
                             .help = u"Whether images with sensor models are aligned by their map coordinates.")
  ARGUMENT_WITHOUT_ACCESSORS(
      bool, AllowQuickOpen,
      .help = u"Whether each image with a sensor model keeps its own constant height, which opens it faster.")
  ARGUMENT_WITHOUT_ACCESSORS(
      bool, EnforceGlobal, .help = u"Whether weights and brightness are estimated from all pixels, not from a sample.")
};

// The base of both classes of arguments. Adds the settings above, and rejects null as Weights.
template <class Interface>
class PansharpeningArguments : public FunctionArguments<Interface> {
 public:
  using FunctionArguments<Interface>::FunctionArguments;

  static std::vector<ArgumentRow> AllRows() {
    std::vector<ArgumentRow> rows = FunctionArguments<Interface>::AllRows();
    rows.insert(rows.end(), {PansharpeningSwitches::Resampling, PansharpeningSwitches::AllowQuickOpen,
                             PansharpeningSwitches::EnforceGlobal});
    return rows;
  }
  HRESULT put_Weights(IDoubleArray* weights) override {
    return weights ? Interface::put_Weights(weights) : E_INVALIDARG;
  }
};

class PansharpeningInputs {
 public:
  Input pan, colour, infrared;  // infrared is optional

  // Opens "PanImage", "MSImage" and, for three bands, "InfraredImage". If there are more than four bands, uses red,
  // green, blue and near infrared, or else the first four. Returns `codeForTooFewBands` if there are too few.
  HRESULT Open(Binding& binding, HRESULT codeForTooFewBands);
  HRESULT Describe(Binding& binding);

  std::int32_t WeightedBands() const { return colour.BandCount() + infrared.BandCount(); }
  // Returns the request. If the host does not say which raster it reads, the panchromatic one takes its place.
  Request WithReader(const Request& request) const;
};

}  // namespace tovi
