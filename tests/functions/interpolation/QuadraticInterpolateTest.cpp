#include "functions/interpolation/QuadraticFit.h"
#include "functions/interpolation/QuadraticInterpolateFunctionArguments.h"
#include "platform/host/multidimensional/MultidimensionalInfo.h"
#include "platform/names/Names.h"
#include "tests/functions/interpolation/Points.h"

namespace tovi::test {
namespace quadraticInterpolate {

constexpr const char* function = "QuadraticInterpolateFunction";

Variant Periods(std::vector<DimensionValue> values) {
  CubeInfo cube;
  cube.variables.push_back({.name = u"sst", .dimensions = {{.name = u"StdTime", .values = std::move(values)}}});
  return Variant(Make<MultidimensionalInfo>(std::move(cube))->Identity());
}

Named Arguments(const std::vector<Observation>& observations, const Variant& periods) {
  return {{u"PointFeatureClass", Observations(observations, toviFieldDate)},
          {u"ValueField", u"Value"},
          {u"RasterInfo", ValueOf(MakeRaster({3, 1, rstU8, {{0, 0, 0}}, /*left=*/0, /*top=*/1}))},
          {u"MultidimensionalInfo", periods}};
}

// Returns the values of a band for all periods: first those of the first cell, then those of the next one.
std::vector<double> ReadSeries(const std::vector<Observation>& observations, const std::vector<DimensionValue>& periods,
                               std::int32_t band, std::vector<bool>& valid) {
  const auto raster = Apply(function, Arguments(observations, Periods(periods)));
  const auto length = static_cast<std::int32_t>(periods.size());
  const auto block = PixelBlock::Create(3, 1, /*bands=*/5, rstF64, length);
  EXPECT_EQ(raster->Read(0, 0, *block), S_OK) << ToUtf8(ErrorText());
  for (std::int64_t i = 0; i < 3; ++i) valid.push_back(block->Mask(band).IsValid(i));
  return {block->Pixels<double>(band), block->Pixels<double>(band) + 3 * length};
}

// In the first cell, values are linear in time and quadratic in space. The second cell has a single station, and the
// third one too few values.
std::vector<Observation> ManyTimes() {
  // Observations with the value 99 must be ignored: these are long before the periods, or have no time.
  std::vector<Observation> all{{0.5, 0.5, 99.0, Variant::Date(0)}, {0.5, 0.5, 99.0, Variant()}};
  for (int i = 0; i < 30; ++i) {
    const double time = 100 + i, x = i * 37 % 100 / 100.0, y = i * 61 % 100 / 100.0;
    all.push_back({x, 1 - y, 3 + 0.5 * i + 2 * x - y + x * x - 3 * y * y + x * y, Variant::Date(time)});
    all.push_back({1.1, 0.2, 5.0 + i, Variant::Date(time)});
    if (i < 9) all.push_back({2.5, 0.5, 1.0, Variant::Date(time)});
  }
  all.push_back({0.5, 0.5, 99.0, Variant::Date(99)});  // before the first period
  return all;
}

TEST(QuadraticInterpolateTest, FitsEachCellOverAllTimes) {
  const std::vector<DimensionValue> periods{{100, 110}, {110, 120}, {120, 130}, {140, 150}};
  const double gap = To<double>(GetNoDataValue(rstF64));
  // A time on the border of two periods belongs to the earlier one. The model is evaluated at the centre of the cell.
  // The resolution in time is 29 days of values in 3 periods.
  const struct {
    std::int32_t band;
    std::vector<double> first, second;
  } cases[] = {
      {quadraticValue, {5.75, 10.75, 15.75, gap}, {10, 20, 30, gap}},
      {quadraticSamples, {11, 10, 9, gap}, {11, 10, 9, gap}},
      {quadraticPeriods, {3, 3, 3, gap}, {3, 3, 3, gap}},
      {quadraticResolution, {29 / 3.0, 29 / 3.0, 29 / 3.0, gap}, {29 / 3.0, 29 / 3.0, 29 / 3.0, gap}},
      {quadraticError, {0, 0, 0, gap}, {0, 0, 0, gap}},
  };
  for (const auto& [band, first, second] : cases) {
    std::vector<bool> valid;
    const std::vector<double> series = ReadSeries(ManyTimes(), periods, band, valid);
    EXPECT_EQ(valid, (std::vector<bool>{true, true, false}));
    for (std::size_t i = 0; i < 4; ++i) {
      if (first[i] == gap) EXPECT_EQ(series[i], gap);
      else EXPECT_NEAR(series[i], first[i], 1e-9) << band;
      if (second[i] == gap) EXPECT_EQ(series[4 + i], gap);
      else EXPECT_NEAR(series[4 + i], second[i], 1e-9) << band;
    }
  }
}

TEST(QuadraticInterpolateTest, TheErrorIsTheRootMeanSquare) {
  std::vector<Observation> points;  // all at the same time and place, so the result is their mean
  for (int i = 0; i < 10; ++i) points.push_back({0.5, 0.5, i % 2 * 6.0, Variant::Date(105)});
  std::vector<bool> valid;
  EXPECT_NEAR(ReadSeries(points, {{100, 110}}, quadraticValue, valid)[0], 3, 1e-12);
  EXPECT_NEAR(ReadSeries(points, {{100, 110}}, quadraticError, valid)[0], 3, 1e-12);
}

TEST(QuadraticInterpolateTest, DescribesItsBands) {
  const auto raster = Apply(function, Arguments(ManyTimes(), Periods({{100, 110}, {110, 120}})));
  EXPECT_EQ(raster->BandCount(), 5);
  EXPECT_EQ(raster->SliceCount(), 2);
  raster->view.slices = {.entries = {{.variable = u"sst", .dimension = u"StdTime", .values = {{110, 120}}}}};
  ExpectValues(Read(raster), {10.75, 20, hole}, 1e-9);
  ExpectConsistentReads(raster);
  ComPtr<BasicRasterDataset> dataset;
  ClearErrors();
  EXPECT_EQ(Bind(function, Arguments(ManyTimes(), Variant()), dataset), E_INVALIDARG);
  EXPECT_NE(ErrorText().find(u"RasterInfo"), String::npos) << ToUtf8(ErrorText());
}

}  // namespace quadraticInterpolate
}  // namespace tovi::test
