// Computes offset1 + matrix · (bands + offset0) for each pixel, using only the bands that are valid there.
#include "functions/bands/LinearPixelTransformFunctionArguments.h"
#include "functions/bands/Validity.h"
#include "functions/bands/WeightedSum.h"
#include "module/ObjectMap.h"
#include "platform/toolkit/binding/BandDescriptions.h"
#include "platform/toolkit/binding/BandNumbers.h"

namespace tovi {
namespace {

class Args final : public FunctionArguments<ILinearPixelTransformFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;
  HRESULT Serialize(IXMLSerializeData* data) override {
    return data ? FunctionArguments::Serialize(data) : E_INVALIDARG;
  }
};

constexpr float noData = -9999;  // of the output; also treated as NoData in the input

// Values are rounded to single precision. NoData gives a term of 0, and does not increase the pixel's count of values.
ALSO_FOR_AVX2 void MakeTerms(const double* __restrict values, double offset, double* __restrict terms,
                             double* __restrict valueCounts, std::int64_t count) {
  for (std::int64_t i = 0; i < count; ++i) {
    const double value = static_cast<float>(values[i]);
    const bool isValue = (value != noData) & (std::fabs(value) <= std::numeric_limits<float>::max());
    terms[i] = isValue ? value + offset : 0;
    valueCounts[i] += isValue ? 1.0 : 0.0;
  }
}

class LinearPixelTransformFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
    const std::int32_t width = Args::MatrixWidth(binding), height = Args::MatrixHeight(binding);
    if (width < 1 || width != m_input.BandCount())
      return binding.Refuse(Args::MatrixWidth, E_INVALIDARG,
                            FormatString(u"It must be %d, the number of the raster's bands.", m_input.BandCount()));
    if (height < 1) return binding.Refuse(Args::MatrixHeight, E_INVALIDARG);
    m_matrix = Args::Matrix(binding);
    if (const std::int64_t needed = std::int64_t{width} * height; std::ssize(m_matrix) != needed)
      return binding.Refuse(Args::Matrix, E_INVALIDARG,
                            FormatString(u"It needs %d numbers, not %d.", needed, m_matrix.size()));
    m_inputOffsets = Args::OffsetVector0(binding);
    m_outputOffsets = Args::OffsetVector1(binding);
    RETURN_IF_FAILED(SpreadOverBands(binding, Args::OffsetVector0, width, m_inputOffsets));
    RETURN_IF_FAILED(SpreadOverBands(binding, Args::OffsetVector1, height, m_outputOffsets));
    m_inputOffsets.resize(static_cast<std::size_t>(width));
    m_outputOffsets.resize(static_cast<std::size_t>(height));

    return binding.Describe(
        m_input, {.values = ResultValues::NewQuantity, .pixelType = rstF32, .bands = height, .noData = noData});
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    if (out.Bands() != std::ssize(m_outputOffsets)) return E_INVALIDARG;
    if (m_input.PixelType() < rstU8 || out.Type() < rstU8) return E_NOTIMPL;  // U1, U2 and U4
    RETURN_IF_FAILED(MapRunsAcrossBands(InvalidAsNaN(m_input), request, out, out.Bands(), Store::RoundClamp,
                                        [this](const Run<double>& run) { Transform(run); }));
    FillInvalid(out, noData);
    return S_OK;
  }

 private:
  void Transform(const Run<double>& run) const {
    double terms[pixelsPerRun], valueCounts[pixelsPerRun];
    std::fill_n(valueCounts, run.count, 0.0);
    for (std::int32_t output = 0; output < run.outputs; ++output)
      std::fill_n(run.Out(output), run.count, m_outputOffsets[static_cast<std::size_t>(output)]);
    for (std::int32_t input = 0; input < run.inputs; ++input) {
      MakeTerms(run.In(input), m_inputOffsets[static_cast<std::size_t>(input)], terms, valueCounts, run.count);
      for (std::int32_t output = 0; output < run.outputs; ++output) {
        const double weight = m_matrix[static_cast<std::size_t>(std::int64_t{output} * run.inputs + input)];
        AddProducts(terms, weight, run.Out(output), run.count);
      }
    }
    BitMask mask = run.mask;  // a view of the block's mask
    for (std::int64_t i = 0; i < run.count; ++i)
      if (valueCounts[i] == 0) mask.SetInvalid(run.first + i);
  }

  Input m_input;
  std::vector<double> m_inputOffsets, m_outputOffsets, m_matrix;
};

constexpr FunctionClass about{
    .clsid = "E178CA25-BB8D-43D9-8710-6828B0455706"_guid,
    .name = u"LinearPixelTransformFunction",
    .description = u"Linear Pixel Transform Function",
    .help = u"Multiplies the bands of each pixel by a matrix, and adds offsets.",
    .firstDocumentVersion = 11,
    .inputPropertiesNotPassedOn = bandDescriptions,
    .isListedForUsers = false,
};

const FunctionEntry<about, Args, LinearPixelTransformFunction> entry(
    {.clsid = "5D62B593-A614-4106-9B75-E1B21D5E4E38"_guid});

}  // namespace
}  // namespace tovi
