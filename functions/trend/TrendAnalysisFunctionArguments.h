// Arguments of the trend analysis.
#pragma once

#include "functions/trend/TrendParameters.h"
#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi {

// Declares the settings of a trend analysis, with their defaults, limits and the regression types
// to which they apply, and the class that holds them for hosts. The settings are split over two
// interfaces, the second of which extends the first with the cycle's unit and the season. The
// class replaces a few of the generic accessors: one setter refuses more values, and two getters
// answer differently while nothing is given. The table below pairs each regression type's name
// with its value and the bands that result.
inline constexpr Choice trendRegressionTypes[] = {
    {u"Linear", toviTrendLinear, u"slope, intercept, RMSE"},
    {u"Harmonic", toviTrendHarmonic, u"slope, intercept, a sine and a cosine per wave, RMSE"},
    {u"Polynomial", toviTrendPolynomial, u"coefficients from the highest power down, RMSE"},
    {u"MannKendall", toviTrendMannKendall, u"Sen's slope, p-value, score, variance of the score, z-score"},
    {u"SeasonalMannKendall", toviTrendSeasonalMannKendall, u"the same as MannKendall"}};

// Conditions name the regression type as text, so that text must stay equal to the argument's
// name. The type's setters accept any number, so code that uses it must cope with values outside
// the table. Frequency 2 means slope, intercept and two sine and cosine pairs, thus six
// coefficients; Order 2 means three, and Order 0 leaves only a constant.
struct ITrendAnalysisFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "0F082468-A450-471E-BCFA-28B25E3BE908"_guid;
  static constexpr bool onlyRastersAcceptCatalogFields = true;
  ARGUMENT(IUnknown*, Raster,
           .help =
               u"A multidimensional raster, like a netCDF file with a time series. Trends along time are per day; "
               u"Sen's slope of a Mann-Kendall test is per slice.")
  ARGUMENT(
      TrendRegressionType, RegressionType, .choices = trendRegressionTypes, .settersAcceptAnyNumber = true,
      .codeIfAbsent = S_OK,
      .help =
          u"The model of each pixel's series, or a Mann-Kendall test of whether it rises or falls. Seasons distort "
          u"a linear trend unless the series covers whole years; Harmonic separates them. Each gives these bands.")
  ARGUMENT(String, DimensionName, .help = u"The dimension along which the trend runs. Default: the first one.")
  ARGUMENT(std::int32_t, Frequency, .fallback = 1, .low = 1, .onlyWith = {u"RegressionType", {toviTrendHarmonic}},
           .help = u"The number of waves in a harmonic trend. Each is shorter than the previous one.")
  ARGUMENT(std::int32_t, Order, .fallback = 2, .low = 0, .onlyWith = {u"RegressionType", {toviTrendPolynomial}},
           .help = u"The degree of a polynomial trend.")
  ARGUMENT(bool, IgnoreNoData, .fallback = true, .storesBooleanAsShort = true,
           .help =
               u"Whether NoData values are ignored. Otherwise, a pixel with one NoData value has no trend. The "
               u"seasonal test then ignores only the season with NoData.")
  ARGUMENT(
      double, CycleLength, .fallback = 1, .onlyWith = {u"RegressionType", {toviTrendHarmonic}},
      .help = u"The length of the longest wave of a harmonic trend, in the unit CycleUnit. Harmonic trends need both.")
  ARGUMENT(bool, RMSE, .fallback = true, .storesBooleanAsShort = true,
           .onlyWith = {u"RegressionType", {toviTrendLinear, toviTrendHarmonic, toviTrendPolynomial}},
           .help = u"Whether the output also has the root mean square error (RMSE) of the fit.")
  ARGUMENT(bool, R2, .storesBooleanAsShort = true,
           .onlyWith = {u"RegressionType", {toviTrendLinear, toviTrendHarmonic, toviTrendPolynomial}},
           .help = u"Whether the output also has the coefficient of determination (R²), from 0 to 1.")
  ARGUMENT(bool, SlopePValue, .storesBooleanAsShort = true,
           .onlyWith = {u"RegressionType", {toviTrendLinear, toviTrendHarmonic, toviTrendPolynomial}},
           .help = u"Whether the output also has the p-value of the slope. Pixels with too few values have none.")
};

// CycleLength is in the base interface but its unit is here, so a caller that knows only the base
// can set the length without the unit.
struct ITrendAnalysisFunctionArguments2 : Interface<ITrendAnalysisFunctionArguments> {
  static constexpr GUID iid = "638E4DD5-242B-4436-9648-D75F4422B48C"_guid;
  static constexpr bool onlyRastersAcceptCatalogFields = true;
  ARGUMENT(String, CycleUnit, .onlyWith = {u"RegressionType", {toviTrendHarmonic}},
           .help = u"The unit of CycleLength, like \"years\" or \"weeks\". An empty text is the unit of the dimension.")
  ARGUMENT(String, SeasonalPeriod, .onlyWith = {u"RegressionType", {toviTrendSeasonalMannKendall}},
           .help =
               u"The season of a seasonal test: \"days\" or \"months\" of the year. Only values of the same season are "
               u"compared.")
};

class TrendAnalysisFunctionArguments final : public FunctionArguments<ITrendAnalysisFunctionArguments2> {
 public:
  using FunctionArguments::FunctionArguments;

  // Zero is refused along with negative lengths, before anything is stored, because the angular
  // frequency of a harmonic trend is 2π divided by the cycle length: 365.25 gives about 0.0172 per
  // unit.
  HRESULT put_CycleLength(double value) override {
    return value <= 0 ? E_INVALIDARG : FunctionArguments::put_CycleLength(value);
  }
  // Hosts get false if nothing is given, although the function uses its default.
  HRESULT get_IgnoreNoData(VARIANT_BOOL* out) override {
    // S_FALSE is a success code, so a caller that tests only for failure sees a plain false.
    return IsGiven(IgnoreNoData) ? FunctionArguments::get_IgnoreNoData(out) : SetOut(VARIANT_FALSE, out, S_FALSE);
  }
  // RMSE also has the fallback true, so it follows the same rule as IgnoreNoData.
  HRESULT get_RMSE(VARIANT_BOOL* out) override {
    return IsGiven(RMSE) ? FunctionArguments::get_RMSE(out) : SetOut(VARIANT_FALSE, out, S_FALSE);
  }

 private:
  // Only S_OK counts as given. Any other code, even a failure, makes the getters answer false with
  // S_FALSE instead of passing the code on.
  bool IsGiven(const char16_t* name) {
    Variant value;
    return GetValue(name, &value) == S_OK;
  }
};

}  // namespace tovi
