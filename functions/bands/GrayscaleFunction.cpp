// Returns the weighted sum of the input's bands. NoData in a band with the weight 0 has no effect.
#include <numeric>

#include "functions/bands/WeightedSum.h"
#include "module/ObjectMap.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/binding/AssumedBands.h"
#include "platform/toolkit/binding/BandDescriptions.h"

namespace tovi {
namespace {

struct IGrayscaleFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "8CE85547-6AD1-4748-BC50-446FE423AEA3"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"An image with several bands.")
  ARGUMENT(IDoubleArray*, ConversionParameters,
           .help = u"The weight of each band, in any scale. Default: red, green and blue as the eye perceives them.")
};

using Args = FunctionArguments<IGrayscaleFunctionArguments>;

constexpr double luma[] = {0.299, 0.587, 0.114};  // weights of red, green and blue (ITU-R BT.601)

// Returns one weight for each band. If no weights are given, the red, green and blue bands get the luma weights. If too
// few are given, the first three bands keep the luma weights in this order, and further bands get 0.
HRESULT WeightsOf(const Binding& binding, const Input& image, std::vector<double>& weights) {
  weights.assign(std::begin(luma), std::end(luma));
  weights.resize(static_cast<std::size_t>(image.BandCount()));
  const Variant value = Args::ConversionParameters.Value(binding);
  const std::vector<double> given = NumbersOf(value);
  if (given.empty() && !ObjectOf<IDoubleArray>(value)) {
    UsualBands usual{
        {c_band_Red, c_band_Green, c_band_Blue}, {0, 1, 2}, u"Set the weight of each band with ConversionParameters."};
    usual.spectralBands.resize(std::min(usual.spectralBands.size(), weights.size()));  // the image may have one band
    std::vector<std::int32_t> colours;
    RETURN_IF_FAILED(FindSpectralBands(binding, image, usual, colours));
    std::ranges::fill(weights, 0.0);
    for (std::size_t i = 0; i < colours.size(); ++i) weights[static_cast<std::size_t>(colours[i])] += luma[i];
    return S_OK;
  }

  binding.WarnOfCount(Args::ConversionParameters, given.size(), weights.size());
  std::copy_n(given.begin(), std::min(given.size(), weights.size()), weights.begin());
  const double sum = std::accumulate(weights.begin(), weights.end(), 0.0);
  if (sum == 0 || !std::isfinite(sum))
    return binding.Refuse(Args::ConversionParameters, E_INVALIDARG, u"The weights cannot be scaled to the sum 1.");
  for (double& weight : weights) weight /= sum;
  return S_OK;
}

class GrayscaleFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
    RETURN_IF_FAILED(binding.Describe(m_input, {.values = ResultValues::NewQuantity, .bands = 1}));
    binding.ForgetKeyProperty(c_name_DataType);  // the kind of image, not the pixel type

    std::vector<double> weights;
    RETURN_IF_FAILED(WeightsOf(binding, m_input, weights));
    std::vector<std::int32_t> weighted;
    for (std::size_t band = 0; band < weights.size(); ++band) {
      if (weights[band] == 0) continue;
      weighted.push_back(static_cast<std::int32_t>(band));
      m_weights.push_back(weights[band]);
    }
    m_input.raster = m_input.raster->WithBands(weighted);
    return S_OK;
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    if (out.Type() == rstS8 || !IsReal(out.Type())) return E_FAIL;
    if (m_input.PixelType() == rstS8)
      return ChainError(E_NOTIMPL, {}, m_input.argument, RasterErrorMessage(E_PIXEL_TYPE));
    return MapRunsAcrossBands(m_input, request, out, /*outputs=*/1, Store::RoundClamp, [this](const Run<double>& run) {
      WeightedSum(run, /*firstInput=*/0, m_weights, run.Out());
    });
  }

 private:
  Input m_input;  // the bands with a weight other than 0
  std::vector<double> m_weights;
};

constexpr FunctionClass about{
    .clsid = "060CC78F-D651-4DF3-AA47-95E1D0D1D311"_guid,
    .name = u"GrayscaleFunction",
    .description = u"Converts a multiband raster into a grayscale raster.",
    .help = u"Converts the bands of an image to one grey band.",
    .inputPropertiesNotPassedOn = bandDescriptions,
};

const FunctionEntry<about, Args, GrayscaleFunction> entry({.clsid = "CD0E53BF-6D15-48B6-A7C4-3971365813AA"_guid});

}  // namespace
}  // namespace tovi
