#include "functions/bandarithmetic/Indices.h"

#include "platform/pelmora/kernels/BandMatching.h"
#include "platform/pelmora/loops/Maps.h"
#include "platform/vorlish/Names.h"

namespace tovi {
namespace {

// Makes the read of a formula over so many bands: formula(constants, a, b, …).
template <std::int32_t bands, class Formula>
constexpr IndexFormula Over(Formula) {
  return [](const Input& input, const Request& request, PixelBlock& out, const IndexConstants& constants) {
    return MapBands<bands>(input, request, out, Store::RoundWrap,
                           [constants](auto... values) { return Formula()(constants, values...); });
  };
}

// Dividing before the test lets the compiler compute several pixels at once. A NaN is not zero and stays.
double Quotient(double dividend, double divisor) {
  const double quotient = dividend / divisor;
  return divisor == 0 ? 0 : quotient;
}

// ---- The formulas. The grouping of the operations is part of each: it decides the last bits of a result, and with
// them how a half is rounded in an integer output.

using Constants = const IndexConstants&;

constexpr IndexFormula normalizedDifference =
    Over<2>([](Constants, double a, double b) { return Quotient(a - b, a + b); });

constexpr IndexFormula reversedDifference =
    Over<2>([](Constants, double a, double b) { return Quotient(b - a, b + a); });

constexpr IndexFormula ratio = Over<2>([](Constants, double a, double b) { return Quotient(a, b); });

constexpr IndexFormula ratioLessOne = Over<2>([](Constants, double a, double b) {
  const double difference = a / b - 1;
  return b == 0 ? 0 : difference;
});

// The soil factor is p[0].
constexpr IndexFormula soilAdjusted =
    Over<2>([](Constants c, double a, double b) { return Quotient((a - b) * (c.p[0] + 1), a + b + c.p[0]); });

// Baret and Guyot 1991. The soil line has slope p[0] and intercept p[1]; p[2] adjusts.
constexpr IndexFormula transformedSoilAdjusted = Over<2>([](Constants c, double a, double b) {
  const double slope = c.p[0], intercept = c.p[1];
  const double constant = (slope * slope + 1) * c.p[2] - intercept * slope;
  return Quotient((a - slope * b - intercept) * slope, a * slope + b + constant);
});

constexpr IndexFormula modifiedSoilAdjusted = Over<2>([](Constants, double a, double b) {
  const double t = a + a + 1;
  return (t - std::sqrt(t * t - (a - b) * 8)) * 0.5;
});

constexpr IndexFormula globalMonitoring = Over<2>([](Constants, double a, double b) {
  const double squares = a * a - b * b, sum = b + a + 0.5, rest = 1 - b;
  const double eta = (squares + squares + a * 1.5 + b * 0.5) / sum;
  const double index = (1 - eta * 0.25) * eta - (b - 0.125) / rest;
  return sum == 0 || rest == 0 ? 0 : index;
});

// Distance from the soil line, with slope p[0] and intercept p[1].
constexpr IndexFormula perpendicular = Over<2>([](Constants c, double a, double b) {
  const double scale = 1 / std::sqrt(c.p[0] * c.p[0] + 1);
  return (a - b * c.p[0] - c.p[1]) * scale;
});

constexpr IndexFormula greenness = Over<6>([](Constants, double a, double b, double c, double d, double e, double f) {
  return a * -0.2848 - b * 0.2435 - c * 0.5436 + d * 0.7243 + e * 0.084 - f * 0.18;
});

// Three ratios in one image. The hundredfold of a single-precision band is a single-precision number.
double Hundredfold(Constants c, double value) {
  return c.single ? static_cast<double>(static_cast<float>(100 * value)) : 100 * value;
}
double OneForZero(double value) { return value == 0 ? 1 : value; }
constexpr IndexFormula rockRatios = Over<5>([](Constants k, double a, double b, double c, double d, double e) {
  return std::array{Hundredfold(k, d) / OneForZero(e), Hundredfold(k, d) / OneForZero(a),
                    b / OneForZero(c) * 100 * (d / OneForZero(c))};
});

constexpr IndexFormula atmosphericallyResistant =
    Over<3>([](Constants, double a, double b, double c) { return Quotient(b - a, b + a - c); });

constexpr IndexFormula modifiedTriangular = Over<3>([](Constants, double a, double b, double c) {
  const double t = a + a + 1;
  const double root = std::sqrt(t * t - (a * 6 - std::sqrt(b) * 5) - 0.5);
  return Quotient((a - c) * 1.2 - (b - c) * 2.5, root) * 1.5;
});

constexpr IndexFormula triangularCore =
    Over<3>([](Constants, double a, double b, double c) { return (a - b) * 100 - (a - c) * 10; });

constexpr IndexFormula enhanced =
    Over<3>([](Constants, double a, double b, double c) { return Quotient(a - b, b * 6 + a - c * 7.5 + 1) * 2.5; });

// Band a against a mix of b and c; the weight of b is p[0], a half when it is not given.
constexpr IndexFormula weightedDifference = Over<3>([](Constants k, double a, double b, double c) {
  const double weight = k.p[0] == 0 ? 0.5 : k.p[0], rest = 1 - weight;
  return Quotient(a - weight * b - rest * c, weight * b + a + rest * c);
});

// Closeness to the reflectances of charcoal.
constexpr IndexFormula burnedArea = Over<2>([](Constants, double a, double b) {
  const double u = 0.1 - a, v = 0.06 - b;
  return Quotient(1, u * u + v * v);
});

// ---- The methods

constexpr bool alsoLongs = true, takesShare = true;

constexpr IndexMethod WithList(IndexFormula formula, std::int32_t parameters = 0) {
  return {.bands = 2, .parameters = parameters, .formula = formula};
}
constexpr IndexMethod TwoBands(IndexFormula formula, bool makesLongs = false) {
  return {.bands = 2, .formula = formula, .defaultBands = {1, 2}, .makesLongs = makesLongs};
}
constexpr IndexMethod ThreeBands(IndexFormula formula, bool share = false) {
  return {.bands = 3, .formula = formula, .defaultBands = {3, 2, 1}, .makesLongs = true, .takesShare = share};
}
constexpr IndexMethod sixBands{
    .bands = 6, .formula = greenness, .defaultBands = {1, 2, 3, 4, 5, 7}, .defaultType = rstF64};
constexpr IndexMethod threeRatios{
    .bands = 5, .formula = rockRatios, .outputBands = 3, .defaultBands = {1, 3, 4, 5, 6}, .defaultType = rstU8};

constexpr const char16_t *blue = c_band_Blue, *green = c_band_Green, *red = c_band_Red, *redEdge = c_band_RedEdge,
                         *nir = c_band_NearInfrared, *swir1 = c_band_ShortWaveInfrared_1,
                         *swir2 = c_band_ShortWaveInfrared_2;

// In the order of toviBandArithmeticMethod, from 1.
constexpr IndexMethod methods[] = {
    WithList(normalizedDifference).Of(nir, red),                          // NDVI
    WithList(soilAdjusted, 1).Of(nir, red).OfReflectances(),              // SAVI
    WithList(transformedSoilAdjusted, 3).Of(nir, red).OfReflectances(),   // TSAVI
    WithList(modifiedSoilAdjusted).Of(nir, red).OfReflectances(),         // MSAVI
    WithList(globalMonitoring).Of(nir, red).OfReflectances(),             // GEMI
    WithList(perpendicular, 2).Of(nir, red).OfReflectances(),             // PVI
    sixBands.Of(blue, green, red, nir, swir1, swir2),                     // GVI
    threeRatios.Of(blue, red, nir, swir1, swir2),                         // Sultan
    ThreeBands(atmosphericallyResistant).Of(red, green, blue),            // VARI
    TwoBands(normalizedDifference).Of(nir, green),                        // GNDVI
    TwoBands(ratio).Of(nir, red),                                         // SR
    TwoBands(normalizedDifference).Of(nir, redEdge),                      // NDVIre
    TwoBands(ratio).Of(nir, redEdge),                                     // SRre
    ThreeBands(modifiedTriangular).Of(nir, red, green).OfReflectances(),  // MTVI2
    ThreeBands(triangularCore).Of(nir, redEdge, green),                   // RTVICore
    TwoBands(ratioLessOne).Of(nir, redEdge),                              // CIre
    TwoBands(ratioLessOne).Of(nir, green),                                // CIg
    TwoBands(reversedDifference, alsoLongs).Of(nir, green),               // NDWI
    ThreeBands(enhanced).Of(nir, red, blue).OfReflectances(),             // EVI
    TwoBands(ratio, alsoLongs).Of(red, blue),                             // IronOxide
    TwoBands(ratio, alsoLongs).Of(swir1, nir),                            // FerrousMinerals
    TwoBands(ratio, alsoLongs).Of(swir1, swir2),                          // ClayMinerals
    ThreeBands(weightedDifference, takesShare).Of(green, nir, swir1),     // WNDWI
    TwoBands(burnedArea, alsoLongs).Of(red, nir).OfReflectances(),        // BAI
    TwoBands(normalizedDifference, alsoLongs).Of(nir, swir2),             // NBR
    TwoBands(normalizedDifference, alsoLongs).Of(swir1, nir),             // NDBI
    TwoBands(normalizedDifference, alsoLongs).Of(nir, swir1),             // NDMI
    TwoBands(normalizedDifference, alsoLongs).Of(green, swir1),           // NDSI
    TwoBands(normalizedDifference, alsoLongs).Of(green, swir1),           // MNDWI
};

}  // namespace

bool IndexMethod::Computes(rstPixelType from, rstPixelType to) const {
  const auto isServed = [](rstPixelType type) { return IsReal(type) && type != rstS8; };
  return isServed(from) && isServed(to) && (makesLongs || (to != rstU32 && to != rstS32));
}

const IndexMethod* FindIndexMethod(std::int32_t number) {
  return number >= 1 && number <= static_cast<std::int32_t>(std::size(methods)) ? &methods[number - 1] : nullptr;
}

}  // namespace tovi
