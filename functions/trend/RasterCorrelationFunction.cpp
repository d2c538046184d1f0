// Correlates the series that each pixel has in two multidimensional rasters, at one lag or at several.
#include "functions/trend/RasterCorrelationFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/toolkit/binding/MainVariable.h"
#include "platform/toolkit/inputs/Series.h"

namespace tovi {
namespace {

using Args = FunctionArguments<IRasterCorrelationFunctionArguments>;

// Correlates, for each pixel, its series in one raster with its series in another. Bind opens both
// rasters, pairs their slices, settles the method and the lags, and derives the number of bands
// from their names. Read only uses what Bind has stored: it passes each pixel's two series to
// Correlate, which handles one lag or each lag itself and leaves the search for the largest
// coefficient to FindLargest. Both write their results in the order of BandNames, so these three
// methods must change together.
class RasterCorrelationFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  // One uses m_lag with its sign. The other two go through all lags from -m_lag to m_lag.
  enum class Lags { One, Largest, Each };

  HRESULT OpenSeries(const Binding& binding, const char16_t* name, Input& input) const;
  HRESULT PairSeries(Binding& binding);
  std::vector<String> BandNames() const;
  bool Correlate(Correlator& correlator, std::span<const double> first, std::span<const double> second,
                 std::span<double> results) const;
  bool FindLargest(Correlator& correlator, std::span<const double> first, std::span<const double> second,
                   std::span<double> results) const;

  Input m_first, m_second;
  // Element 0 belongs to m_first and element 1 to m_second; Read relies on this order.
  std::vector<SeriesAxis> m_pairedSeries;  // one of each raster
  toviCorrelationMethod m_method = toviPearson;
  Lags m_lags = Lags::One;
  // How many slices later the paired value of the second raster is. For several lags, the last one; -m_lag is then the
  // first.
  std::int32_t m_lag = 0;
  bool m_givesProbability = false;
  // Read refuses a block with another number of bands, since the results are written without
  // further checks.
  std::int32_t m_bandCount = 0;
};

HRESULT RasterCorrelationFunction::OpenSeries(const Binding& binding, const char16_t* name, Input& input) const {
  RETURN_IF_FAILED(binding.Open(name, input));
  if (!IsReal(input.PixelType())) return binding.Refuse(name, E_NOTIMPL);
  const bool isSeries = input.raster->SliceCount() > 1;
  return isSeries ? S_OK : binding.Refuse(name, E_INVALIDARG, u"The raster has no slices to correlate.");
}

// Pairs slices by date and variable, independent of their order in the files.
HRESULT RasterCorrelationFunction::PairSeries(Binding& binding) {
  RETURN_IF_FAILED(binding.ShareSlices({&m_first, &m_second}));
  MergeRules rules = binding.RulesOfSlices();
  // A slice that only one raster has cannot be correlated, so this overrides the rules of the
  // binding.
  rules.unionDimension = false;
  binding.WarnIfGiven(SliceRules::UnionDimension, u"a pair needs a slice of each raster.");
  String variable;
  m_pairedSeries = SharedSeriesOf({&m_first, &m_second}, rules, variable);
  // Bind takes the front element and Read takes two, so an empty list must not get past this
  // point.
  if (m_pairedSeries.empty()) return binding.Refuse(/*argument=*/nullptr, E_EMPTY_SELECTION);
  WarnOfOtherVariables(binding, m_first.raster->Slices()->cube, variable);
  return S_OK;
}

HRESULT RasterCorrelationFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(OpenSeries(binding, Args::Raster1, m_first));
  RETURN_IF_FAILED(OpenSeries(binding, Args::Raster2, m_second));
  RETURN_IF_FAILED(PairSeries(binding));
  m_method = Args::CorrelationMethod(binding);
  m_givesProbability = Args::ComputePValue(binding);
  // If both options are set, the bands for each lag win.
  if (Args::ComputeCrossCorrelation(binding)) m_lags = Lags::Each;
  else if (Args::ComputeMaxCorrelation(binding)) m_lags = Lags::Largest;

  constexpr std::int64_t fewestPairs = 2;
  m_lag = Args::Lag(binding);
  const std::int64_t pairs = static_cast<std::int64_t>(m_pairedSeries.front().Count());
  if (pairs < fewestPairs)
    return binding.Refuse(Args::Raster2, E_INVALIDARG, u"The rasters have only one slice in common.");
  // A shift by n slices loses n pairs, and at least two must remain: 10 shared slices allow lags
  // from -8 to 8. The comparison uses 64 bits because the smallest 32-bit number has no positive
  // counterpart.
  if (std::abs(std::int64_t{m_lag}) > pairs - fewestPairs) return binding.Refuse(Args::Lag, E_INVALIDARG);
  // The loops run from -m_lag to m_lag, and would not run at all with a negative value.
  if (m_lags != Lags::One) m_lag = std::abs(m_lag);

  const std::vector<String> names = BandNames();
  binding.NameBands(names);
  // A single coefficient without a p-value has no names, but still needs one band.
  m_bandCount = static_cast<std::int32_t>(std::max<std::size_t>(names.size(), 1));
  return binding.Describe(
      m_first, {.values = ResultValues::NewQuantity, .pixelType = rstF64, .bands = m_bandCount, .slices = nullptr});
}

// A single coefficient has no name.
std::vector<String> RasterCorrelationFunction::BandNames() const {
  std::vector<String> names;
  if (m_lags == Lags::Each) {
    // With a lag of 1 and p-values, this gives six bands: coefficient and p-value for -1, then for
    // 0, then for 1.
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
  if (out.Bands() != m_bandCount) return E_INVALIDARG;
  // The correlator has working memory that changes with each pixel. Each call of Read therefore
  // creates its own, and the lambda is mutable.
  const auto correlate = [this, correlator = Correlator(m_method)](std::span<const double> x, std::span<const double> y,
                                                                   std::span<double> results) mutable {
    return Correlate(correlator, x, y, results);
  };
  return MapSeries({{m_first, m_pairedSeries[0]}, {m_second, m_pairedSeries[1]}}, request, out,
                   Store::TruncateWrap.With(Store::NaN::Invalid), correlate);
}

bool RasterCorrelationFunction::Correlate(Correlator& correlator, std::span<const double> first,
                                          std::span<const double> second, std::span<double> results) const {
  if (m_lags == Lags::Largest) return FindLargest(correlator, first, second, results);
  auto next = results.begin();  // a band without a correlation becomes invalid as it is stored
  // For a single lag, start and end are equal, so the loop runs once, also for a negative lag.
  for (std::int32_t lag = m_lags == Lags::One ? m_lag : -m_lag; lag <= m_lag; ++lag) {
    // Gaps are removed anew for each lag, because a missing value meets another partner each time.
    // The pairs are used at once, as the next call of WithoutGaps invalidates them.
    const SeriesPairs pairs = correlator.WithoutGaps(PairsAtLag(first, second, lag));
    const Correlation correlation = correlator.Correlate(pairs);
    *next++ = correlation.coefficient;
    if (m_givesProbability) *next++ = correlator.Probability(correlation);
  }
  return true;
}

// The results are the largest correlation, its lag (the first of several equal ones), and its p-value.
bool RasterCorrelationFunction::FindLargest(Correlator& correlator, std::span<const double> first,
                                            std::span<const double> second, std::span<double> results) const {
  constexpr double none = -std::numeric_limits<double>::infinity();
  // Starts below -1, so that even a perfect negative correlation replaces it.
  Correlation largest{.coefficient = none};
  for (std::int32_t lag = -m_lag; lag <= m_lag; ++lag) {
    const SeriesPairs pairs = correlator.WithoutGaps(PairsAtLag(first, second, lag));
    const Correlation correlation = correlator.Correlate(pairs);
    // The negated comparison also skips NaN. Signs count: 0.1 beats -0.9. An equal coefficient
    // does not replace an earlier one.
    if (!(correlation.coefficient > largest.coefficient)) continue;
    largest = correlation;
    results[1] = lag;
  }
  // No lag had a coefficient, so results[1] has not been written either.
  if (largest.coefficient == none) return false;
  results[0] = largest.coefficient;
  if (m_givesProbability) results[2] = correlator.Probability(largest);
  return true;
}

constexpr FunctionClass about{
    .clsid = "2E91BC4C-15B1-4001-A0F1-B8E0A5347AF5"_guid,
    .name = u"RasterCorrelationFunction",
    .title = u"Multidimensional Raster Correlation",
    .description = u"Calculate pixel correlation of two input rasters",
    .help = u"Correlation of two time series of rasters, pixel by pixel.",
    .firstDocumentVersion = 10,
    .streamVersions = {{.sinceDocumentVersion = 4}},
};

const FunctionEntry<about, Args, RasterCorrelationFunction> entry({.clsid = "5610FA85-4254-447B-A142-F9108CC6D867"_guid,
                                                                   .supportsErrorInfo = false});

}  // namespace
}  // namespace tovi
