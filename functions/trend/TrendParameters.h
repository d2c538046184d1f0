// Describes a raster of trends: which model was fitted to each pixel, and along which dimension. The function that fits
// trends stores this as the key property "TrendParameters", and functions that predict or show trends read it.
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
// Returns whether the bands contain the coefficients of a model, and not the results of a test.
constexpr bool IsFittedModel(std::int32_t type) { return type >= toviTrendLinear && type <= toviTrendPolynomial; }

// A variable's attribute with the unit of the series to which trends were fitted. Predictions have this unit.
inline constexpr const char16_t* c_name_SeriesUnits = u"series_units";

struct TrendParameters {
  std::int32_t regressionType = -1;  // a TrendRegressionType; -1: not stated
  std::int32_t frequency = -1;       // of harmonic trends: how many pairs of a sine and a cosine
  std::int32_t order = -1;           // of polynomial trends
  String dimension = {};
  // Length of the first harmonic, in the dimension's unit. Rasters from other programs do not state it.
  std::optional<double> cycleLength = {};

  // Returns the number of coefficients, which are in the first bands: slope, intercept, then the pairs; or from the
  // highest power down. 0 for tests, and if frequency or order is missing.
  std::int64_t CoefficientCount() const;
  Variant ToProperty() const;
};

// S_FALSE if the raster has no such property; E_INVALIDARG if it is an object without properties.
HRESULT ReadTrendParameters(const Raster& raster, TrendParameters& out);

// Reads an integer from a property set, also from a text. `out` is unchanged if the property is missing or not a
// number; a text that is not an integer is an error.
HRESULT ReadWholeNumber(IPropertySet* set, const char16_t* name, std::int32_t& out);

}  // namespace tovi
