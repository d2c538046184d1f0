// Mixes the bands of an image by a matrix, for instance to turn infrared bands into natural-looking colours.
#include "module/ObjectMap.h"
#include "platform/toolkit/binding/BandDescriptions.h"
#include "platform/toolkit/binding/WholeNumbers.h"
#include "platform/toolkit/kernels/BandMatching.h"
#include "platform/toolkit/loops/Maps.h"

namespace tovi {
namespace {

struct ISpectralConversionFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "28B79FD7-9AB2-45C5-97D5-02E2A1EED116"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(IDoubleArray*, ConversionMatrix, .need = Need::Always,
           .help = u"A square matrix, row by row. Each row has the weights of all input bands for one output band.")
};
struct ISpectralConversionFunctionArguments2 : Interface<ISpectralConversionFunctionArguments> {
  static constexpr GUID iid = "071550CE-88C6-4510-86F2-B074139DECC1"_guid;
  ARGUMENT(bool, IsPseudoColorOutput, .acceptsCatalogFields = false, .codeIfAbsent = S_OK,
           .help = u"Whether up to three bands of the output are named pseudo red, green and blue.")
};

using Args = FunctionArguments<ISpectralConversionFunctionArguments2>;

struct PseudoBand {
  const char16_t* name;
  double shortest, longest;  // wavelengths in nanometres
};
constexpr PseudoBand pseudoBands[] = {{u"PseudoRed", 620, 670}, {u"PseudoGreen", 510, 580}, {u"PseudoBlue", 460, 500}};

class SpectralConversionFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
    m_matrix = Args::ConversionMatrix(binding);
    const auto bands = static_cast<std::size_t>(m_input.BandCount());
    if (m_matrix.empty() || m_matrix.size() != bands * bands)
      return binding.Refuse(Args::ConversionMatrix, E_INVALIDARG,
                            u"The matrix needs a row and a column for each band of the raster.");
    if (Args::IsPseudoColorOutput(binding) && bands <= std::size(pseudoBands)) {
      binding.PassBandProperties(m_input, std::vector<std::int32_t>(bands, -1));  // -1: no band of the input
      for (std::size_t i = 0; i < bands; ++i) {
        const auto band = static_cast<std::int32_t>(i);
        binding.State(band, &BandFacts::name, pseudoBands[i].name);
        binding.State(band, &BandFacts::wavelengthMin, pseudoBands[i].shortest);
        binding.State(band, &BandFacts::wavelengthMax, pseudoBands[i].longest);
      }
    }
    const auto isFraction = [](double weight) { return weight != std::floor(weight); };
    const bool givesFractions = std::ranges::any_of(m_matrix, isFraction) && !IsImage(*m_input.raster);
    RETURN_IF_FAILED(
        binding.Describe(m_input, {.values = ResultValues::NewQuantity, .givesFractions = givesFractions}));
    PixelRange range{};
    for (std::size_t row = 0; row < bands; ++row) {
      const PixelRange sums = RangeOfSums(std::span(m_matrix).subspan(row * bands, bands), m_input.PixelType());
      range = {std::min(range.low, sums.low), std::max(range.high, sums.high)};
    }
    WarnOfClippedResults(binding, range);
    return S_OK;
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    if (out.Bands() != m_input.BandCount()) {
      out.Clear();
      return S_FALSE;
    }
    return MapRunsAcrossBands(m_input, request, out, out.Bands(), Store::RoundClamp, [this](const Run<double>& run) {
      const double* weight = m_matrix.data();
      for (std::int32_t k = 0; k < run.outputs; ++k) {
        double* const sums = run.Out(k);
        std::fill_n(sums, run.count, 0.0);
        for (std::int32_t band = 0; band < run.inputs; ++band, ++weight) {
          const double* const values = run.In(band);
          for (std::int64_t i = 0; i < run.count; ++i) sums[i] += values[i] * *weight;
        }
      }
    });
  }

 private:
  Input m_input;
  std::vector<double> m_matrix;
};

constexpr auto inputPropertiesNotPassedOn =
    BandDescriptionsAnd(c_name_DataType, c_name_RadianceGain, c_name_RadianceBias, c_name_SolarIrradiance,
                        c_name_ReflectanceGain, c_name_ReflectanceBias);

constexpr FunctionClass about{
    .clsid = "35EEAD6E-D973-41AC-837D-F16F6023E256"_guid,
    .name = u"SpectralConversionFunction",
    .description =
        u"Applies a matrix to a multiband image to affect the spectral values of the output. This can be used "
        u"to convert a false color image to a pseudo color image.",
    .help = u"Multiplies bands by a matrix, for example to get natural colours.",
    .arguments = ISpectralConversionFunctionArguments::iid,
    .inputPropertiesNotPassedOn = inputPropertiesNotPassedOn,
};

const FunctionEntry<about, Args, SpectralConversionFunction> entry(
    {.clsid = "F5E78815-251E-4008-9C5B-F63ABDB3799E"_guid});

}  // namespace
}  // namespace tovi
