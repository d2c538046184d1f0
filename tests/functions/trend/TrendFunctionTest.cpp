// Predictions from trends, and corrections of brightness.
#include <cmath>

#include "tests/functions/trend/Trends.h"

namespace tovi::test::one_row {
namespace {

constexpr char trendFunction[] = "TrendFunction";

// Returns arguments that request predictions for these values of the trend's dimension.
Named Predicting(const Trend& trend, const char16_t* values) {
  // DimensionDefinitionType is left out, so the values come from this semicolon-separated text and
  // not from a start, an end and a step.
  return On(MakeTrend(trend), {{u"DimensionValues", values}});
}

TEST(TrendFunction, EvaluatesTheModelOfEachKindOfTrend) {
  struct Case {
    const char* name;
    // Coefficients are listed band by band, so {{2, 1, hole}, {10, hole, 0}} is a row of three
    // pixels with the slopes 2, 1 and hole and the intercepts 10, hole and 0.
    Trend trend;
    const char16_t* at;
    // One number per pixel. A hole in a coefficient that the model uses makes the prediction a
    // hole.
    Values expected;
  };
  // The rounded pi matters: with a more exact one, the expected value would move by more than the
  // tolerance of 1e-12 used below.
  const double wave = std::sin(2 * 3.14159265 / 365.25 * 30), swing = std::cos(2 * 3.14159265 / 365.25 * 30);
  // The linear cases give 2 · 3 + 10 = 16, the polynomial 1 · 3² + 0 · 3 + 5 = 14. With a cycle of
  // 12, the value 3 is a quarter of the first wave and half of the second, which leaves 3 · sin
  // 90° + 6 · cos 180° = 3 - 6. In the last case 1 · 2.5 = 2.5 becomes 3, because the pixel type
  // holds whole numbers.
  const Case cases[] = {
      {"linear", {{{2, 1, hole}, {10, hole, 0}}, {{u"RegressionType", 0}}, u"depth"}, u"3", {16, hole, hole}},
      {"the type as a text", {{{2}, {10}}, {{u"RegressionType", u"0"}}, u"depth"}, u"3", {16}},
      {"a further band with statistics does not matter",
       {{{2}, {10}, {hole}}, {{u"RegressionType", 0}}, u"depth"},
       u"3",
       {16}},
      {"polynomial, highest power first",
       {{{1}, {0}, {5}}, {{u"RegressionType", 2}, {u"Order", 2}}, u"depth"},
       u"3",
       {14}},
      {"polynomial of order 0", {{{7}}, {{u"RegressionType", 2}, {u"Order", 0}}, u"depth"}, u"0", {7}},
      {"harmonic without waves", {{{2}, {10}}, {{u"RegressionType", 1}, {u"Frequency", 0}}, u"depth"}, u"3", {16}},
      {"harmonic, with years of 365.25 units and pi as 3.14159265",
       {{{1}, {2}, {3}, {4}}, {{u"RegressionType", 1}, {u"Frequency", 1}}, u"depth"},
       u"30",
       {32 + 3 * wave + 4 * swing}},
      {"harmonic with a cycle of its own: a quarter and a half of it",
       {{{0}, {0}, {3}, {4}, {5}, {6}}, {{u"RegressionType", 1}, {u"Frequency", 2}, {u"CycleLength", 12.0}}, u"depth"},
       u"3",
       {3 - 6}},
      {"limited to the pixel type",
       {{{100, 1, 0}, {0, 0, 3}}, {{u"RegressionType", 0}}, u"depth", rstU8},
       u"2.5",
       {250, 3, 3}},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    const auto predicted = Apply(trendFunction, Predicting(c.trend, c.at));
    // The prediction has a single band, however many coefficients the model has.
    EXPECT_EQ(predicted->BandCount(), 1);
    ExpectValues(Read(predicted), c.expected, 1e-12);
  }
}

// Looks only at the first variable, which must have the dimension. The values are returned as a
// copy, so the raster may be a temporary.
std::vector<DimensionValue> ValuesOf(const ComPtr<Raster>& raster, const char16_t* dimension) {
  return raster->Slices()->cube.variables[0].Find(dimension)->values;
}

TEST(TrendFunction, HasASliceForEachRequestedValue) {
  // With slope 1 and intercept 0, each prediction equals its time in days, so a pixel shows
  // directly which slice was read.
  const Trend perDay{{{1}, {0}}, {{u"RegressionType", 0}}};
  // The dates are out of order and one is repeated. The slices come out sorted and without
  // duplicates: 1899-12-31 is day 1 and 1900-01-01 is day 2.
  const auto listed = Apply(trendFunction, Predicting(perDay, u"1900-01-01;1899-12-31;1900-01-01"));
  EXPECT_EQ(ValuesOf(listed, u"StdTime"), (std::vector<DimensionValue>{{1, 1}, {2, 2}}));
  ExpectValues(Read(listed), {1});
  ExpectValues(Read(At(listed, u"StdTime", 2)), {2});
  ExpectValues(Read(At(listed, u"StdTime", 1)), {1});

  // No interval is given, so the step is one month. Steps follow the calendar: from day 2, January
  // adds 31 days to reach 33, and February adds 28 to reach 61. The next step would pass the end,
  // which is day 62.
  const Named monthly{{u"DimensionDefinitionType", 1},  // equal steps
                      {u"DimensionStart", u"1900-01-01"},
                      {u"DimensionEnd", u"1900-03-02"},
                      {u"DimensionUnit", u"months"}};
  const auto months = Apply(trendFunction, On(MakeTrend(perDay), monthly));
  EXPECT_EQ(ValuesOf(months, u"StdTime"), (std::vector<DimensionValue>{{2, 2}, {33, 33}, {61, 61}}));
  ExpectValues(Read(At(months, u"StdTime", 61)), {61});

  const Trend perMetre{{{1}, {0}}, {{u"RegressionType", 0}}, u"depth"};
  // The end belongs to the range, so steps of 0.5 from 0 to 1 give the three values 0, 0.5 and 1.
  const Named steps{{u"DimensionDefinitionType", 1},
                    {u"DimensionStart", u"0"},
                    {u"DimensionEnd", u"1"},
                    {u"DimensionInterval", 0.5},
                    {u"DimensionUnit", u"fathoms"}};  // only a label, except for times
  EXPECT_EQ(ValuesOf(Apply(trendFunction, On(MakeTrend(perMetre), steps)), u"depth").size(), 3u);
}

TEST(TrendFunction, KeepsTheOtherDimensions) {
  // The model is t at the depth 10 and 2t + 5 at the depth 20. Two times at two depths make four
  // slices.
  const auto trend = MakeDeepTrend({1, 0}, {2, 5}, {{u"RegressionType", 0}});
  const auto predicted = Apply(trendFunction, On(trend, {{u"DimensionValues", u"1900-01-01;1900-01-02"}}));
  EXPECT_EQ(predicted->SliceCount(), 4);
  ExpectValues(Read(At(predicted, u"StdTime", 3)), {3});
  // This is the first time, day 2, so the lower model gives 2 · 2 + 5 = 9.
  ExpectValues(Read(At(predicted, u"depth", 20)), {9});
}

TEST(TrendFunction, RefusesWhatItCannotPredict) {
  const Trend linear{{{1}, {0}}, {{u"RegressionType", 0}}, u"depth"};
  // Varies only the parameters. Even with an empty list, MakeTrend still sets the property with
  // its DimensionName, so that case tests a trend without a RegressionType.
  const auto of = [](const Properties& parameters) { return Predicting({{{1}, {0}}, parameters, u"depth"}, u"1"); };
  ExpectRefused(trendFunction, of({{u"RegressionType", 3}}), "Raster", E_NO_PREDICTION);  // Mann-Kendall test
  ExpectRefused(trendFunction, of({{u"RegressionType", 4}}), "Raster", E_NO_PREDICTION);  // seasonal test
  ExpectRefused(trendFunction, of({}), "Raster", E_NO_TREND);
  // An empty text is refused with a code of its own, unlike a text that is not a number.
  ExpectRefused(trendFunction, Predicting(linear, u""), "DimensionValues", E_TREND_DIMENSION_EMPTY);
  ExpectRefused(trendFunction, Predicting(linear, u"deep"), "DimensionValues");
  ExpectRefused(trendFunction, On(MakeTrend(linear), {{u"DimensionDefinitionType", 2}}), "DimensionDefinitionType",
                E_NOTIMPL);
  // Five such numbers are accepted for a plain raster, as in OnePlaneCountsForAllBands. Here they
  // meet a raster of a trend, and the plane is named as the culprit.
  ExpectRefused(trendFunction, On(MakeTrend(linear), {{u"PlaneParameters", Numbers({1, 0, 0, 0, 0})}}),
                "PlaneParameters");
  ExpectRefused(trendFunction, On(MakeRandomRasterWithHoles()), "Raster", E_NO_TREND);

  // Some bands of the model are missing. This is noticed only when pixels are read.
  ComPtr<BasicRasterDataset> dataset;
  // One wave needs four bands, namely slope, intercept, sine and cosine, but there are two. Bind
  // still succeeds, so callers must check the result of Read as well.
  ASSERT_EQ(Bind(trendFunction, of({{u"RegressionType", 1}, {u"Frequency", 1}}), dataset), S_OK);
  const auto block = PixelBlock::Create(1, 1, 1, rstF64);
  EXPECT_EQ(dataset->FullRaster()->Read(0, 0, *block), E_INVALIDARG);

  const auto arguments = CreateArguments(trendFunction, {});
  EXPECT_EQ(arguments->PutValue(u"DimensionInterval", Variant(2.0)), S_OK);
}

// PlaneParameters are the change per column, the change per row, an offset, and the column and row without change.
TEST(TrendFunction, ForgetsTheFormerInput) {
  // One function object is bound twice, first to a trend and then to a plain image. If anything of
  // the trend survived the second binding, the result would not be the image plus 5.
  const auto function = CreateFunction(trendFunction);
  Output(function, CreateArguments(trendFunction, Predicting({{{1}, {0}}, {{u"RegressionType", 0}}, u"depth"}, u"1")));
  const Named plane = On(Line(rstF32, {{1, 2}}), {{u"PlaneParameters", Numbers({0, 0, 5, 0, 0})}});
  ExpectValues(Read(Output(function, CreateArguments(trendFunction, plane))), {6, 7});
}

// A correction is added after weighting the distance from the column and row without change. The
// pixel in the first column of the second row becomes 1 + 10 · (0 - 1) + 1 · (1 - 0) = -8, which
// is clamped to 0. Holes stay holes.
TEST(TrendFunction, AddsAPlaneToEachBand) {
  const auto image =
      MakeRaster({.columns = 3, .rows = 2, .type = rstU8, .bands = {{250, 5, hole, 1, 2, 3}, {9, 9, 9, 9, 9, 9}}});
  // The first band rises by 10 per column from the second one on, and by 1 per row. The second band is raised by 2.
  const Variant planes = Numbers({10, 1, 0, 1, 0, 0, 0, 2, 0, 0});
  const auto corrected = Apply(trendFunction, On(image, {{u"PlaneParameters", planes}}));
  ExpectValues(Read(corrected, 0), {240, 5, hole, 0, 3, 14});
  // In blocks of one pixel, a column counted from the block instead of the image would be 0
  // everywhere.
  ExpectValues(Read(corrected, 1, /*blockSize=*/1), {11, 11, 11, 11, 11, 11});
  // A selected band must keep its own plane. With the first plane, these pixels would not all be
  // 11.
  constexpr std::int32_t second[] = {1};
  ExpectValues(Read(corrected->WithBands(second)), {11, 11, 11, 11, 11, 11});
}

TEST(TrendFunction, OnePlaneCountsForAllBands) {
  const auto image = MakeRaster({.columns = 2, .rows = 1, .type = rstF32, .bands = {{1, 2}, {3, 4}, {5, 6}}});
  const auto corrected = Apply(trendFunction, On(image, {{u"PlaneParameters", Numbers({1, 0, 5, 0, 0})}}));
  ExpectValues(Read(corrected, 2), {10, 12});
  // Planes come either once for all bands or once per band. Ten numbers are two planes, which suit
  // neither rule for three bands.
  ExpectRefused(trendFunction, On(image, {{u"PlaneParameters", Numbers({1, 0, 5, 0, 0, 1, 0, 5, 0, 0})}}),
                "It has 10 numbers, and the raster has 3 bands");
}

TEST(TrendFunction, CorrectsEachSlice) {
  const auto cube = MakeCube({Line(rstF32, {{1, 2}}), Line(rstF32, {{10, 20}})});
  // The plane adds 5 in column 0 and 6 in column 1, in both slices alike.
  const auto corrected = Apply(trendFunction, On(cube, {{u"PlaneParameters", Numbers({1, 0, 5, 0, 0})}}));
  ExpectValues(Read(At(corrected, u"StdTime", 1)), {6, 8});
  ExpectValues(Read(At(corrected, u"StdTime", 2)), {15, 26});
}

// The curve is amplitude · ((centre - column) / half the number of columns) ^ exponent. Exponents below 1 count as 1.
TEST(TrendFunction, AddsACurveAcrossTheColumns) {
  struct Case {
    std::vector<double> curve;  // amplitude, exponent, centre
    Values expected;
  };
  // With four columns, half the number is 2. In column 3, an exponent of 2 gives 20 · (-0.5)² = 5,
  // while an exponent of 1 keeps the sign and gives -10. With 1.5, the power of a negative number
  // is undefined, and the pixel stays as it was.
  const Case cases[] = {
      {{20, 2, 2}, {120, 105, 100, 105}},
      {{20, 1, 2}, {120, 110, 100, 90}},
      {{20, 0.5, 2}, {120, 110, 100, 90}},
      // the curve has no value to the right of its centre
      {{16, 1.5, 2}, {116, 100 + 16 * std::pow(0.5, 1.5), 100, 100}},
      {{20}, {100, 90, 80, 70}},  // missing parameters are 0
  };
  for (const Case& c : cases) {
    const auto image = Line(rstF64, {{100, 100, 100, 100}});
    ExpectValues(Read(Apply(trendFunction, On(image, {{u"CurveParameters", Numbers(c.curve)}}))), c.expected, 1e-12);
  }
}

// Columns and rows refer to the image, whatever cells the caller uses.
TEST(TrendFunction, ASmallerViewHasTheSameCorrection) {
  const auto flat = MakeRaster({.columns = 9, .rows = 6, .type = rstU8, .bands = {Values(54, 100)}});
  const auto plane = Apply(trendFunction, On(flat, {{u"PlaneParameters", Numbers({1, 10, 0, 0, 0})}}));
  // Each cell stands for 3 by 3 pixels and takes the correction at its middle pixel, here columns
  // 1, 4 and 7 and rows 1 and 4. The first cell is 100 + 1 + 10 · 1 = 111.
  ExpectValues(Read(Resized(*plane, 3, 2)), {111, 114, 117, 141, 144, 147});
  const auto curve = Apply(trendFunction, On(flat, {{u"CurveParameters", Numbers({45, 1, 4})}}));
  // Half of the nine columns is 4.5, so the first cell gets 45 · (4 - 1) / 4.5 = 30.
  ExpectValues(Read(Resized(*curve, 3, 1)), {130, 100, 70});
}

TEST(TrendFunction, ReadsConsistently) {
  // Two bands with a plane each need ten numbers.
  ExpectConsistentReads(Apply(trendFunction, On(MakeRandomRasterWithHoles(2),
                                                {{u"PlaneParameters", Numbers({1, 2, 3, 4, 5, 6, 7, 8, 9, 10})}})));
  ExpectConsistentReads(
      Apply(trendFunction, On(MakeRandomTrendWithHoles(4, {{u"RegressionType", 1}, {u"Frequency", 1}}),
                              {{u"DimensionValues", u"2001-05-06;2002"}})));
}

}  // namespace
}  // namespace tovi::test::one_row
