// Arguments of the trend analysis.
#pragma once

#include "functions/trend/TrendParameters.h"
#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

inline constexpr Choice trendRegressionTypes[] = {{u"Linear", toviTrendLinear},
                                                  {u"Harmonic", toviTrendHarmonic},
                                                  {u"Polynomial", toviTrendPolynomial},
                                                  {u"MannKendall", toviTrendMannKendall},
                                                  {u"SeasonalMannKendall", toviTrendSeasonalMannKendall}};

struct ITrendAnalysisFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "0F082468-A450-471E-BCFA-28B25E3BE908"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(TrendRegressionType, RegressionType, .choices = trendRegressionTypes, .putsAny = true, .resolves = false,
           .whenAbsent = S_OK)
  ARGUMENT(String, DimensionName, .resolves = false)                             // absent: the first one
  ARGUMENT(std::int32_t, Frequency, .fallback = 1, .low = 1, .resolves = false)  // how many harmonics
  ARGUMENT(std::int32_t, Order, .fallback = 2, .low = 0, .resolves = false)      // of the polynomial
  ARGUMENT(bool, IgnoreNoData, .fallback = true, .resolves = false, .putsShort = true)
  // Of the first harmonic, in the dimension's unit, or in years of a time.
  ARGUMENT(double, CycleLength, .fallback = 1, .resolves = false)
  ARGUMENT(bool, RMSE, .fallback = true, .resolves = false, .putsShort = true)
  ARGUMENT(bool, R2, .resolves = false, .putsShort = true)
  ARGUMENT(bool, SlopePValue, .resolves = false, .putsShort = true)  // of the first coefficient
};

struct ITrendAnalysisFunctionArguments2 : Interface<ITrendAnalysisFunctionArguments> {
  static constexpr GUID iid = "638E4DD5-242B-4436-9648-D75F4422B48C"_guid;
  ARGUMENT(String, CycleUnit, .resolves = false)       // "years", or an empty text for the dimension's unit
  ARGUMENT(String, SeasonalPeriod, .resolves = false)  // "days" or "months"
};

class TrendAnalysisFunctionArguments final : public FunctionArguments<ITrendAnalysisFunctionArguments2> {
 public:
  using FunctionArguments::FunctionArguments;

  HRESULT put_CycleLength(double value) override {
    return value <= 0 ? E_INVALIDARG : FunctionArguments::put_CycleLength(value);
  }
  // Hosts see false where nothing is given, whatever the function then takes.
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
