// What a raster of trends says about itself: which model was fitted to each pixel, and along which dimension. The
// function that fits trends writes it as the key property "TrendParameters"; those that predict or show trends read it.
//
//   binding.DefineKeyProperty(c_name_TrendParameters, parameters.ToProperty());
//
//   TrendParameters trend;
//   const HRESULT result = ReadTrendParameters(*m_input.raster, trend);  // S_FALSE: no raster of trends
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

enum TrendRegressionType : std::int32_t {
  toviTrendLinear = 0,
  toviTrendHarmonic = 1,
  toviTrendPolynomial = 2,
  toviTrendMannKendall = 3,
  toviTrendSeasonalMannKendall = 4,
};
// Whether bands hold the coefficients of a model, as opposed to the results of a test.
constexpr bool HasModel(std::int32_t type) { return type >= toviTrendLinear && type <= toviTrendPolynomial; }

// The attribute of a variable that tells the unit of the series to which trends were fitted. Predictions are in it.
inline constexpr const char16_t* c_name_SeriesUnits = u"series_units";

struct TrendParameters {
  std::int32_t regressionType = -1;  // a TrendRegressionType; -1: not stated
  std::int32_t frequency = -1;       // of harmonic trends: how many pairs of a sine and a cosine
  std::int32_t order = -1;           // of polynomial trends
  String dimension = {};
  // Of the first harmonic, in the dimension's unit. Rasters from elsewhere do not state it.
  std::optional<double> cycleLength = {};

  // The coefficients come first among the bands: slope, intercept, then the pairs; or from the highest power down.
  // 0 for tests, and when frequency or order is missing.
  std::int64_t CoefficientCount() const;
  Variant ToProperty() const;
};

// S_FALSE when the raster has no such property; E_INVALIDARG when it is an object without properties.
HRESULT ReadTrendParameters(const Raster& raster, TrendParameters& out);

// A whole number of a property set, also given as text. What is missing or no number leaves `out`; a text that is no
// whole number is a failure.
HRESULT ReadWholeNumber(IPropertySet* set, const char16_t* name, std::int32_t& out);

}  // namespace tovi
