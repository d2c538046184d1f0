// The indices of the band arithmetic function. To add one, insert a row anywhere in the table.
#pragma once

#include "platform/toolkit/binding/PackedValues.h"
#include "platform/toolkit/loops/Maps.h"

namespace tovi::indices {

// The inputs of a formula besides the bands' values.
struct IndexConstants {
  double p[3] = {};                 // the numbers after the bands in the list
  bool areSinglePrecision = false;  // whether the input has single precision
};
using Constants = const IndexConstants&;

struct IndexFormula {
  std::int32_t bands = 0;                         // number of bands that it reads
  std::int32_t parameters = 0;                    // number of constants that must follow them in the list
  bool takesFraction = false;                     // whether the first constant must be between 0 and 1
  Formula neededValues = Formula::NeedsUnpacked;  // the kind of values that it needs
  // Computes a block of the output from bands 0, 1, … of the input.
  HRESULT (*compute)(const Input& input, const Request& request, PixelBlock& out, Constants constants) = nullptr;
};
inline constexpr bool takesFraction = true;

// Creates the read function of a formula: compute(constants, a, b, …).
template <std::int32_t bands, std::int32_t parameters = 0, bool hasFraction = false, class Compute>
constexpr IndexFormula FormulaOf(Compute, Formula neededValues = Formula::NeedsUnpacked) {
  return {bands, parameters, hasFraction, neededValues,
          [](const Input& input, const Request& request, PixelBlock& out, Constants constants) {
            return MapBands<bands>(input, request, out, Store::RoundWrap,
                                   [constants](auto... values) { return Compute()(constants, values...); });
          }};
}
template <std::int32_t bands, std::int32_t parameters = 0, class Compute>
constexpr IndexFormula NeedsReflectances(Compute compute) {
  return FormulaOf<bands, parameters>(compute, Formula::NeedsReflectances);
}

// The division comes before the test so that the loop can be vectorised. NaN is not zero, and is returned.
inline double Quotient(double dividend, double divisor) {
  const double quotient = dividend / divisor;
  return divisor == 0 ? 0 : quotient;
}

// ---- The formulas. Do not reorder their operations, because rounding would change.

inline constexpr IndexFormula normalizedDifference =
    FormulaOf<2>([](Constants, double a, double b) { return Quotient(a - b, a + b); });

inline constexpr IndexFormula reversedDifference =
    FormulaOf<2>([](Constants, double a, double b) { return Quotient(b - a, b + a); });

inline constexpr IndexFormula ratio = FormulaOf<2>([](Constants, double a, double b) { return Quotient(a, b); });

inline constexpr IndexFormula ratioLessOne = FormulaOf<2>([](Constants, double a, double b) {
  const double difference = a / b - 1;
  return b == 0 ? 0 : difference;
});

// p[0] is the soil factor.
inline constexpr IndexFormula soilAdjusted = NeedsReflectances<2, 1>(
    [](Constants c, double a, double b) { return Quotient((a - b) * (c.p[0] + 1), a + b + c.p[0]); });

// Baret and Guyot 1991. p[0] is the slope and p[1] the intercept of the soil line; p[2] is the adjustment factor.
inline constexpr IndexFormula transformedSoilAdjusted = NeedsReflectances<2, 3>([](Constants c, double a, double b) {
  const double slope = c.p[0], intercept = c.p[1];
  const double constant = (slope * slope + 1) * c.p[2] - intercept * slope;
  return Quotient((a - slope * b - intercept) * slope, a * slope + b + constant);
});

inline constexpr IndexFormula modifiedSoilAdjusted = NeedsReflectances<2>([](Constants, double a, double b) {
  const double t = a + a + 1;
  return (t - std::sqrt(t * t - (a - b) * 8)) * 0.5;
});

inline constexpr IndexFormula globalMonitoring = NeedsReflectances<2>([](Constants, double a, double b) {
  const double squares = a * a - b * b, sum = b + a + 0.5, rest = 1 - b;
  const double eta = (squares + squares + a * 1.5 + b * 0.5) / sum;
  const double index = (1 - eta * 0.25) * eta - (b - 0.125) / rest;
  return sum == 0 || rest == 0 ? 0 : index;
});

// Computes the distance from the soil line with slope p[0] and intercept p[1].
inline constexpr IndexFormula perpendicular = NeedsReflectances<2, 2>([](Constants c, double a, double b) {
  const double scale = 1 / std::sqrt(c.p[0] * c.p[0] + 1);
  return (a - b * c.p[0] - c.p[1]) * scale;
});

inline constexpr IndexFormula greenness =
    FormulaOf<6>([](Constants, double a, double b, double c, double d, double e, double f) {
      return a * -0.2848 - b * 0.2435 - c * 0.5436 + d * 0.7243 + e * 0.084 - f * 0.18;
    });

// For single-precision bands, the product is also rounded to single precision.
inline double Hundredfold(Constants c, double value) {
  return c.areSinglePrecision ? static_cast<double>(static_cast<float>(100 * value)) : 100 * value;
}
inline double OneIfZero(double value) { return value == 0 ? 1 : value; }
// Returns three ratios, which are shown as red, green and blue.
inline constexpr IndexFormula rockRatios =
    FormulaOf<5>([](Constants k, double a, double b, double c, double d, double e) {
      return std::array{Hundredfold(k, d) / OneIfZero(e), Hundredfold(k, d) / OneIfZero(a),
                        b / OneIfZero(c) * 100 * (d / OneIfZero(c))};
    });

inline constexpr IndexFormula atmosphericallyResistant =
    FormulaOf<3>([](Constants, double a, double b, double c) { return Quotient(b - a, b + a - c); });

inline constexpr IndexFormula modifiedTriangular = NeedsReflectances<3>([](Constants, double a, double b, double c) {
  const double t = a + a + 1;
  const double root = std::sqrt(t * t - (a * 6 - std::sqrt(b) * 5) - 0.5);
  return Quotient((a - c) * 1.2 - (b - c) * 2.5, root) * 1.5;
});

inline constexpr IndexFormula triangularCore =
    FormulaOf<3>([](Constants, double a, double b, double c) { return (a - b) * 100 - (a - c) * 10; });

inline constexpr IndexFormula enhanced = NeedsReflectances<3>(
    [](Constants, double a, double b, double c) { return Quotient(a - b, b * 6 + a - c * 7.5 + 1) * 2.5; });

// Compares band a with a weighted mean of b and c. p[0] is the weight of b; the default is 0.5.
inline constexpr IndexFormula weightedDifference =
    FormulaOf<3, /*parameters=*/0, takesFraction>([](Constants k, double a, double b, double c) {
      const double weight = k.p[0] == 0 ? 0.5 : k.p[0], rest = 1 - weight;
      return Quotient(a - weight * b - rest * c, weight * b + a + rest * c);
    });

// Returns the closeness to the reflectances of charcoal.
inline constexpr IndexFormula burnedArea = NeedsReflectances<2>([](Constants, double a, double b) {
  const double u = 0.1 - a, v = 0.06 - b;
  return Quotient(1, u * u + v * v);
});

// ---- The table

// The help text lists the bands in the formula's order, followed by the constants.
struct BandIndex : Choice {
  IndexFormula formula = {};
  // The bands, counted from 1, if there is neither a list nor a known wavelength. If all are 0, a list is required.
  std::array<std::int8_t, 6> defaultBands = {};
  bool supports32Bits = false;                    // whether the output may have 32-bit integers
  rstPixelType typeForDefaultBands = rstUnknown;  // of the output for the default bands; unknown: as the input
  std::int32_t outputBands = 1;

  constexpr TextView Bands() const { return TextView(help).substr(0, TextView(help).find(u';')); }
  bool SupportsTypes(rstPixelType from, rstPixelType to) const {
    const auto isSupported = [](rstPixelType type) { return IsReal(type) && type != rstS8; };
    return isSupported(from) && isSupported(to) && (supports32Bits || (to != rstU32 && to != rstS32));
  }
};

inline constexpr std::int32_t userDefined = 0, ndvi = 1;
inline constexpr bool with32Bits = true, without32Bits = false;
inline constexpr std::array<std::int8_t, 6> firstTwo = {1, 2}, lastToFirst = {3, 2, 1};

// Documents contain these numbers, so never change them.
inline constexpr BandIndex table[] = {
    {{u"UserDefined", userDefined, u"an expression"}},
    {{u"NDVI", ndvi, u"NIR, red"}, normalizedDifference},
    {{u"SAVI", 2, u"NIR, red; soil factor"}, soilAdjusted},
    {{u"TSAVI", 3, u"NIR, red; slope and intercept of the soil line, adjustment"}, transformedSoilAdjusted},
    {{u"MSAVI", 4, u"NIR, red"}, modifiedSoilAdjusted},
    {{u"GEMI", 5, u"NIR, red"}, globalMonitoring},
    {{u"PVI", 6, u"NIR, red; slope and intercept of the soil line"}, perpendicular},
    {{u"GVI", 7, u"blue, green, red, NIR, SWIR 1, SWIR 2"}, greenness, {1, 2, 3, 4, 5, 7}, without32Bits, rstF64},
    {{u"Sultan", 8, u"blue, red, NIR, SWIR 1, SWIR 2"},
     rockRatios,
     {1, 3, 4, 5, 6},
     without32Bits,
     rstU8,
     /*outputBands=*/3},
    {{u"VARI", 9, u"red, green, blue"}, atmosphericallyResistant, lastToFirst, with32Bits},
    {{u"GNDVI", 10, u"NIR, green"}, normalizedDifference, firstTwo},
    {{u"SR", 11, u"NIR, red"}, ratio, firstTwo},
    {{u"NDVIre", 12, u"NIR, red edge"}, normalizedDifference, firstTwo},
    {{u"SRre", 13, u"NIR, red edge"}, ratio, firstTwo},
    {{u"MTVI2", 14, u"NIR, red, green"}, modifiedTriangular, lastToFirst, with32Bits},
    {{u"RTVICore", 15, u"NIR, red edge, green"}, triangularCore, lastToFirst, with32Bits},
    {{u"CIre", 16, u"NIR, red edge"}, ratioLessOne, firstTwo},
    {{u"CIg", 17, u"NIR, green"}, ratioLessOne, firstTwo},
    {{u"NDWI", 18, u"NIR, green"}, reversedDifference, firstTwo, with32Bits},
    {{u"EVI", 19, u"NIR, red, blue"}, enhanced, lastToFirst, with32Bits},
    {{u"IronOxide", 20, u"red, blue"}, ratio, firstTwo, with32Bits},
    {{u"FerrousMinerals", 21, u"SWIR 1, NIR"}, ratio, firstTwo, with32Bits},
    {{u"ClayMinerals", 22, u"SWIR 1, SWIR 2"}, ratio, firstTwo, with32Bits},
    {{u"WNDWI", 23, u"green, NIR, SWIR 1; weight of NIR"}, weightedDifference, lastToFirst, with32Bits},
    {{u"BAI", 24, u"red, NIR"}, burnedArea, firstTwo, with32Bits},
    {{u"NBR", 25, u"NIR, SWIR 2"}, normalizedDifference, firstTwo, with32Bits},
    {{u"NDBI", 26, u"SWIR 1, NIR"}, normalizedDifference, firstTwo, with32Bits},
    {{u"NDMI", 27, u"NIR, SWIR 1"}, normalizedDifference, firstTwo, with32Bits},
    {{u"NDSI", 28, u"green, SWIR 1"}, normalizedDifference, firstTwo, with32Bits},
    {{u"MNDWI", 29, u"green, SWIR 1"}, normalizedDifference, firstTwo, with32Bits},
};

// Checks that each number is unique, and that the number of listed bands matches the formula.
static_assert(std::ranges::all_of(table, [](const BandIndex& index) {
  const bool fits = std::ranges::count(index.Bands(), u',') + 1 == index.formula.bands;
  return std::ranges::count(table, index.value, &Choice::value) == 1 && (fits || index.value == userDefined);
}));

inline constexpr auto choices = [] {
  std::array<Choice, std::size(table)> all{};
  std::ranges::copy(table, all.begin());
  return all;
}();

}  // namespace tovi::indices
