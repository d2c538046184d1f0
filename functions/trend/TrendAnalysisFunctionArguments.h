// Arguments of the trend analysis.
#pragma once

#include "functions/trend/TrendParameters.h"
#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

inline constexpr Choice trendRegressionTypes[] = {{u"Linear", toviTrendLinear},
                                                  {u"Harmonic", toviTrendHarmonic},
                                                  {u"Polynomial", toviTrendPolynomial},
                                                  {u"MannKendall", toviTrendMannKendall},
                                                  {u"SeasonalMannKendall", toviTrendSeasonalMannKendall}};

struct ITrendAnalysisFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "0F082468-A450-471E-BCFA-28B25E3BE908"_guid;
  ARGUMENT(IUnknown*, Raster,
           .help =
               u"A raster with slices, like a netCDF file with a series of images. A trend that is fitted along the "
               u"time is per day, Sen's slope "
               u"of a Mann-Kendall test per slice.")
  ARGUMENT(
      TrendRegressionType, RegressionType, .choices = trendRegressionTypes, .putsAny = true, .resolves = false,
      .whenAbsent = S_OK,
      .help =
          u"The model that is fitted to the series of each pixel, or a Mann-Kendall test of whether it rises or falls. "
          u"Seasons distort a linear trend unless the series covers whole years; Harmonic separates them.")
  ARGUMENT(String, DimensionName, .resolves = false,
           .help = u"Dimension along which the trend runs; missing: the first one.")
  ARGUMENT(std::int32_t, Frequency, .fallback = 1, .low = 1, .resolves = false,
           .onlyWith = {u"RegressionType", {toviTrendHarmonic}},
           .help = u"How many waves a harmonic trend has; each is shorter than the one before it.")
  ARGUMENT(std::int32_t, Order, .fallback = 2, .low = 0, .resolves = false,
           .onlyWith = {u"RegressionType", {toviTrendPolynomial}}, .help = u"Highest power of a polynomial trend.")
  ARGUMENT(bool, IgnoreNoData, .fallback = true, .resolves = false, .putsShort = true,
           .help =
               u"Leaves out missing values; otherwise a pixel that misses one gets no trend, but the seasonal "
               u"test only leaves out the season that misses one.")
  ARGUMENT(
      double, CycleLength, .fallback = 1, .resolves = false, .onlyWith = {u"RegressionType", {toviTrendHarmonic}},
      .help = u"Length of a harmonic trend's longest wave, in the unit that CycleUnit names; such trends need both.")
  ARGUMENT(bool, RMSE, .fallback = true, .resolves = false, .putsShort = true,
           .onlyWith = {u"RegressionType", {toviTrendLinear, toviTrendHarmonic, toviTrendPolynomial}},
           .help = u"Adds a band with the root mean square error of the fit.")
  ARGUMENT(bool, R2, .resolves = false, .putsShort = true,
           .onlyWith = {u"RegressionType", {toviTrendLinear, toviTrendHarmonic, toviTrendPolynomial}},
           .help = u"Adds a band that tells how much of the variation the trend explains, from 0 to 1.")
  ARGUMENT(
      bool, SlopePValue, .resolves = false, .putsShort = true,
      .onlyWith = {u"RegressionType", {toviTrendLinear, toviTrendHarmonic, toviTrendPolynomial}},
      .help =
          u"Adds a band that tells how probable such a slope would be by chance; pixels with too few values have none.")
};

struct ITrendAnalysisFunctionArguments2 : Interface<ITrendAnalysisFunctionArguments> {
  static constexpr GUID iid = "638E4DD5-242B-4436-9648-D75F4422B48C"_guid;
  ARGUMENT(String, CycleUnit, .resolves = false, .onlyWith = {u"RegressionType", {toviTrendHarmonic}},
           .help = u"Unit of CycleLength, like \"years\" or \"weeks\", or an empty text for the dimension's own unit.")
  ARGUMENT(String, SeasonalPeriod, .resolves = false, .onlyWith = {u"RegressionType", {toviTrendSeasonalMannKendall}},
           .help = u"Values are compared only with those of the same season: \"days\" or \"months\" of the year.")
};

class TrendAnalysisFunctionArguments final : public FunctionArguments<ITrendAnalysisFunctionArguments2> {
 public:
  using FunctionArguments::FunctionArguments;

  HRESULT put_CycleLength(double value) override {
    return value <= 0 ? E_INVALIDARG : FunctionArguments::put_CycleLength(value);
  }
  // Hosts get false if nothing is given, although the function uses its default.
  HRESULT get_IgnoreNoData(VARIANT_BOOL* out) override {
    return IsGiven(IgnoreNoData) ? FunctionArguments::get_IgnoreNoData(out) : Answer(VARIANT_FALSE, out, S_FALSE);
  }
  HRESULT get_RMSE(VARIANT_BOOL* out) override {
    return IsGiven(RMSE) ? FunctionArguments::get_RMSE(out) : Answer(VARIANT_FALSE, out, S_FALSE);
  }

 private:
  bool IsGiven(const char16_t* name) {
    Variant value;
    return GetValue(name, &value) == S_OK;
  }
};

}  // namespace tovi
