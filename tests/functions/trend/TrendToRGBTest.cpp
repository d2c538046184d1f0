// Trends as colours. Expected colours were computed with Python's colorsys.
#include "tests/functions/trend/Trends.h"

namespace tovi::test::one_row {
namespace {

constexpr char toRGB[] = "TrendToRGBFunction";
// When ModelType is left out, the tests get the bands of increase and decrease instead of a wave.
constexpr std::int32_t harmonicModel = 1;

// Names are collected in band order, so an index here is also the band to pass to Read.
std::vector<String> BandNames(const ComPtr<Raster>& raster) {
  std::vector<String> names;
  for (std::int32_t band = 0; band < raster->BandCount(); ++band)
    names.push_back(To<String>(raster->BandProperty(c_name_BandName, band)));
  return names;
}

TEST(TrendToRGB, SeparatesIncreaseFromDecrease) {
  // The fitted value is that at 100, where the trend begins. A missing coefficient matters only if it is used.
  const Trend linear{{{3.5, -3.5, hole, 1}, {10, 10, 10, hole}, {7, hole, 7, 7}}, {{u"RegressionType", 0}}};
  // Slopes are split by sign: 3.5 goes to the first band and -3.5, as 3.5, to the third, with 0 in
  // the other one. The fitted values are 3.5 · 100 + 10 = 360 and -350 + 10 = -340. A missing
  // slope empties the pixel in each band, while a missing intercept empties only the fitted value.
  // Bands after the intercept follow unchanged where there is a slope.
  const auto picture = Apply(toRGB, On(MakeTrend(linear)));
  ASSERT_EQ(picture->BandCount(), 4);
  ExpectValues(Read(picture, 0), {3.5, 0, hole, 1});
  ExpectValues(Read(picture, 1), {360, -340, hole, hole});
  ExpectValues(Read(picture, 2), {0, 3.5, hole, 0});
  ExpectValues(Read(picture, 3), {7, hole, hole, 7});
  EXPECT_EQ(BandNames(picture)[0], u"Increase_Trend");
  EXPECT_EQ(BandNames(picture)[1], u"Intercept");
  EXPECT_EQ(BandNames(picture)[2], u"Decrease_Trend");

  // This kind of trend has no intercept, so no fitted value is put between increase and decrease,
  // and its second band moves to index 2.
  const Trend mannKendall{{{3.5, -2}, {0.1, 0.2}}, {{u"RegressionType", 3}}};
  const auto ofTest = Apply(toRGB, On(MakeTrend(mannKendall)));
  ASSERT_EQ(ofTest->BandCount(), 3);
  ExpectValues(Read(ofTest, 0), {3.5, 0});
  ExpectValues(Read(ofTest, 1), {0, 2});
  ExpectValues(Read(ofTest, 2), {0.1, 0.2});
  EXPECT_EQ(BandNames(ofTest)[1], u"Decrease_Trend");

  // Results that do not fit the pixel type are clamped.
  const Trend narrow{{{-100, 100}, {0, 50}}, {{u"RegressionType", 0}}, u"StdTime", rstS8};
  // The fitted values would be -100 · 100 + 0 = -10000 and 100 · 100 + 50 = 10050.
  ExpectValues(Read(Apply(toRGB, On(MakeTrend(narrow))), 1), {-128, 127});
}

// In the first pixel, the crest of the wave is in the sine, in the second one in the cosine, and so on. The last pixel
// has no slope, so its wave is invisible.
Trend Waves(Properties parameters = {{u"RegressionType", 1}, {u"Frequency", 1}}) {
  // The strengths of the waves, √(sine² + cosine²), are 30, 40, 30, 40, 10 and 0. The last pixel
  // would have the strongest one, so it also shows that pixels without a slope do not count
  // towards the maximum.
  return {{{0, 0, 0, 0, 0, 0, hole}, {1, 1, 1, 1, 1, 1, 1}, {30, 0, -30, 0, 6, 0, 90}, {0, 40, 0, -40, 8, 0, 1}},
          std::move(parameters)};
}

TEST(TrendToRGB, ShowsTheWaveAsHueAndSaturation) {
  const Named hsv{{u"ModelType", harmonicModel}, {u"HSV", true}};
  const auto wave = Apply(toRGB, On(MakeTrend(Waves()), hsv));
  // The hue is two thirds of the angle of (sine, cosine), so a full turn spans 240 degrees. For 6
  // and 8 the angle is 53.13 degrees and the hue 35.42.
  ExpectValues(Read(wave, 0), {0, 60, 120, 180, 35.4200682363, 0, hole}, 1e-9);
  // The strongest wave, 40, gets 255, and the others get their share: 30 / 40 · 255 = 191.25. A
  // pixel without a wave gets 0, which makes it white in the colours below.
  ExpectValues(Read(wave, 1), {191.25, 255, 191.25, 255, 63.75, 0, hole}, 1e-9);
  ExpectValues(Read(wave, 2), {255, 255, 255, 255, 255, 255, hole});

  const auto colours = Apply(toRGB, On(MakeTrend(Waves()), {{u"ModelType", harmonicModel}}));
  EXPECT_EQ(colours->view.pixelType, rstU8);
  // The tolerance of 1 allows for whole numbers in the pixels, where the expected colours have
  // fractions.
  ExpectValues(Read(colours, 0), {255, 127.5, 63.75, 127.5, 255, 255, hole}, 1);
  ExpectValues(Read(colours, 1), {63.75, 255, 255, 0, 247.7, 255, hole}, 1);
  ExpectValues(Read(colours, 2), {63.75, 0, 255, 255, 191.25, 255, hole}, 1);
}

// The strengths are 5 at the depth 10 and 50 at the depth 20. Measured against the strongest wave
// of both slices, the first saturation would be 25.5 instead of 255.
TEST(TrendToRGB, SaturationIsRelativeToTheStrongestWaveOfTheSlice) {
  // Slope, intercept, sine and cosine at each depth.
  const auto trend = MakeDeepTrend({0, 0, 3, 4}, {0, 0, 30, 40}, {{u"RegressionType", 1}, {u"Frequency", 1}});
  const auto wave = Apply(toRGB, On(trend, {{u"ModelType", harmonicModel}, {u"HSV", true}}));
  ExpectValues(Read(At(wave, u"depth", 10), 1), {255});
  ExpectValues(Read(At(wave, u"depth", 20), 1), {255});
}

TEST(TrendToRGB, BindDoesNotChangeTheArguments) {
  const auto function = CreateFunction(toRGB);
  const auto arguments = CreateArguments(toRGB, On(MakeTrend(Waves()), {{u"ModelType", harmonicModel}}));
  const Values red = Read(Output(function, arguments));
  Variant hsv;
  // HSV was not given, and binding must not write a default for it into the caller's arguments.
  EXPECT_EQ(arguments->GetValue(u"HSV", &hsv), S_FALSE);
  // Binding again with the arguments that the function itself holds must give the same picture, so
  // those must still be valid input.
  ExpectValues(Read(Output(function, function.Query<BasicFunction>()->Arguments())), red);
}

TEST(TrendToRGB, ShowsChangeAnalysesToo) {
  // Frequency is left out here, and the wave is still found in the third and fourth bands.
  Trend change = Waves({{u"RegressionType", 1}});
  change.property = c_name_ChangeAnalysisParameters;
  change.dimensionValues = {{10, 10}, {20, 20}};
  change.coefficients[0] = {2, 2, 2, 2, 2, 2, hole};
  const auto picture = Apply(toRGB, On(MakeTrend(change)));
  // The fitted value is taken at each slice's own time and leaves out the wave: 2 · 10 + 1 = 21
  // here and 2 · 20 + 1 = 41 in the next slice.
  ExpectValues(Read(At(picture, u"StdTime", 10), 1), {21, 21, 21, 21, 21, 21, hole});
  ExpectValues(Read(At(picture, u"StdTime", 20), 1), {41, 41, 41, 41, 41, 41, hole});
  EXPECT_EQ(picture->BandCount(), 5);
  // Sine and cosine follow the three bands of the slope and the fitted value, so the cosine is the
  // fifth band. The missing slope empties it in the last pixel.
  ExpectValues(Read(picture, 4), {0, 40, 0, -40, 8, 0, hole});
  ExpectValues(Read(Apply(toRGB, On(MakeTrend(change), {{u"ModelType", harmonicModel}, {u"HSV", true}})), 1),
               {191.25, 255, 191.25, 255, 63.75, 0, hole}, 1e-9);
  change.parameters = {};
  ExpectRefused(toRGB, On(MakeTrend(change)), "Raster");
}

TEST(TrendToRGB, RefusesWhatItCannotShow) {
  const Trend linear{{{1}, {0}}, {{u"RegressionType", 0}}}, polynomial{{{1}, {0}}, {{u"RegressionType", 2}}};
  Trend twice = linear;
  // Several values along the trend's dimension are fine for a change analysis, as tested above,
  // but not for a trend.
  twice.dimensionValues = {{10, 10}, {20, 20}};
  ExpectRefused(toRGB, On(MakeTrend(polynomial)), "Raster");
  ExpectRefused(toRGB, On(MakeTrend(polynomial), {{u"ModelType", harmonicModel}}), "Raster");
  ExpectRefused(toRGB, On(MakeTrend(twice)), "Raster");
  ExpectRefused(toRGB, On(MakeTrend(linear), {{u"ModelType", harmonicModel}}), "Raster", E_NOT_HARMONIC);
  ExpectRefused(toRGB, On(MakeTrend(linear), {{u"ModelType", 2}}), "ModelType");
  ExpectRefused(toRGB, On(MakeRandomCubeWithHoles(1)), "Raster", E_NO_TREND);
  ExpectRefused(toRGB, On(MakeRandomRasterWithHoles()), "Raster");
}

TEST(TrendToRGB, ReadsConsistently) {
  // One wave uses four bands, and the fifth is a further one.
  const auto trend = MakeRandomTrendWithHoles(5, {{u"RegressionType", 1}, {u"Frequency", 1}});
  ExpectConsistentReads(Apply(toRGB, On(trend)));
  // The saturation depends on the strongest wave of the whole slice, so a pixel's colour must not
  // change with the part that is read.
  ExpectConsistentReads(Apply(toRGB, On(trend, {{u"ModelType", harmonicModel}})));
  ExpectConsistentReads(Apply(toRGB, On(trend, {{u"ModelType", harmonicModel}, {u"HSV", true}})));
}

}  // namespace
}  // namespace tovi::test::one_row
