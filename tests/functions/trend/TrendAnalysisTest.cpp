/*
 * Checks the function that fits a trend to each pixel along a dimension: lines, polynomials,
 * harmonic waves and the plain and seasonal Mann-Kendall tests. Helpers make a one-pixel cube from
 * values and times, and Trend applies the function and gathers its bands into one list, which the
 * table cases compare with numbers worked out by hand. Further tests cover long series and numeric
 * precision, byte output, band names and units, cycle lengths, warnings, refusals and the typed
 * argument interface.
 */
#include "functions/trend/TrendAnalysisFunctionArguments.h"
#include "platform/names/Names.h"
#include "tests/Cubes.h"
#include "tests/functions/display/OneRow.h"

namespace tovi::test::one_row {
namespace trendAnalysis {

constexpr char function[] = "TrendAnalysisFunction";

using Times = std::vector<double>;

// Makes a single pixel with these values.
ComPtr<Raster> Series(const Values& values, const Times& times, const char16_t* name = u"StdTime",
                      rstPixelType type = rstF64) {
  // Each value becomes a slice of its own at the time with the same index, so times must be at
  // least as long as values.
  CubePicture picture{.dimensions = {{name}}};
  for (std::size_t i = 0; i < values.size(); ++i) {
    picture.slices.push_back({.columns = 1, .rows = 1, .type = type, .bands = {{values[i]}}});
    picture.dimensions[0].values.push_back({times[i], times[i]});
  }
  return MakeCube(picture);
}
// Places the values at 1, 2, 3 and so on, so the intercept of a line belongs to the time 0, one
// step before the first value.
ComPtr<Raster> Series(const Values& values) {
  Times times;
  for (std::size_t i = 0; i < values.size(); ++i) times.push_back(static_cast<double>(i) + 1);
  return Series(values, times);
}

// Returns the results for a single pixel.
Values Trend(const ComPtr<Raster>& series, const Named& arguments) {
  // The order of the list is that of the output bands: coefficients or test results first, then
  // the statistics asked for.
  const auto trend = Apply(function, On(series, arguments));
  Values bands;
  for (std::int32_t band = 0; band < trend->BandCount(); ++band) bands.push_back(Read(trend, band)[0]);
  return bands;
}

// Adds two bands to the default slope, intercept and RMSE, so the lines below expect five numbers.
const Named linear{{u"R2", true}, {u"SlopePValue", true}};
const Named strict{{u"IgnoreNoData", false}};
// Without the RMSE only the three coefficients remain.
Named Parabola() { return {{u"RegressionType", toviTrendPolynomial}, {u"Order", 2}, {u"RMSE", false}}; }
const Named mannKendall{{u"RegressionType", toviTrendMannKendall}};

// One series at the times 1, 2, 3 and so on, the options, and one expected number per output band,
// with hole for an invalid one.
struct Case {
  const char* what;
  Values series;
  Named arguments;
  Values expected;
};
class TrendOfSeries : public ::testing::TestWithParam<Case> {};

TEST_P(TrendOfSeries, IsAsCalculatedByHand) {
  const Case& c = GetParam();
  ExpectValues(Trend(Series(c.series), c.arguments), c.expected, 1e-5);
}

// For 1, 3, 2, 5 the slope is 5.5 / 5 = 1.1. The squared errors sum to 2.7, so the RMSE is
// sqrt(2.7 / 4) = 0.8216, divided by the number of values and not by the degrees of freedom, and
// R2 = 1 - 2.7 / 8.75. A gap keeps its place in time: without the third of five values, the line
// is fitted at 1, 2, 4 and 5. With two values there is no degree of freedom left, so the p-value
// is invalid while the rest is not.
INSTANTIATE_TEST_SUITE_P(
    Lines, TrendOfSeries,
    ::testing::Values(
        Case{"slope, intercept, RMSE, R2, p-value", {1, 3, 2, 5}, linear, {1.1, 0, 0.821584, 0.691429, 0.168478}},
        Case{"a gap is ignored", {1, 3, hole, 2, 5}, linear, {0.7, 0.65, 0.9810708, 0.56, 0.2516685}},
        Case{"a gap makes the pixel invalid if NoData is not ignored",
             {1, 3, hole, 2, 5},
             With(linear, strict),
             {hole, hole, hole, hole, hole}},
        Case{"as many values as coefficients leave no error", {1, hole, 5}, linear, {2, -1, 0, 1, hole}},
        Case{"fewer values have no trend", {1, hole, hole}, linear, {hole, hole, hole, hole, hole}},
        Case{"a constant series has the p-value 1", {0.1, 0.1, 0.1, 0.1}, linear, {0, 0.1, 0, 1, 1}},
        Case{"so has a series of zeros", {0, 0, 0}, linear, {0, 0, 0, 1, 1}},
        Case{"a straight line has the p-value 0", {0.1, 0.2, 0.3, 0.4}, linear, {0.1, 0, 0, 1, 0}},
        Case{"the highest power first", {2, 5, 10, 17}, Parabola(), {1, 0, 1}}));

// The slope, its p-value, the score, its variance, and the z-score.
INSTANTIATE_TEST_SUITE_P(
    MannKendall, TrendOfSeries,
    ::testing::Values(
        Case{"the median of 6 slopes", {2, 4, 1, 3}, mannKendall, {-0.083333, 1, 0, 8.666667, 0}},
        Case{"the median of 10 slopes", {1, 3, 2, 5, 4}, mannKendall, {0.875, 0.220671, 6, 16.666667, 1.224745}},
        Case{"a falling series", {3, 2, 1}, mannKendall, {-1, 0.296270, -3, 3.666667, -1.044466}},
        Case{"ties", {1, 1, 2}, mannKendall, {0.5, 0.540291, 2, 2.666667, 0.612372}},
        Case{"all equal", {7, 7, 7}, mannKendall, {0, 1, 0, 0, 0}},
        Case{"a gap counts as a slice; slopes are per slice", {0, hole, 10}, mannKendall, {5, 1, 1, 1, 0}},
        Case{"a gap makes the pixel invalid if NoData is not ignored",
             {0, hole, 10},
             With(mannKendall, strict),
             {hole, hole, hole, hole, hole}},
        Case{"a single value", {hole, 4}, mannKendall, {hole, hole, hole, hole, hole}}));

// January of three years, and February of two.
TEST(TrendAnalysisTest, EachMonthIsComparedWithTheSameMonth) {
  const Times times{36526, 36557, 36892, 36923, 37257};
  const Named months{{u"RegressionType", toviTrendSeasonalMannKendall}, {u"SeasonalPeriod", u"months"}};
  const auto of = [&](const Values& series, const Named& more = {}) {
    return Trend(Series(series, times), With(months, more));
  };
  // The Januaries 1, 2, 4 have the slopes 1, 1.5 and 2 per year, the Februaries 5, 3 have -2, and
  // the median of the four is 1.25. Scores and variances are added up over the months: 3 - 1 = 2
  // and 3.667 + 1 = 4.667.
  ExpectValues(of({1, 5, 2, 3, 4}), {1.25, 0.643429, 2, 4.666667, 0.462910}, 1e-5);
  const Values januaries{1.5, 0.296270, 3, 3.666667, 1.044466};
  ExpectValues(of({1, hole, 2, hole, 4}), januaries, 1e-5);
  // Even if NoData is not ignored, a gap invalidates only its own month, so February drops out and
  // the Januaries remain.
  ExpectValues(of({1, hole, 2, 3, 4}, strict), januaries, 1e-5);
  // One value in each month gives no pair to compare.
  ExpectValues(of({1, 5, hole, hole, hole}), {hole, hole, hole, hole, hole});
}

// Integers that rise by 3 every 4 days have eight million slopes, many of which are equal.
TEST(TrendAnalysisTest, LongSeriesHaveTheSlopeOfTheirTrend) {
  Times times;
  Values series;
  for (int day = 0; day < 4000; ++day) {
    times.push_back(36526 + day);
    // Gives 0, 0, 1, 2, 3, 3, 4, 5 and so on: days 4k and 4k + 1 share a value.
    series.push_back(std::floor(day * 0.75));
  }
  const Values whole = Trend(Series(series, times), mannKendall);
  // Compared exactly: pairs whose distance is a multiple of four days have a slope of precisely
  // 0.75, and the median must hit it without an approximation.
  EXPECT_EQ(whole[0], 0.75);
  EXPECT_EQ(whole[2], 4000 * 3999 / 2 - 1000);  // one day in four has the same value as the day before
}

// Days since 1899 are far from 0, and their fifth power has 23 digits.
TEST(TrendAnalysisTest, PolynomialsOfDatesAreExact) {
  Times times;
  Values series;
  for (int month = 0; month < 252; ++month) {
    times.push_back(36526 + 30.4375 * month);
    // Scales the dates to about -0.87 to 1.04, where the polynomial has small coefficients and
    // loses few digits.
    const double t = (times.back() - 40000) / 4000;
    series.push_back(((((2 * t - 1) * t + 3) * t - 2) * t + 1) * t + 5);
  }
  const Values found =
      Trend(Series(series, times), {{u"RegressionType", toviTrendPolynomial}, {u"Order", 5}, {u"R2", true}});
  // Six coefficients, the RMSE that is on by default, and R2.
  ASSERT_EQ(found.size(), 8U);
  // The function fits powers of the date itself, so its leading coefficient is 2 / 4000^5;
  // multiplying by 4000^5 restores the 2.
  EXPECT_NEAR(*found[0] * std::pow(4000, 5), 2, 1e-9);
  EXPECT_NEAR(*found[6], 0, 1e-9);
  EXPECT_NEAR(*found[7], 1, 1e-12);
}

// The coefficients are clamped first, and the statistics refer to the clamped line.
TEST(TrendAnalysisTest, ByteOutputClampsTheCoefficients) {
  const auto object = CreateFunction(function);
  // The exact line has the slope -2 and the intercept 5. A byte can't hold -2, so the slope
  // becomes 0 and the line stays at 5, with the errors 0, -2 and -4. The RMSE is then sqrt(20 / 3)
  // = 2.58, stored as 3, R2 drops to 0 and the p-value of a flat line is 1. Statistics of the
  // unclamped line would be 0, 1 and 0.
  const auto arguments = CreateArguments(function, On(Series({5, 3, 1}, {0, 1, 2}, u"depth"), linear));
  ASSERT_EQ(object->Bind(arguments), S_OK);
  const auto block = PixelBlock::Create(1, 1, 5, rstU8);
  ASSERT_EQ(object->Read(Make<Pnt>(0, 0), /*output=*/nullptr, block), S_OK);
  std::vector<int> found;
  for (std::int32_t band = 0; band < 5; ++band) found.push_back(*block->Pixels(band));
  EXPECT_EQ(found, (std::vector<int>{0, 5, 3, 0, 1}));
  // The block must have as many bands as the model, here five.
  EXPECT_EQ(object->Read(Make<Pnt>(0, 0), /*output=*/nullptr, PixelBlock::Create(1, 1, 4, rstF64)), E_INVALIDARG);
}

TEST(TrendAnalysisTest, ReadsConsistently) {
  const auto cube = MakeRandomCubeWithHoles(9);
  const Named wave{{u"RegressionType", toviTrendHarmonic}, {u"CycleLength", 5.0}, {u"CycleUnit", u""}};
  // Runs the models, and the strict treatment of gaps, over the same cube with holes; the last
  // check repeats the line with byte input.
  for (const Named& arguments : {linear, strict, Parabola(), mannKendall, wave})
    ExpectConsistentReads(Apply(function, On(cube, arguments)));
  ExpectConsistentReads(Apply(function, On(MakeRandomCubeWithHoles(5, rstU8), linear)));
}

TEST(TrendAnalysisTest, DeclaresItsModel) {
  const auto cube = MakeRandomCubeWithHoles(9);
  const auto bands = [&](const Named& arguments) {
    const auto trend = Apply(function, On(cube, arguments));
    std::string names;
    for (std::int32_t band = 0; band < trend->BandCount(); ++band)
      names += ToUtf8(To<String>(trend->BandProperty(c_name_BandName, band))) + " ";
    return names;
  };
  EXPECT_EQ(bands({}), "Slope Intercept RMSE ");
  EXPECT_EQ(bands({{u"RMSE", false}}), "Slope Intercept ");
  EXPECT_EQ(bands({{u"RegressionType", toviTrendPolynomial}, {u"Order", 3}, {u"RMSE", false}, {u"R2", true}}),
            "Polynomial_3 Polynomial_2 Polynomial_1 Polynomial_0 R2 ");
  // Mann-Kendall has a fixed set of bands, so the options for R2 and the p-value of a line change
  // nothing.
  EXPECT_EQ(bands(With(mannKendall, linear)), "Sens_Slope P_Value Score Score_Variance Z_Score ");
  // A Frequency of 2 adds a second pair of sine and cosine to the first.
  const Named years{
      {u"RegressionType", toviTrendHarmonic}, {u"Frequency", 2}, {u"CycleLength", 1.0}, {u"CycleUnit", u"years"}};
  EXPECT_EQ(bands(years), "Slope Intercept Harmonic_sin_1 Harmonic_cos_1 Harmonic_sin_2 Harmonic_cos_2 RMSE ");

  const auto trend = Apply(function, On(cube, years));
  std::string model;
  for (const auto& [name, value] : ValuesOf(ObjectOf<IPropertySet>(trend->Property(c_name_TrendParameters))))
    model += ToUtf8(name + u"=" + To<String>(value)) + " ";
  // The recorded cycle length is converted to the unit of the dimension, so one year appears as
  // 365.25 days and no unit is stored.
  EXPECT_EQ(model, "RegressionType=1 Frequency=2 DimensionName=StdTime CycleLength=365.25 ");
  const CubeVariable& variable = trend->Slices()->cube.variables[0];
  EXPECT_EQ(variable.properties.Text(u"description"), u"Trend for sst along StdTime");
  // The output keeps the dimension but has a single value on it, which ends where the nine slices
  // end.
  ASSERT_EQ(variable.dimensions[0].values.size(), 1U);
  EXPECT_EQ(variable.dimensions[0].values[0].end, 9);
}

TEST(TrendAnalysisTest, CoefficientsHaveUnits) {
  const auto cube = MakeRandomCubeWithHoles(9);
  const auto unitsOf = [&](const char16_t* unit, const Named& arguments) {
    // Changes the cube that the calls share, so each call must set its unit before it applies the
    // function.
    cube->Slices()->cube.variables[0].properties.Put(c_name_MdInfo_Variable_Unit, Variant(unit));
    const auto trend = Apply(function, On(cube, arguments));
    std::string all;
    for (std::int32_t band = 0; band < trend->BandCount(); ++band) all += ToUtf8(trend->FactsOf(band).unit) + ",";
    return all;
  };
  // Coefficients of a power of time carry that power of days in the denominator; R2 and the
  // p-value have no unit.
  EXPECT_EQ(unitsOf(u"ft", linear), "ft d-1,ft,ft,,,");
  EXPECT_EQ(unitsOf(u"ft", Parabola()), "ft d-2,ft d-1,ft,");
  // The slope is per slice and not per day, so it keeps the plain unit of the values.
  EXPECT_EQ(unitsOf(u"ft", mannKendall), "ft,,,,,");
  EXPECT_EQ(unitsOf(u"degC", linear), "degC d-1,degC,,,,");  // an error of 1 °C is not 274.15 K
}

TEST(TrendAnalysisTest, KnowsTheUnitsOfCycles) {
  const std::pair<const char16_t*, double> units[] = {{u"yr", 365.25},      {u"Months", 30.4375}, {u"week", 7},
                                                      {u"decades", 3652.5}, {u"", 1.5},           {u"hours", 1 / 24.0}};
  for (const auto& [unit, days] : units) {
    const double length = *unit ? 1 : 1.5;  // without a unit: in days, the unit of StdTime
    // Uneven times put the slices at different phases even of an hourly wave: 0.2 days are 4.8
    // cycles and 1.3 days are 31.2. At whole days they would share one phase.
    const Times times{0, 0.2, 0.7, 1.3, 1.9, 2.2, 40.1, 80.3, 99.8};
    const auto trend =
        Apply(function, On(Series(Values(9, 1), times),
                           {{u"RegressionType", toviTrendHarmonic}, {u"CycleLength", length}, {u"CycleUnit", unit}}));
    const auto model = ObjectOf<IPropertySet>(trend->Property(c_name_TrendParameters));
    EXPECT_DOUBLE_EQ(To<double>(PropertyOf(model, u"CycleLength")), days) << ToUtf8(unit);
  }
}

// The waves are as long as the distance between slices, apart from the different lengths of months.
TEST(TrendAnalysisTest, WarnsOfWavesThatSlicesHardlyResolve) {
  const auto warnings = [](double cycleLength) {
    // Mid-month dates of one year. A wave of one month is met at nearly the same phase each time,
    // so its sine and cosine hardly differ from a constant; a wave of six months gets about six
    // slices.
    const auto series = Series(Values(12, 1), {14, 45, 73, 104, 134, 165, 195, 226, 257, 287, 318, 348});
    return WarningsOf(
        function,
        On(series, {{u"RegressionType", toviTrendHarmonic}, {u"CycleLength", cycleLength}, {u"CycleUnit", u"months"}}));
  };
  EXPECT_NE(warnings(1).find("hardly determine"), std::string::npos);
  EXPECT_EQ(warnings(6), "");
}

// The powers of dates, which are far from 0, are much larger than their sum.
TEST(TrendAnalysisTest, WarnsOfPolynomialsThatLoseTheirDigits) {
  Times years;
  for (int year = 0; year < 12; ++year) years.push_back(36526 + 365 * year);
  const auto warnings = [&](std::int32_t order) {
    // Order 10 has 11 coefficients, which 12 slices can still determine, so the function warns
    // instead of refusing. The tenth power of such a date has 46 digits or more, far beyond the 16
    // or so of a double.
    return WarningsOf(function,
                      On(Series(Values(12, 1), years), {{u"RegressionType", toviTrendPolynomial}, {u"Order", order}}));
  };
  EXPECT_EQ(warnings(3), "");
  EXPECT_NE(warnings(10).find("lower Order"), std::string::npos);
}

TEST(TrendAnalysisTest, RefusesWhatItCannotFit) {
  // Four slices: too few for the five coefficients of order 4, and too short a time for seasons.
  const auto cube = MakeRandomCubeWithHoles(4);
  const Named wave{{u"RegressionType", toviTrendHarmonic}},
      seasons{{u"RegressionType", toviTrendSeasonalMannKendall}, {u"SeasonalPeriod", u"months"}};
  ExpectRefused(function, On(MakeRandomRasterWithHoles()), "Raster");
  ExpectRefused(function, On(cube, {{u"RegressionType", 5}}), "RegressionType");
  ExpectRefused(function, On(cube, {{u"DimensionName", u"depth"}}), "Dimension depth doesnt exist for variable sst.");
  // A length and a unit of the cycle are needed together; either one alone is refused, and the
  // message names the other.
  ExpectRefused(function, On(cube, With(wave, {{u"CycleUnit", u"years"}})), "CycleLength");
  ExpectRefused(function, On(cube, With(wave, {{u"CycleLength", 1.0}})), "CycleUnit");
  ExpectRefused(function, On(cube, With(wave, {{u"Frequency", 0}})), "Frequency", E_TREND_FREQUENCY);
  ExpectRefused(function, On(cube, {{u"RegressionType", toviTrendPolynomial}, {u"Order", -1}}), "Order", E_TREND_ORDER);
  ExpectRefused(function, On(cube, {{u"RegressionType", toviTrendPolynomial}, {u"Order", 4}}), "Raster",
                E_TOO_FEW_SLICES);
  ExpectRefused(function, On(cube, seasons), "Raster", E_SEASONAL_TIME_SPAN);
  // A span of 365 days is still too short, while the 366 days used further down pass this check
  // and fail for other reasons.
  ExpectRefused(function, On(Series({1, 2}, {0, 365}), seasons), "Raster", E_SEASONAL_TIME_SPAN);
  ExpectRefused(function, On(Series({1, 2}, {0, 400}, u"depth"), seasons), "DimensionName");
  ExpectRefused(function, On(Series({1, 2}, {0, 366}), {{u"RegressionType", toviTrendSeasonalMannKendall}}),
                "SeasonalPeriod");
  // December recurs here and February is a second season, so only the unit of the period is left
  // to refuse.
  ExpectRefused(function, On(Series({1, 2, 3}, {0, 40, 366}), With(seasons, {{u"SeasonalPeriod", u"quarters"}})),
                "SeasonalPeriod");
  ExpectRefused(function, On(Series({1, 2}, {0, 366}), seasons),
                "SeasonalPeriod");  // all in December, but it needs two seasons
  ExpectRefused(function, On(Series({1, 2}, {0, 400}), seasons), "SeasonalPeriod");  // no month recurs
  ExpectRefused(function, On(cube, With(wave, {{u"CycleLength", 1.0}, {u"CycleUnit", u"fortnights"}})), "CycleUnit");
  // Here the cycle length is refused outright, whereas the monthly wave in the test of warnings
  // above is still fitted.
  ExpectRefused(function, On(cube, With(wave, {{u"CycleLength", 1.0}, {u"CycleUnit", u"days"}})), "CycleLength");
}

TEST(TrendAnalysisTest, UnsetArgumentsReturnDefaultsWithSFalse) {
  const auto arguments = CreateArguments(function, {}).Query<ITrendAnalysisFunctionArguments2>();
  TrendRegressionType type{};
  std::int32_t frequency = 0, order = 0;
  double length = 0;
  // Starts as true, so the check below proves that the getter writes the default.
  VARIANT_BOOL rmse = VARIANT_TRUE;
  EXPECT_EQ(arguments->get_RegressionType(&type), S_OK);
  EXPECT_EQ(type, toviTrendLinear);
  EXPECT_EQ(arguments->get_Frequency(&frequency), S_FALSE);
  EXPECT_EQ(arguments->get_Order(&order), S_FALSE);
  EXPECT_EQ(arguments->get_CycleLength(&length), S_FALSE);
  // An unset RMSE reads as false here, although the function without arguments does output that
  // band. S_FALSE is what tells an unset value from a stored one.
  EXPECT_EQ(arguments->get_RMSE(&rmse), S_FALSE);
  ExpectValues({frequency, order, length, rmse}, {1, 2, 1, 0});
  // The setters refuse values below the range at once, without waiting for Bind. An Order of 0, a
  // constant, is allowed, but a Frequency of 0 is not.
  EXPECT_EQ(arguments->put_Frequency(0), E_INVALIDARG);
  EXPECT_EQ(arguments->put_Order(-1), E_INVALIDARG);
  EXPECT_EQ(arguments->put_CycleLength(0), E_INVALIDARG);
  EXPECT_EQ(arguments->put_Order(0), S_OK);
  EXPECT_EQ(arguments->put_RMSE(VARIANT_TRUE), S_OK);
  Variant stored;
  arguments.Query<IRasterFunctionArguments>()->GetValue(u"RMSE", &stored);
  // The flag is kept as a 16-bit integer with the value of VARIANT_TRUE, -1, and not as VT_BOOL.
  EXPECT_EQ(stored.vt, VT_I2);
  EXPECT_EQ(stored.iVal, -1);
}

}  // namespace trendAnalysis
}  // namespace tovi::test::one_row
