// Fits a trend to the series of each pixel along a dimension, or tests whether there is one.
#include "functions/trend/MannKendall.h"
#include "functions/trend/StoreTrend.h"
#include "functions/trend/TrendAnalysisFunctionArguments.h"
#include "functions/trend/TrendModel.h"
#include "module/ObjectMap.h"
#include "platform/host/geometry/Units.h"
#include "platform/host/multidimensional/Aggregation.h"
#include "platform/toolkit/binding/BandDescriptions.h"
#include "platform/toolkit/numerics/Probabilities.h"

namespace tovi {
namespace {

using Args = TrendAnalysisFunctionArguments;

// Computes for each pixel either the coefficients of a fitted trend or the statistics of a
// Mann-Kendall test. Bind reads the model, chooses the dimension, converts the cycle, checks that
// the slices suffice, and finally finds the seasons; each step needs what earlier ones have stored
// in the members. Read then leaves them unchanged: fitted models go to TrendModel in runs of
// pixels, while tests go to TestSeries, which feeds a MannKendallTest season by season. The bands
// are identified only by their order, so BandNames, StateUnits and the writers of results must
// agree on it.
void PutTestResults(MannKendallTest& test, std::span<double> results) {
  const auto [score, variance] = test.Score();
  // Five rising values have the score 10 and the variance 5 * 4 * 15 / 18 = 16.67, so z is (10 -
  // 1) / 4.08 = 2.2. If all values are equal, z is 0.
  const double z = test.Score().Z();
  // MedianSlope needs at least one pair; the caller has checked this.
  std::ranges::copy(std::initializer_list<double>{test.MedianSlope(), BothTailsOfNormal(z), score, variance, z},
                    results.begin());  // in the order of BandNames
}

// Decides whether a season takes part in the test when gaps are not ignored.
bool HasAllValues(std::span<const double> series) {
  return std::ranges::none_of(series, [](double value) { return std::isnan(value); });
}

// Returns whether the values are just 0, 1, 2 and so on, as for files that do not state the values of their slices.
bool AreOnlyNumbered(const CubeDimension& dimension) {
  // Counts along with the values, which all_of visits in order until one differs. Values 0, 1, 2
  // match; 1, 2, 3 already fail at the first.
  double next = 0;
  return !dimension.IsTime() && dimension.properties.Text(c_name_MdInfo_Dimension_Unit).empty() &&
         std::ranges::all_of(dimension.values, [&](const DimensionValue& value) { return value.start == next++; });
}

class TrendAnalysisFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  using Seasons = std::map<std::int32_t, std::vector<std::size_t>>;

  HRESULT ReadModel(const Binding& binding);
  HRESULT ReadCycle(const Binding& binding, const CubeInfo& cube);
  HRESULT CheckModel(const Binding& binding, const CubeInfo& cube) const;
  HRESULT ChooseDimension(const Binding& binding, const CubeInfo& cube);
  HRESULT ChooseSeasons(const Binding& binding, const CubeInfo& cube, const CubeInfo& aggregated);
  Seasons SeasonsOf(std::span<const double> positions) const;
  std::vector<String> BandNames() const;
  void StateUnits(Binding& binding, const CubeInfo& cube) const;
  HRESULT TestSeries(const SeriesAxis& axis, const Request& request, PixelBlock& out, const Store& rule) const;

  Input m_input;
  TrendParameters m_parameters;
  // The range of the pixel type is not set here, as it is known only in Read.
  TrendFitOptions m_options;
  std::int32_t m_bandCount = 0;
  toviTimeUnits m_seasonUnit = toviTimeUnknown;  // unknown if the test is not seasonal
  // Set only for the seasonal test. SeasonsOf needs it to assign times to seasons.
  SourceTime m_calendar;
};

HRESULT TrendAnalysisFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
  if (!IsReal(m_input.PixelType())) return binding.Refuse(Args::Raster, E_NOTIMPL);
  RETURN_IF_FAILED(ReadModel(binding));
  const ComPtr<MultidimensionalInfo> slices = m_input.raster->Slices();
  // Later steps take the first variable without asking, so a cube without slices must be refused
  // here.
  if (!slices || slices->cube.SliceCount() == 0)
    return binding.Refuse(Args::Raster, E_INVALIDARG, u"The raster needs slices along a dimension.");
  // The dimension must be known before the cycle can be converted to its unit, and the converted
  // cycle before the model can be checked.
  RETURN_IF_FAILED(ChooseDimension(binding, slices->cube));
  RETURN_IF_FAILED(ReadCycle(binding, slices->cube));
  RETURN_IF_FAILED(CheckModel(binding, slices->cube));
  CubeInfo output;
  // The aggregated cube describes the output. ChooseSeasons also takes the time span of each
  // variable from it.
  RETURN_IF_FAILED(
      binding.Check(Args::DimensionName, Aggregate(slices->cube, {.dimension = m_parameters.dimension}, output)));
  RETURN_IF_FAILED(ChooseSeasons(binding, slices->cube, output));

  const std::vector<String> names = BandNames();
  m_bandCount = static_cast<std::int32_t>(names.size());
  binding.NameBands(names);
  // Stores the parameters only now, when the dimension has its final spelling and the cycle its
  // final unit.
  binding.DefineKeyProperty(c_name_TrendParameters, m_parameters.ToProperty());
  // This empties `output`, so ChooseSeasons must have read it before.
  const auto described = Make<MultidimensionalInfo>(std::move(output));
  RETURN_IF_FAILED(binding.Describe(
      m_input, {.values = ResultValues::NewQuantity, .pixelType = rstF64, .bands = m_bandCount, .slices = described}));
  for (CubeVariable& variable : described->cube.variables) {
    variable.properties.Put(u"description",
                            Variant(FormatString(u"Trend for %s along %s", variable.name, m_parameters.dimension)));
    const CubeVariable* const source = slices->cube.Find(variable.name);
    // Keeps the unit of the analysed values apart, since the bands have units of their own, or
    // none.
    if (const String unit = source ? source->properties.Text(c_name_MdInfo_Variable_Unit) : String(); !unit.empty())
      variable.properties.Put(c_name_SeriesUnits, Variant(unit));
  }
  StateUnits(binding, slices->cube);
  return S_OK;
}

// States the units of the coefficients and of the error, if all variables have the same unit. Along time, a fitted
// slope is per day.
void TrendAnalysisFunction::StateUnits(Binding& binding, const CubeInfo& cube) const {
  const auto unitOf = [](const CubeVariable& variable) {
    return variable.properties.Text(c_name_MdInfo_Variable_Unit);
  };
  const CubeVariable& first = cube.variables.front();
  const String unit = unitOf(first);
  // A band has one unit for all variables, so differing or absent units leave it unstated.
  if (unit.empty() || std::ranges::count(cube.variables, unit, unitOf) != std::ssize(cube.variables)) return;
  // Find cannot return null here: ChooseDimension has refused cubes in which a variable lacks the
  // dimension.
  const bool isFit = IsFittedModel(m_parameters.regressionType),
             isAlongTime = first.Find(m_parameters.dimension)->IsTime();
  // The error directly follows the coefficients, and has the unit of the values. R2 and p-values
  // have none. Of the test's bands, only the slope has one.
  const std::int32_t bandsWithUnit = isFit ? m_parameters.CoefficientCount() + (m_options.givesRMSE ? 1 : 0) : 1;
  std::int32_t constant = isFit ? 1 : 0;  // the band of the constant term
  // Polynomials begin with the highest power, so the constant term comes last, at the band with
  // the number of the order.
  if (m_parameters.regressionType == toviTrendPolynomial) constant = m_parameters.order;
  for (std::int32_t band = 0; band < bandsWithUnit; ++band) {
    // For order 2 and the unit mm, the powers are 2, 1 and 0, which gives mm d-2, mm d-1 and mm.
    // The error in band 3 would get -1, and is raised to 0. So are the waves of a harmonic trend,
    // which follow its constant term.
    const std::int32_t power = std::max(constant - band, 0);
    // An amplitude or error of 5 degrees Celsius is 9 degrees Fahrenheit, whereas a temperature of
    // 5 is 41. Such bands therefore state no unit if it is one of temperature. Sen's slope counts
    // as a difference too, as it is per element and not per day.
    const bool isDifference = power == 0 && !(isFit && band == constant);  // must not be converted like a temperature
    if ((power > 0 && !isAlongTime) || (isDifference && IsTemperature(ReadUnit(unit).code))) continue;
    binding.State(band, &BandFacts::unit, power > 0 ? unit + FormatString(u" d-%d", power) : unit);
  }
}

HRESULT TrendAnalysisFunction::ReadModel(const Binding& binding) {
  const TrendRegressionType type = Args::RegressionType(binding);
  // Rejects numbers outside the enumeration, as the later code only distinguishes known types.
  if (type < toviTrendLinear || type > toviTrendSeasonalMannKendall)
    return binding.Refuse(Args::RegressionType, E_INVALIDARG);
  m_parameters.regressionType = type;
  m_parameters.frequency = Args::Frequency(binding);
  m_parameters.order = Args::Order(binding);
  // Frequency and order are checked only for the model that uses them. Order 0 is allowed, and
  // fits just a constant.
  if (type == toviTrendHarmonic && m_parameters.frequency < 1)
    return binding.Refuse(Args::Frequency, E_TREND_FREQUENCY);
  if (type == toviTrendPolynomial && m_parameters.order < 0) return binding.Refuse(Args::Order, E_TREND_ORDER);
  m_options.ignoresGaps = Args::IgnoreNoData(binding);
  m_options.givesRMSE = Args::RMSE(binding);
  m_options.givesR2 = Args::R2(binding);
  m_options.givesPValue = Args::SlopePValue(binding);
  return S_OK;
}

// Chooses the dimension, which every variable must have.
HRESULT TrendAnalysisFunction::ChooseDimension(const Binding& binding, const CubeInfo& cube) {
  // A reference, so that each assignment below changes the stored parameters.
  String& name = m_parameters.dimension;
  name = Args::DimensionName(binding);
  // Without a given name, the first dimension of the first variable that has one is taken. The
  // later variables then no longer change it.
  for (const CubeVariable& variable : cube.variables)
    if (name.empty() && !variable.dimensions.empty()) name = variable.dimensions.front().name;
  if (name.empty()) return binding.Refuse(Args::DimensionName, E_INVALIDARG);
  for (const CubeVariable& variable : cube.variables) {
    const CubeDimension* const dimension = variable.Find(name);
    if (!dimension || dimension->values.empty())
      return binding.Refuse(Args::DimensionName, E_INVALIDARG,
                            FormatString(u"Dimension %s doesnt exist for variable %s.", name, variable.name));
    // Fewer slices than coefficients leave the fit undetermined: a parabola needs three. Enough
    // slices may still not suffice, which CheckModel finds out.
    if (IsFittedModel(m_parameters.regressionType) &&
        static_cast<std::int64_t>(dimension->values.size()) < m_parameters.CoefficientCount())
      return binding.Refuse(Args::Raster, E_TOO_FEW_SLICES);
  }
  const CubeDimension& chosen = *cube.variables.front().Find(name);
  name = chosen.name;  // readers of the trend must use this spelling
  if (AreOnlyNumbered(chosen))
    binding.Warn(FormatString(u"The dimension %s has no values; the trend is per slice.", name));
  return S_OK;
}

// Converts the cycle's length to the unit of the dimension.
HRESULT TrendAnalysisFunction::ReadCycle(const Binding& binding, const CubeInfo& cube) {
  if (m_parameters.regressionType != toviTrendHarmonic) return S_OK;
  double length = Args::CycleLength(binding);
  // The negated comparison refuses NaN as well as zero and negative lengths.
  if (!Args::CycleLength.IsGiven(binding) || !(length > 0)) return binding.Refuse(Args::CycleLength, E_INVALIDARG);
  // The unit must be stated, but may be an empty text. The length is then taken to be in the unit
  // of the dimension.
  if (!Args::CycleUnit.IsGiven(binding)) return binding.Refuse(Args::CycleUnit, E_INVALIDARG);
  if (const String text = Args::CycleUnit(binding); !text.empty()) {
    const CubeDimension& dimension = *cube.variables.front().Find(m_parameters.dimension);
    const String ownText = dimension.properties.Text(c_name_MdInfo_Dimension_Unit);
    // Times are in days here, whatever text the dimension has as its unit.
    const toviTimeUnits unit = SourceTimeUnit(text), own = dimension.IsTime() ? toviTimeDays : SourceTimeUnit(ownText);
    // A unit that is not one of time is accepted if the dimension has the same one, for example
    // hPa. The length then needs no conversion.
    if (unit == toviTimeUnknown && !EqualNoCase(text, ownText))
      return binding.Refuse(Args::CycleUnit, E_INVALIDARG, FormatString(u"\"%s\" is no known unit of time.", text));
    // Along time, 12 hours become 12 * (1 / 24) / 1 = 0.5 days.
    if (unit != toviTimeUnknown && own != toviTimeUnknown) length *= DaysIn(unit) / DaysIn(own);
  }
  m_parameters.cycleLength = length;
  return S_OK;
}

// Checks that the slices determine the trend. For example, a wave is constant at dates that are whole cycles apart.
HRESULT TrendAnalysisFunction::CheckModel(const Binding& binding, const CubeInfo& cube) const {
  if (!IsFittedModel(m_parameters.regressionType)) return S_OK;
  for (const CubeVariable& variable : cube.variables) {
    // Variables can have slices at different positions, so each needs a check of its own.
    const std::vector<double> positions = PositionsOf(*variable.Find(m_parameters.dimension));
    const TrendModel model(m_parameters, positions);
    // Only warns if the equations can be solved but the result may be inexact. If they cannot be
    // solved, the refusal below says so instead.
    if (!(model.DeterminesWaves() && model.IsAccurate()) && model.IsSolvable())
      binding.Warn(
          u"The slices hardly determine this trend. Use a lower Order or another CycleLength for exact values.");
    if (model.IsSolvable()) continue;
    // Names the argument that the user can change to get a solvable model.
    return binding.Refuse(m_parameters.regressionType == toviTrendHarmonic ? Args::CycleLength.name : Args::Order.name,
                          E_INVALIDARG, u"The slices do not determine all terms of this trend.");
  }
  return S_OK;
}

HRESULT TrendAnalysisFunction::ChooseSeasons(const Binding& binding, const CubeInfo& cube, const CubeInfo& aggregated) {
  // The season unit stays unknown for other models, which makes SeasonsOf put all slices into one
  // season.
  if (m_parameters.regressionType != toviTrendSeasonalMannKendall) return S_OK;
  constexpr double minimumDays = 365;
  if (!cube.variables.front().Find(m_parameters.dimension)->IsTime())
    return binding.Refuse(Args::DimensionName, E_INVALIDARG);
  for (const CubeVariable& variable : aggregated.variables) {
    // Aggregation has left a single value along the dimension, which reaches from the start of the
    // first slice to the end of the last.
    const DimensionValue wholeSpan = variable.Find(m_parameters.dimension)->values.front();
    // A span of exactly 365 days is still refused.
    if (!(wholeSpan.end - wholeSpan.start > minimumDays)) return binding.Refuse(Args::Raster, E_SEASONAL_TIME_SPAN);
  }
  if (!Args::SeasonalPeriod.IsGiven(binding)) return binding.Refuse(Args::SeasonalPeriod, E_INVALIDARG);
  m_seasonUnit = SourceTimeUnit(Args::SeasonalPeriod(binding));
  // This also catches texts that are no unit of time. An unknown unit must not remain, as it would
  // turn the seasonal test into a plain one.
  if (m_seasonUnit != toviTimeDays && m_seasonUnit != toviTimeMonths)
    return binding.Refuse(Args::SeasonalPeriod, E_INVALIDARG, u"Seasons are days or months.");
  // The calendar and the season unit must be set before SeasonsOf is called below, which reads
  // both. The first variable's calendar serves for all.
  m_calendar = SourceTime::CalendarOf(*cube.variables.front().Find(m_parameters.dimension));
  for (const CubeVariable& variable : cube.variables) {
    const std::vector<double> positions = PositionsOf(*variable.Find(m_parameters.dimension));
    const Seasons seasons = SeasonsOf(positions);
    const auto recurs = [](const auto& season) { return season.second.size() > 1; };
    // The test compares values only within a season, so at least one season needs two slices. Ten
    // Januaries are refused as a single season. Twelve slices that are 13 months apart are refused
    // because each falls into another month.
    if (seasons.size() < 2 || std::ranges::none_of(seasons, recurs))
      return binding.Refuse(Args::SeasonalPeriod, E_INVALIDARG,
                            u"All slices lie in one season, or each lies in another season.");
  }
  return S_OK;
}

// Returns the positions in the series that belong to each season of the year. Without seasons, there is a single one.
// Times that recur each year themselves are left out: their season is 0.
TrendAnalysisFunction::Seasons TrendAnalysisFunction::SeasonsOf(std::span<const double> positions) const {
  // The start of a recurring value encodes the kind of season: here, each month or each day is one.
  const double kind = RecurringValue(m_seasonUnit, /*interval=*/1, /*season=*/0).start;
  Seasons seasons;
  // Positions are added in ascending order, so each season keeps the order of the series. With
  // monthly slices from January on, the first season gets 0, 12, 24 and so on.
  for (std::size_t i = 0; i < positions.size(); ++i)
    if (const std::int32_t season =
            m_seasonUnit == toviTimeUnknown ? 1 : SeasonOf({positions[i], positions[i]}, kind, m_calendar);
        season > 0)
      seasons[season].push_back(i);
  return seasons;
}

std::vector<String> TrendAnalysisFunction::BandNames() const {
  // PutTestResults writes exactly these five, in this order.
  if (!IsFittedModel(m_parameters.regressionType))
    return {u"Sens_Slope", c_value_P_Value, u"Score", u"Score_Variance", u"Z_Score"};
  std::vector<String> names;
  if (m_parameters.regressionType == toviTrendPolynomial) {
    for (std::int32_t power = m_parameters.order; power >= 0; --power)
      names.push_back(FormatString(u"%s_%d", u"Polynomial", power));
  } else {
    names = {c_value_Slope, c_value_Intercept};
    // Each wave has a sine and a cosine after the slope and the intercept. Six coefficients give k
    // = 1 and 2, as 2 * 3 is no longer below 6. A linear trend has two coefficients, and so no
    // waves.
    for (std::int32_t k = 1; 2 * k < m_parameters.CoefficientCount(); ++k)
      for (const char16_t* const wave : {c_value_Harmonic_sin, c_value_Harmonic_cos})
        names.push_back(FormatString(u"%s_%d", wave, k));
  }
  // StateUnits expects the error directly after the coefficients.
  if (m_options.givesRMSE) names.push_back(c_value_RMSE);
  if (m_options.givesR2) names.push_back(u"R2");
  if (m_options.givesPValue) names.push_back(c_value_P_Value);
  return names;
}

HRESULT TrendAnalysisFunction::Read(const Request& request, PixelBlock& out) const {
  if (out.Bands() != m_bandCount) return E_INVALIDARG;
  const SeriesAxis axis = AxisOf(m_input, m_parameters.dimension, request);
  // Read is const and may get blocks of different pixel types, so the range goes into a copy.
  TrendFitOptions options = m_options;
  const Store rule = RoundWithin(out.Type());
  options.range = rule.limits;
  if (!IsFittedModel(m_parameters.regressionType)) return TestSeries(axis, request, out, rule);
  // The model depends on the positions of the slices but not on pixel values, so one serves the
  // whole request.
  const TrendModel model(m_parameters, axis.positions);
  // A run consists of neighbouring pixels, each with its whole series.
  return MapSeriesRuns(m_input, axis, request, out, rule.With(Store::NaN::Invalid),
                       [&](const SeriesRun& run) { model.Fit(run, options); });
}

// Compares values only with those of the same season. Leaves out seasons with a gap, unless gaps are ignored.
HRESULT TrendAnalysisFunction::TestSeries(const SeriesAxis& axis, const Request& request, PixelBlock& out,
                                          const Store& rule) const {
  // The seasons are the same for all pixels, and are determined only once per request.
  const Seasons seasons = SeasonsOf(axis.positions);
  // The vector and the test are working memory that is reused from pixel to pixel. They belong to
  // this lambda, so each call of Read has its own.
  const auto testPixel = [this, &seasons, ofSeason = std::vector<double>(), test = MannKendallTest()](
                             std::span<const double> series, std::span<double> results) mutable {
    // Removes the scores and points of the previous pixel, which would otherwise be added to this
    // one.
    test.Start();
    for (const auto& [season, positions] : seasons) {
      ofSeason.clear();
      // Within a season, neighbouring elements are one recurrence apart. Januaries of 3, 4 and 6
      // have the slopes 1, 2 and 1.5, so the median is 1.5 per year.
      for (const std::size_t position : positions) ofSeason.push_back(series[position]);
      // If gaps are ignored, AddSeries skips the NaN but keeps its place: 3, NaN, 6 still gives (6
      // - 3) / 2 = 1.5.
      if (m_options.ignoresGaps || HasAllValues(ofSeason)) test.AddSeries(ofSeason);
    }
    // No season has two valid values, so there is neither a slope nor a score.
    if (!test.HasPairs()) return false;
    PutTestResults(test, results);
    return true;
  };
  return MapSeries(m_input, axis, request, out, rule, testPixel);
}

// Descriptions of the input's bands are not passed on, because the output's bands hold
// coefficients or test results instead.
constexpr FunctionClass about{
    .clsid = "B5142627-D6CE-435B-8951-8FF5D42080AA"_guid,
    .name = u"TrendAnalysisFunction",
    .description = u"Analyze Trend in multidimensional raster using linear or harmonic regression",
    .help = u"Trend of each pixel's time series: linear, harmonic or Mann-Kendall.",
    .firstDocumentVersion = 10,
    .streamVersions = {{.sinceDocumentVersion = 4}},
    .inputPropertiesNotPassedOn = bandDescriptions,
};

const FunctionEntry<about, Args, TrendAnalysisFunction> entry({.clsid = "30D2AEEA-EF43-493E-A360-4262AC3871C1"_guid,
                                                               .supportsErrorInfo = false});

}  // namespace
}  // namespace tovi
