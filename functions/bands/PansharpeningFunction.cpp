// Gives up to four colour bands the detail of a panchromatic one: by its difference from their weighted sum, by its
// ratio to that sum, or by the Gram-Schmidt transform.
#include <numeric>

#include "functions/bands/GramSchmidtReader.h"
#include "functions/bands/PansharpeningFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/pelmora/function/Maps.h"
#include "platform/vorlish/Names.h"

namespace tovi {
namespace {

using Args = PansharpeningFunctionArguments;

// One for each of three or four bands, with the sum 1. Given ones count when they are four and none is negative.
std::vector<double> ChooseWeights(const BasicFunctionArguments& arguments, std::size_t count) {
  const auto sum = [](const std::vector<double>& weights) {
    return std::accumulate(weights.begin(), weights.end(), 0.0);
  };
  std::vector<double> weights = Args::Weights(arguments);
  weights.resize(std::size(usualPanWeights), -1);
  if (!(std::ranges::min(weights) >= 0 && sum(weights) > 0 && std::isfinite(sum(weights))))
    weights.assign(std::begin(usualPanWeights), std::end(usualPanWeights));
  weights.resize(count);
  const toviPansharpeningType type = Args::PansharpeningType(arguments);
  if (type == toviPansharpeningAdditive || type == toviPansharpeningRatio || sum(weights) == 0)
    weights.assign(count, 1);
  const double total = sum(weights);
  for (double& weight : weights) weight /= total;
  return weights;
}

// The run's inputs are the weighted bands, of which the first ones are sharpened, and last the panchromatic one.
FOR_WIDE_VECTORS void Sharpen(const Run<double>& run, std::span<const double> weights, bool takesRatio) {
  const std::int64_t count = run.count;
  double detail[runLength] = {};
  std::int32_t input = 0;
  for (const double weight : weights) {
    const double* const band = run.In(input++);
    for (std::int64_t i = 0; i < count; ++i) detail[i] += weight * band[i];
  }
  const double* const pan = run.In(input);
  if (takesRatio) {
    for (std::int64_t i = 0; i < count; ++i) detail[i] = detail[i] == 0 ? 1 : pan[i] / detail[i];
  } else {
    for (std::int64_t i = 0; i < count; ++i) detail[i] = pan[i] - detail[i];
  }
  for (std::int32_t band = 0; band < run.outputs; ++band) {
    const double* const colour = run.In(band);
    double* const out = run.Out(band);
    for (std::int64_t i = 0; i < count; ++i) out[i] = takesRatio ? colour[i] * detail[i] : colour[i] + detail[i];
  }
}

class PansharpeningFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    const toviPansharpeningType type = Args::PansharpeningType(binding.arguments);
    RETURN_IF_FAILED(m_inputs.Open(binding, E_INVALIDARG));
    if (type == toviPansharpeningGramSchmidt) {
      RETURN_IF_FAILED(m_inputs.Describe(binding));
      return m_gramSchmidt.emplace().Bind(binding, m_inputs);
    }
    if (m_inputs.colour.BandCount() < PansharpeningInputs::mostBands)
      RETURN_IF_FAILED(
          binding.Open(Args::InfraredImage, m_inputs.infrared, {.isOptional = true, .onlyFirstBand = true}));
    RETURN_IF_FAILED(m_inputs.Describe(binding));
    for (const Input* input : {&m_inputs.colour, &m_inputs.infrared, &m_inputs.pan}) {
      if (!input->raster) continue;
      if (!IsReal(input->PixelType())) return binding.Refuse(input->argument, E_PIXEL_TYPE);
      m_operands.emplace_back(*input);
    }
    m_weights = ChooseWeights(binding.arguments,
                              m_inputs.colour.raster->view.bands.size() + (m_inputs.infrared.raster ? 1 : 0));
    m_takesRatio = type == toviPansharpeningRatio || type == toviPansharpeningWeightedRatio;
    if (type != toviPansharpeningWeightedRatio) m_largestCell = LargestCell(binding.arguments);
    return S_OK;
  }

  HRESULT Read(const Request& asked, PixelBlock& out) const override {
    if (m_gramSchmidt) return m_gramSchmidt->Read(asked, out);
    const Request request = m_inputs.WithReader(asked);
    if (m_largestCell > 0) {
      WKSEnvelope box;
      RETURN_IF_FAILED(m_inputs.Locate(request, out.Width(), out.Height(), box));
      constexpr double slack = 1 + 1e-6;  // for cells that are as large but for rounding
      if (std::min(box.Width() / out.Width(), box.Height() / out.Height()) > m_largestCell * slack)
        return m_inputs.colour.Read(request, out);
    }
    return MapRunsAcross(m_operands, request, out, m_inputs.colour.BandCount(),
                         Store::RoundClamp.Within(QueryMinMax(m_inputs.colour.PixelType())),
                         [this](const Run<double>& run) { Sharpen(run, m_weights, m_takesRatio); });
  }

  std::vector<ComPtr<Raster>> InputsNeedingStatistics() const override {
    if (!m_gramSchmidt) return {};
    return {m_inputs.colour.raster, m_inputs.pan.raster};
  }

 private:
  // Images with equal cells are fused at every scale: what they give is colour, not detail.
  double LargestCell(const BasicFunctionArguments& arguments) const {
    const Grid &pan = m_inputs.pan.raster->view.grid, &colour = m_inputs.colour.raster->view.grid;
    if (std::abs(1 - pan.CellWidth() / colour.CellWidth()) < 0.01 &&
        std::abs(1 - pan.CellHeight() / colour.CellHeight()) < 0.01)
      return 0;
    return Args::MaximumPansharpeningCellsize.IfGiven(arguments).value_or(
        std::min(colour.CellWidth(), colour.CellHeight()));
  }

  PansharpeningInputs m_inputs;
  std::optional<GramSchmidtReader> m_gramSchmidt;
  std::vector<Operand> m_operands;
  std::vector<double> m_weights;
  bool m_takesRatio = false;
  double m_largestCell = 0;  // that is sharpened; 0 for all
};

// The values are no longer those that the sensor measured.
constexpr const char16_t* withheld[] = {c_name_DataType,        c_name_RadianceGain,    c_name_RadianceBias,
                                        c_name_SolarIrradiance, c_name_ReflectanceGain, c_name_ReflectanceBias};

constexpr FunctionClass about{
    .clsid = "B54E8861-FCF0-4642-908A-360E1BF5EA79"_guid,
    .name = u"PansharpeningFunction",
    .title = u"Pansharpening Function",
    .description =
        u"Enhances the spatial resolution of a multiband image by fusing it with a higher-resolution panchromatic "
        u"image.",
    .make = MakeFunction<PansharpeningFunction>,
    .arguments = IPansharpeningFunctionArguments2::iid,
    .withheld = withheld,
    .processingCost = 2,
};

const FunctionEntry<about, Args> entry({.clsid = "09BF8DB7-1A82-4AD2-A366-AEE762487F75"_guid,
                                        .namesErrorSource = false});

}  // namespace
}  // namespace tovi
