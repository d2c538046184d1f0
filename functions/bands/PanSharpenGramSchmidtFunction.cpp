// Sharpens up to four colour bands with a panchromatic band, using the Gram-Schmidt transform.
#include "functions/bands/Pansharpener.h"
#include "module/ObjectMap.h"

namespace tovi {
namespace {

// Names the two images and the optional weights of the function below, which hands binding and
// reading on to a Pansharpener. Weights is also written to: estimates made while reading are put
// back into it.
struct IPanSharpenGramSchmidtFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "88BCA949-23FB-432C-9375-F35C75EDC335"_guid;
  ARGUMENT(IUnknown*, MSImage,
           .help =
               u"The multispectral image, with three or four bands: red, green, blue and near infrared. They are "
               u"selected if it has more than four bands.")
  ARGUMENT(IUnknown*, PanImage,
           .help = u"The panchromatic image, with one band and smaller cells. The output has its cells.")
  ARGUMENT(
      IDoubleArray*, Weights,
      .help = u"The weight of each multispectral band in the panchromatic band. Default: the weights are estimated.")
};

using Args = PansharpeningArguments<IPanSharpenGramSchmidtFunctionArguments>;

// Holds no state but the sharpener. Bind prepares it and must come before Read, which leaves it
// unchanged.
class PanSharpenGramSchmidtFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    // Estimated weights are stored in the arguments, so that a saved chain always returns the same pixels.
    m_sharpener.onWeightsEstimated =
        [arguments = binding.Typed<IPanSharpenGramSchmidtFunctionArguments>()](const auto& weights) {
          static std::mutex mutex;  // several functions may be bound with the same arguments
          const std::lock_guard lock(mutex);
          arguments->put_Weights(MakeDoubleArray(weights));
        };
    // Images with too few bands are refused with E_NOTIMPL, a code that this function chooses for
    // itself.
    return m_sharpener.Bind(binding, toviPansharpeningGramSchmidt, /*codeForTooFewBands=*/E_NOTIMPL);
  }
  HRESULT Read(const Request& request, PixelBlock& out) const override { return m_sharpener.Read(request, out); }
  std::vector<ComPtr<Raster>> InputsNeedingStatistics() const override { return m_sharpener.InputsNeedingStatistics(); }

 private:
  Pansharpener m_sharpener;
};

// The output may have other values than its inputs, so a DataType property of theirs would not
// describe it.
constexpr const char16_t* inputPropertiesNotPassedOn[] = {c_name_DataType};

constexpr FunctionClass about{
    .clsid = "47775611-00DD-44DD-B771-A50932EBCD40"_guid,
    .name = u"PanSharpenGramSchmidtFunction",
    .title = u"PanSharpen GramSchmidt Function",
    .description =
        u"Enhances the spatial resolution of a multiband image by fusing it with a higher-resolution panchromatic "
        u"image.",
    .help = u"Pansharpening by the Gram-Schmidt method.",
    .firstDocumentVersion = 5,
    .streamVersions = {{.sinceDocumentVersion = 4}},
    .inputPropertiesNotPassedOn = inputPropertiesNotPassedOn,
    .isListedForUsers = false,
};

// Ties the description, the argument list and the implementation together. The clsid here is a
// different one from that in `about`, and neither can stand in for the other.
const FunctionEntry<about, Args, PanSharpenGramSchmidtFunction> entry(
    {.clsid = "767381FF-3ECC-4685-8997-4F2E0F523CEC"_guid, .supportsErrorInfo = false});

}  // namespace
}  // namespace tovi
