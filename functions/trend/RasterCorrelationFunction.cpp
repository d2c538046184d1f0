// Correlates the series that each pixel has in two multidimensional rasters, at one lag or at several.
#include "functions/trend/RasterCorrelationFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/pelmora/function/RasterFunction.h"
#include "platform/pelmora/function/Series.h"

namespace tovi {
namespace {

using Args = FunctionArguments<IRasterCorrelationFunctionArguments>;

class RasterCorrelationFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  enum class Lags { One, Largest, Each };

  HRESULT OpenSeries(const Binding& binding, const char16_t* name, Input& input, std::int64_t& shortest) const;
  std::vector<String> BandNames() const;
  bool Correlate(Correlator& correlator, std::span<const double> first, std::span<const double> second,
                 std::span<double> results) const;
  bool FindLargest(Correlator& correlator, std::span<const double> first, std::span<const double> second,
                   std::span<double> results) const;

  Input m_first, m_second;
  toviCorrelationMethod m_method = toviPearson;
  Lags m_lags = Lags::One;
  std::int32_t m_lag = 0;  // of several the last; the first is -m_lag
  bool m_givesProbability = false;
  std::int32_t m_bands = 0;
};

// Values of different variables make no series: the first one that has slices is taken.
void ChooseVariable(Raster& raster) {
  const ComPtr<MultidimensionalInfo> slices = raster.Slices();
  if (!slices || slices->cube.variables.size() < 2) return;
  const auto first = std::ranges::find_if(slices->cube.variables,
                                          [](const CubeVariable& variable) { return variable.SliceCount() > 0; });
  if (first != slices->cube.variables.end())
    raster.view.slices = Resolve(slices->cube, {.entries = {{.variable = first->name}}});
}

HRESULT RasterCorrelationFunction::OpenSeries(const Binding& binding, const char16_t* name, Input& input,
                                              std::int64_t& shortest) const {
  RETURN_IF_FAILED(binding.Open(name, input));
  if (!IsReal(input.PixelType())) return binding.Refuse(name, E_NOTIMPL);
  ChooseVariable(*input.raster);
  const std::int64_t length = input.raster->SliceCount();
  if (length < 2) return binding.Refuse(name, E_INVALIDARG, u"The raster has no series of slices.");
  shortest = std::min(shortest, length);
  return S_OK;
}

HRESULT RasterCorrelationFunction::Bind(Binding& binding) {
  const BasicFunctionArguments& arguments = binding.arguments;
  std::int64_t shortest = std::numeric_limits<std::int64_t>::max();
  RETURN_IF_FAILED(OpenSeries(binding, Args::Raster1, m_first, shortest));
  RETURN_IF_FAILED(OpenSeries(binding, Args::Raster2, m_second, shortest));
  m_method = Args::CorrelationMethod(arguments);
  m_givesProbability = Args::ComputePValue(arguments);
  if (Args::ComputeCrossCorrelation(arguments)) m_lags = Lags::Each;
  else if (Args::ComputeMaxCorrelation(arguments)) m_lags = Lags::Largest;

  constexpr std::int64_t fewestPairs = 2;
  m_lag = Args::Lag(arguments);
  if (std::abs(std::int64_t{m_lag}) > shortest - fewestPairs) return binding.Refuse(Args::Lag, E_INVALIDARG);
  if (m_lags != Lags::One) m_lag = std::abs(m_lag);

  const std::vector<String> names = BandNames();
  binding.NameBands(names);
  m_bands = static_cast<std::int32_t>(std::max<std::size_t>(names.size(), 1));
  return binding.Describe(m_first,
                          {.numbers = Numbers::Measured, .pixelType = rstF64, .bands = m_bands, .slices = nullptr});
}

// A lone coefficient has no name.
std::vector<String> RasterCorrelationFunction::BandNames() const {
  std::vector<String> names;
  if (m_lags == Lags::Each) {
    for (std::int32_t lag = -m_lag; lag <= m_lag; ++lag) {
      names.push_back(FormatString(u"CorrelationLag%d", lag));
      if (m_givesProbability) names.push_back(FormatString(u"pValueLag%d", lag));
    }
    return names;
  }
  if (m_lags == Lags::Largest) names = {u"MaxCorrelation", u"MaxLag"};
  else if (m_givesProbability) names = {u"Correlation"};
  if (m_givesProbability) names.emplace_back(u"pValue");
  return names;
}

HRESULT RasterCorrelationFunction::Read(const Request& request, PixelBlock& out) const {
  if (out.Bands() != m_bands) return E_INVALIDARG;
  const SeriesAxis first = AllSlicesOf(m_first), second = AllSlicesOf(m_second);
  const auto correlate = [this, correlator = Correlator(m_method)](std::span<const double> x, std::span<const double> y,
                                                                   std::span<double> results) mutable {
    return Correlate(correlator, x, y, results);
  };
  return MapSeries({{m_first, first}, {m_second, second}}, request, out, Store::TruncateWrap.With(Store::NaN::Invalid),
                   correlate);
}

// One missing value leaves the pixel without a result.
bool RasterCorrelationFunction::Correlate(Correlator& correlator, std::span<const double> first,
                                          std::span<const double> second, std::span<double> results) const {
  const auto isMissing = [](double value) { return value != value; };
  if (std::ranges::any_of(first, isMissing) || std::ranges::any_of(second, isMissing)) return false;
  if (m_lags == Lags::Largest) return FindLargest(correlator, first, second, results);
  auto next = results.begin();  // a band without a correlation becomes invalid as it is stored
  for (std::int32_t lag = m_lags == Lags::One ? m_lag : -m_lag; lag <= m_lag; ++lag) {
    const SeriesPairs pairs = PairsAtLag(first, second, lag);
    const double coefficient = correlator.Coefficient(pairs);
    *next++ = coefficient;
    if (m_givesProbability) *next++ = correlator.Probability(coefficient, pairs.Count());
  }
  return true;
}

// Of equal ones the earliest.
bool RasterCorrelationFunction::FindLargest(Correlator& correlator, std::span<const double> first,
                                            std::span<const double> second, std::span<double> results) const {
  constexpr double none = -std::numeric_limits<double>::infinity();
  double largest = none;
  std::size_t pairsOfLargest = 0;
  for (std::int32_t lag = -m_lag; lag <= m_lag; ++lag) {
    const SeriesPairs pairs = PairsAtLag(first, second, lag);
    const double coefficient = correlator.Coefficient(pairs);
    if (!(coefficient > largest)) continue;
    largest = coefficient;
    pairsOfLargest = pairs.Count();
    results[1] = lag;
  }
  if (largest == none) return false;
  results[0] = largest;
  if (m_givesProbability) results[2] = correlator.Probability(largest, pairsOfLargest);
  return true;
}

constexpr FunctionClass about{
    .clsid = "2E91BC4C-15B1-4001-A0F1-B8E0A5347AF5"_guid,
    .name = u"RasterCorrelationFunction",
    .title = u"Multidimensional Raster Correlation",
    .description = u"Calculate pixel correlation of two input rasters",
    .help = u"Correlation of two series of rasters, pixel by pixel.",
    .make = MakeFunction<RasterCorrelationFunction>,
    .arguments = IRasterCorrelationFunctionArguments::iid,
    .documentVersion = 10,
    .streamVersions = {{4, 1}},
};

const FunctionEntry<about, Args> entry({.clsid = "5610FA85-4254-447B-A142-F9108CC6D867"_guid,
                                        .namesErrorSource = false});

}  // namespace
}  // namespace tovi
