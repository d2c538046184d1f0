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
  // For the next four hosts see false where nothing is given, whatever the function then takes.
  ARGUMENT(bool, IgnoreNoData, .resolves = false, .putsShort = true)  // absent: true
  // Of the first harmonic, in the dimension's unit, or in years of a time.
  ARGUMENT(double, CycleLength, .fallback = 1, .low = std::numeric_limits<double>::denorm_min(), .resolves = false)
  ARGUMENT(bool, RMSE, .resolves = false, .putsShort = true)         // absent: true
  ARGUMENT(bool, R2, .resolves = false, .putsShort = true)           // absent: false
  ARGUMENT(bool, SlopePValue, .resolves = false, .putsShort = true)  // absent: false
};

struct ITrendAnalysisFunctionArguments2 : Interface<ITrendAnalysisFunctionArguments> {
  static constexpr GUID iid = "638E4DD5-242B-4436-9648-D75F4422B48C"_guid;
  ARGUMENT(String, CycleUnit, .resolves = false)       // "years", or an empty text for the dimension's unit
  ARGUMENT(String, SeasonalPeriod, .resolves = false)  // "days" or "months"
};

}  // namespace tovi
