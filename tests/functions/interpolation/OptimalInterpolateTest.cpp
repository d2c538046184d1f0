#include "functions/interpolation/OptimalInterpolateFunctionArguments.h"
#include "platform/toolkit/binding/RasterizingFunction.h"
#include "tests/Cubes.h"
#include "tests/functions/display/OneRow.h"
#include "tests/functions/interpolation/Points.h"

namespace tovi::test {
namespace optimalInterpolate {

constexpr const char* function = "OptimalInterpolateFunction";

Named Arguments(const ComPtr<Raster>& background, const Variant& points, const Named& more = {}) {
  Named values{
      {u"Raster", ValueOf(background)},           {u"PointFeatureClass", points}, {u"ValueField", u"Value"},
      {u"BackgroundCorrelationLength", 2.0},      {u"BackgroundVariance", 1.0},   {u"ObservationVariance", 1.0},
      {u"c_ObservationVarianceField", u"Further"}};
  values.insert(values.end(), more.begin(), more.end());
  return values;
}

// Makes one row of cells with the upper left corner (0, 1).
ComPtr<Raster> Row(const Values& values, rstPixelType type = rstF64) {
  return MakeRaster({static_cast<std::int32_t>(values.size()), 1, type, {values}, /*left=*/0, /*top=*/1});
}
Values Correct(const Values& background, const std::vector<Observation>& points, const Named& more = {}) {
  return Read(Apply(function, Arguments(Row(background), Observations(points), more)));
}

TEST(OptimalInterpolateTest, HasNoSeamsBetweenBlocks) {
  std::vector<Observation> points;
  for (int i = 0; i < 40; ++i)
    points.push_back({i * 37 % 230 / 10.0, -(i * 53 % 170 / 10.0), i * 7 % 50 * 1.0, 0.5 + i % 3});
  for (const double variance : {2.0, variesByPlace})
    ExpectConsistentReads(Apply(function, Arguments(MakeRandomRasterWithHoles(2), Observations(points),
                                                    {{u"ObservationVariance", variance},
                                                     {u"BackgroundVariance", variesByPlace},
                                                     {u"BackgroundVarianceRaster",
                                                      ValueOf(MakeRandomRasterWithHoles(1, rstF32, /*seed=*/5))}})));
}

TEST(OptimalInterpolateTest, OneCellIsAWeightedMean) {
  // increment = (observation - background) · b / (b + r), where r is divided by the number of observations.
  const struct {
    std::vector<Observation> points;
    Named more;
    double expected;
  } cases[] = {
      {{{0.5, 0.5, 20.0}}, {}, 15},
      {{{0.5, 0.5, 20.0}}, {{u"BackgroundVariance", 4.0}}, 18},
      {{{0.5, 0.5, 18.0}, {0.1, 0.9, 22.0}}, {{u"BackgroundVariance", 2.0}}, 18},
      {{{0.5, 0.5, 20.0, 3.0}}, {{u"ObservationVariance", variesByPlace}}, 12.5},
      // An observation without a variance is ignored.
      {{{0.5, 0.5, 20.0, 3.0}, {0.5, 0.5, 60.0, Variant()}}, {{u"ObservationVariance", variesByPlace}}, 12.5},
      // Weights are 1 / variance: 10 + (10 / 1 + 40 / 4) / (1 / 1 + 1 / 4 + 1).
      {{{0.5, 0.5, 20.0, 1.0}, {0.5, 0.5, 50.0, 4.0}}, {{u"ObservationVariance", variesByPlace}}, 10 + 20 / 2.25},
      {{{0.5, 0.5, 20.0}}, {{u"ObservationVariance", 1e9}}, 10},
      {{{0.5, 0.5, 20.0}}, {{u"ObservationVariance", 0.0}}, 20},
      {{{0.5, 0.5, 20.0}}, {{u"BackgroundVariance", 0.0}}, 10},                                 // infinite noise
      {{{0.5, 0.5, 20.0}}, {{u"BackgroundVariance", 0.0}, {u"ObservationVariance", 0.0}}, 10},  // 0 / 0
      {{{0.5, 0.5, 0.0}}, {}, 5},    // 0 is a valid observation
      {{{1.0, 0.5, 20.0}}, {}, 10},  // outside the raster
      {{}, {}, 10},
  };
  for (const auto& [points, more, expected] : cases) ExpectValues(Correct({10}, points, more), {expected}, 1e-6);
  ExpectValues(Correct({0}, {{0.5, 0.5, 4.0}}), {2}, 1e-12);  // 0 is a valid background, too
}

TEST(OptimalInterpolateTest, WarnsOfObservationsOutsideTheRaster) {
  const auto inZone32 =
      MakeRaster({4, 4, rstF64, {Values(16, 1)}, /*left=*/500000, /*top=*/5000000, /*cellSize=*/1000, "EPSG:32632"});
  const auto atDateLine =
      MakeRaster({4, 4, rstF64, {Values(16, 1)}, /*left=*/178, /*top=*/2, /*cellSize=*/1, "EPSG:4326"});
  const auto world =
      MakeRaster({4, 1, rstF64, {Values(4, 1)}, /*left=*/-180, /*top=*/45, /*cellSize=*/90, "EPSG:4326"});
  const std::string none = "No observation";
  const struct {
    ComPtr<Raster> raster;
    std::vector<Observation> points;
    std::string expected;
  } cases[] = {
      {inZone32, {{501000, 4999000, 1.0}}, ""},
      {inZone32, {{501000, 4999000, 1.0}, {600000, 4999000, 1.0}}, ""},
      {inZone32, {{400000, 4999000, 1.0}, {600000, 4999000, 1.0}}, none},
      {inZone32, {{9.01, 45.13, 1.0}}, none},  // degrees instead of metres
      {inZone32, {}, none},
      {atDateLine, {{179, 0, 1.0}}, ""},
      {atDateLine, {{-179, 0, 1.0}}, ""},  // the raster continues there
      {atDateLine, {{100, 0, 1.0}}, none},
      {world, {{-100, 0, 1.0}, {100, 0, 1.0}}, ""},
      {world, {{-100, 0, 1.0}, {100, 80, 1.0}}, ""},
  };
  for (const auto& [raster, points, expected] : cases) {
    const std::string warnings = one_row::WarningsOf(function, Arguments(raster, Observations(points)));
    EXPECT_EQ(warnings.find(none) != std::string::npos, none == expected) << warnings;
  }
}

// exp(-d² / 2L²), halved because observation and background have the same variance.
TEST(OptimalInterpolateTest, CorrectionsFadeWithTheDistance) {
  const Values background{1, 1, 1, 1, 1, 1, 1, 1, hole, 1};
  Values expected;
  for (int i = 0; i < 10; ++i) expected.push_back(1 + 4 * std::exp(-(i - 2) * (i - 2) / 8.0));
  expected[8] = hole;
  ExpectValues(Correct(background, {{2.5, 0.5, 9.0}}), expected, 1e-12);
  // The second observation is ignored, because the background is missing there.
  ExpectValues(Correct(background, {{2.5, 0.5, 9.0}, {8.5, 0.5, 70.0}}), expected, 1e-12);
}

TEST(OptimalInterpolateTest, CorrectionsReachAcrossTheEdgeOfAMapAroundTheWorld) {
  const auto world =
      MakeRaster({8, 1, rstF64, {Values(8, 0)}, /*left=*/-180, /*top=*/22.5, /*cellSize=*/45, "EPSG:4326"});
  const Values corrected =
      Read(Apply(function, Arguments(world, Observations({{170, 0, 2.0}}), {{u"BackgroundCorrelationLength", 45.0}})));
  const double next = std::exp(-0.5), second = std::exp(-2.0), third = std::exp(-4.5);
  // The fourth cell is opposite to the observation. Its small correction is not checked.
  ExpectValues({corrected.begin(), corrected.end()}, {next, second, third, *corrected[3], third, second, next, 1},
               1e-12);
}

TEST(OptimalInterpolateTest, WholeNumbersAreTruncated) {
  const auto corrected = [](double background, double observation) {
    return *Read(Apply(function, Arguments(Row({background}, rstU8), Observations({{0.5, 0.5, observation}}))))[0];
  };
  EXPECT_EQ(corrected(100, 121.8), 110);
  EXPECT_EQ(corrected(100, 94.6), 98);
  EXPECT_EQ(corrected(250, 270.8), 255);  // 260 exceeds the type
}

TEST(OptimalInterpolateTest, ObservationsCorrectTheSliceOfTheirTime) {
  const Variant points = Observations({{0.5, 0.5, 20.0, Variant::Date(100.3)},
                                       {0.5, 0.5, 30.0, Variant::Date(104.5)},
                                       {0.5, 0.5, 90.0, Variant::Date(120)},  // long after the last slice
                                       {0.5, 0.5, 90.0, Variant()}},
                                      toviFieldDate);
  const Picture ten{1, 1, rstF64, {{10}}, /*left=*/0, /*top=*/1};
  const auto cube =
      MakeCube({.dimensions = {{u"StdTime", {{100, 100}, {102, 102}, {104, 104}}}}, .slices = {ten, ten, ten}});
  const auto corrected = Apply(function, Arguments(cube, points));
  for (const auto& [time, expected] : {std::pair(100.0, 15.0), {102.0, 10.0}, {104.0, 20.0}})
    ExpectValues(Read(At(corrected, u"StdTime", time)), {expected}, 1e-9);
}

TEST(OptimalInterpolateTest, ErrorsNameTheWrongArgument) {
  const std::tuple<const char16_t*, Variant, const char16_t*, HRESULT> cases[] = {
      {u"Raster", Variant(), u"Raster", E_INVALIDARG},
      {u"PointFeatureClass", Variant(), u"PointFeatureClass", E_FEATURE_SOURCE},
      {u"ValueField", u"Nothing", u"Nothing", E_VALUE_FIELD},
      {u"BackgroundCorrelationLength", Variant(), u"BackgroundCorrelationLength", E_INVALIDARG},
      {u"BackgroundCorrelationLength", 0.0, u"BackgroundCorrelationLength", E_INVALIDARG},
      {u"BackgroundVariance", variesByPlace, u"BackgroundVarianceRaster", E_INVALIDARG},
  };
  for (const auto& [name, value, named, code] : cases) {
    ComPtr<BasicRasterDataset> dataset;
    ClearErrors();
    EXPECT_EQ(Bind(function, Arguments(Row({1}), Observations({{0.5, 0.5, 1.0}}), {{name, value}}), dataset), code);
    EXPECT_NE(ErrorText().find(named), String::npos) << ToUtf8(ErrorText());
  }
  ComPtr<BasicRasterDataset> dataset;
  EXPECT_EQ(Bind(function,
                 Arguments(Row({1}), Observations({{0.5, 0.5, 1.0}}),
                           {{u"ObservationVariance", variesByPlace}, {u"c_ObservationVarianceField", u"Nothing"}}),
                 dataset),
            E_INVALIDARG);
}

TEST(OptimalInterpolateTest, ArgumentsAcceptNegativeVariancesButNoNegativeLength) {
  const auto typed = CreateArguments(function, {}).Query<IOptimalInterpolateFunctionArguments>();
  double value = 0;
  typed->get_BackgroundCorrelationLength(&value);
  EXPECT_EQ(value, -1);
  EXPECT_EQ(typed->put_BackgroundCorrelationLength(-5), E_INVALIDARG);
  EXPECT_EQ(typed->put_BackgroundCorrelationLength(0), S_OK);
  EXPECT_EQ(typed->put_ObservationVariance(-5), S_OK);
  EXPECT_EQ(typed->get_ObservationVariance(&value), S_OK);
  EXPECT_EQ(value, -5);
  ComPtr<IUnknown> variances;
  EXPECT_EQ(typed->get_BackgroundVarianceRaster(&variances), S_FALSE);
  typed.Query<IRasterFunctionArguments>()->PutValue(u"BackgroundVarianceRaster", Variant(2.5));
  EXPECT_EQ(typed->get_BackgroundVarianceRaster(&variances), S_OK);
  EXPECT_TRUE(variances.Query<IScalar>());
}

}  // namespace optimalInterpolate
}  // namespace tovi::test
