/*
 * Checks rasters with many slices, where a block can hold a series of values for each pixel. Ocean
 * computes one slice at a time from a simple formula, so each number tells its day, depth and
 * column. The tests read its slices as whole series, pass them along one dimension to a formula
 * with AxisOf and MapSeries, and take them apart into single rasters. The last test fills a
 * SliceStack slice by slice and reads it back pixel by pixel.
 */
#include "platform/toolkit/inputs/Series.h"

#include "platform/host/rasters/SeriesBlocks.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

constexpr double gap = -1;

// Two or more days and three depths. The pixel in column c is 100 · day + 10 · depth + c, except that column 1 is
// missing on day 2, and column 2 is always missing. The third depth is the range from 3 to 5, and counts as 4.
struct Ocean final : BasicRasterDataset {
  explicit Ocean(std::int32_t days = 2, std::int32_t columns = 3) {
    const Values pixels(static_cast<std::size_t>(columns), 0);
    // The description of a plain raster of the right size serves as a start, and only what differs
    // is changed.
    m_about = MakeRaster({.columns = columns, .rows = 1, .bands = {pixels}})->view.Dataset()->About();
    m_about.isComputed = true;
    m_about.pixelType = rstS16;
    m_about.noData = Variant(gap);
    CubeVariable sea{.name = u"sea"};
    // The order of the dimensions sets the order of the slices: the last one, depth, changes
    // fastest. The days are added below as ranges of a single value.
    sea.dimensions = {{.name = u"StdTime"}, {.name = u"depth", .values = {{1, 1}, {2, 2}, {3, 5}}}};
    for (double day = 1; day <= days; ++day) sea.dimensions[0].values.push_back({day, day});
    m_about.slices = Make<MultidimensionalInfo>(CubeInfo{.variables = {sea}});
  }
  HRESULT ReadPixels(std::int64_t column, std::int64_t, const Raster& raster, PixelBlock& block) override {
    // Even when a whole series is requested, this method is asked for one slice at a time.
    EXPECT_EQ(block.SeriesLength(), 1);
    const CubeInfo& cube = m_about.slices->cube;
    // The view of the raster says which slice is meant. Its position on both dimensions then gives
    // the value, such as 100 · 2 + 10 · 4 + 0 = 240.
    const Slice slice = MatchSlices(cube, raster.view.slices).Slices(1).at(0);
    const double day = cube.PositionOf(slice, u"StdTime"), depth = cube.PositionOf(slice, u"depth");
    block.SetAllValid();
    for (std::int32_t i = 0; i < block.Width(); ++i) {
      const auto c = static_cast<std::int32_t>(column) + i;
      const double value = 100 * day + 10 * depth + c;
      StorePixels(&value, block, 0, i, 1, Store::RoundClamp);
      // The number is stored even where the pixel is missing. A series must therefore replace it
      // by the NoData value, or 211 would appear in a gap.
      if (c == 2 || (c == 1 && day == 2)) block.Mask(0).SetInvalid(i);
    }
    return S_OK;
  }
};

// The values of one pixel lie side by side, so its series starts at the pixel number times the
// series length. The block must have the type rstS16.
std::vector<double> ValuesOf(const PixelBlock& block, std::int32_t pixel) {
  std::vector<double> values;
  const auto* const first = block.Pixels<std::int16_t>(0) + pixel * block.SeriesLength();
  for (std::int32_t k = 0; k < block.SeriesLength(); ++k) values.push_back(first[k]);
  return values;
}

TEST(SeriesTest, HoldsTheValuesOfAllSlicesAndNoDataInGaps) {
  const auto raster = Make<Ocean>()->FullRaster();
  // Two days with three depths make six slices. The length has to match, and 5 is refused below.
  const auto block = PixelBlock::Create(3, 1, 1, rstS16, /*seriesLength=*/6);
  ASSERT_EQ(raster->Read(0, 0, *block), S_OK);
  EXPECT_EQ(ValuesOf(*block, 0), (std::vector<double>{110, 120, 140, 210, 220, 240}));
  EXPECT_EQ(ValuesOf(*block, 1), (std::vector<double>{111, 121, 141, gap, gap, gap}));
  EXPECT_TRUE(block->Mask(0).IsValid(1));  // valid in some slices
  EXPECT_FALSE(block->Mask(0).IsValid(2));
  EXPECT_EQ(raster->Read(0, 0, *PixelBlock::Create(3, 1, 1, rstS16, /*seriesLength=*/5)), E_INVALIDARG);
}

TEST(SeriesTest, LongSeriesHaveEachValueInItsPlace) {
  constexpr std::int32_t days = 6, columns = 5;
  const auto block = PixelBlock::Create(columns, 1, 1, rstS16, /*seriesLength=*/3 * days);
  ASSERT_EQ(Make<Ocean>(days, columns)->FullRaster()->Read(0, 0, *block), S_OK);
  // Column 2 is left out because it is missing in all slices, so its values mean nothing.
  for (const std::int32_t column : {0, 1, 3, 4}) {
    std::vector<double> expected;
    for (std::int32_t day = 1; day <= days; ++day)
      for (const std::int32_t depth : {10, 20, 40})
        expected.push_back(column == 1 && day == 2 ? gap : 100 * day + depth + column);
    EXPECT_EQ(ValuesOf(*block, column), expected) << column;
  }
}

TEST(SeriesTest, AFormulaGetsTheValuesAlongOneDimension) {
  const auto ocean = Make<Ocean>();
  Input input;
  input.raster = ocean->FullRaster();
  const auto reader = MakeRaster({.columns = 3, .rows = 1, .bands = {{0, 0, 0}}})->Copy();
  // A dimension that is not asked for is taken at its first position: without any request, the
  // series over time is that of depth 1, with 110 + 210 for the first pixel. The second pixel has
  // no value on day 2, so only 111 remains. Along the depth on day 2 it has no values at all.
  const struct {
    SliceDefinition asked;
    const char16_t* along;
    std::vector<double> positions, sums;  // for the three pixels; 0 if invalid
  } cases[] = {
      {{}, u"StdTime", {1, 2}, {110 + 210, 111, 0}},
      {{.entries = {{u"sea", u"depth", {{3, 5}}}}}, u"StdTime", {1, 2}, {140 + 240, 141, 0}},
      {{.entries = {{u"*", u"StdTime", {{2, 2}}}}}, u"depth", {1, 2, 4}, {210 + 220 + 240, 0, 0}},
      // The output lacks this dimension, so the requested value on it is ignored.
      {{.entries = {{u"sea", u"StdTime", {{2, 2}}}}}, u"StdTime", {1, 2}, {110 + 210, 111, 0}},
  };
  for (const auto& c : cases) {
    reader->view.slices = c.asked;
    const Request request{0, 0, reader, reader->view.grid};
    const SeriesAxis axis = AxisOf(input, c.along, request);
    EXPECT_EQ(axis.positions, c.positions);
    // The two bands take the two results of the formula.
    const auto out = PixelBlock::Create(3, 1, 2, rstF64);
    const HRESULT result = MapSeries(input, axis, request, *out, Store::RoundClamp,
                                     [&](std::span<const double> values, std::span<double> results) {
                                       EXPECT_EQ(values.size(), axis.Length());
                                       // Missing values arrive as NaN and would spoil the sum.
                                       // Adding to results[0] requires that it is 0 at the start
                                       // of each call.
                                       for (const double value : values) results[0] += std::isnan(value) ? 0 : value;
                                       results[1] = -results[0];
                                       // The returned value decides whether the pixel is valid,
                                       // for both bands at once. All values of Ocean are positive,
                                       // so a sum of 0 means that nothing was there.
                                       return results[0] > 0;
                                     });
    ASSERT_EQ(result, S_OK);
    for (std::int32_t i = 0; i < 3; ++i) {
      const double sum = c.sums[static_cast<std::size_t>(i)];
      for (std::int32_t band = 0; band < 2; ++band) {
        EXPECT_EQ(out->Mask(band).IsValid(i), sum != 0) << i;
        if (sum != 0) EXPECT_EQ(out->Pixels<double>(band)[i], band ? -sum : sum);
      }
    }
  }
}

TEST(SeriesTest, SlicesOfARasterAreOrdinaryRasters) {
  const auto raster = Make<Ocean>()->FullRaster();
  ComPtr<IArray> slices;
  ASSERT_EQ(raster->GetSliceRasters(&slices), S_OK);
  std::vector<double> first;
  for (const ComPtr<IUnknown>& one : ElementsOf(slices)) {
    const auto slice = one.Query<Raster>();
    // A slice must not offer the interface for many dimensions, or callers would treat it as a
    // cube again.
    EXPECT_FALSE(slice.Query<IMultidimensionalRaster>());
    EXPECT_EQ(slice->put_Definition(nullptr), S_FALSE);
    // Without a series length the block holds one value per pixel, which is enough for a single
    // slice.
    const auto block = PixelBlock::Create(1, 1, 1, rstS16);
    ASSERT_EQ(slice->Read(0, 0, *block), S_OK);
    first.push_back(ValuesOf(*block, 0)[0]);
  }
  EXPECT_EQ(first, (std::vector<double>{110, 120, 140, 210, 220, 240}));
  EXPECT_TRUE(raster.Query<IMultidimensionalRaster>());
  EXPECT_FALSE(MakeRaster({.columns = 1, .rows = 1, .bands = {{0}}}).Query<IMultidimensionalRaster>());
}

// The stack starts as U8, which cannot store the fraction in the second slice.
TEST(SeriesTest, StackKeepsAllNumbersAndGaps) {
  const float slices[3][2] = {{7, 255}, {0.5F, 3}, {9, -1}};
  SliceStack stack(/*width=*/1, /*height=*/2, /*bands=*/1, /*slices=*/3, rstU8);
  for (std::int32_t k = 0; k < 3; ++k) {
    const auto slice = PixelBlock::Create(1, 2, 1, rstF32);
    std::ranges::copy(slices[k], slice->Pixels<float>(0));
    // The -1 below this mask is not a real value and must not come back.
    if (k == 2) slice->Mask(0).SetInvalid(1);
    stack.Put(k, *slice);
  }
  const auto series = PixelBlock::Create(1, 2, 1, rstF32, /*seriesLength=*/3);
  stack.GetSeries(/*firstRow=*/0, *series);
  const float* const values = series->Pixels<float>(0);
  // The order changes from slice by slice to pixel by pixel: 7, 0.5 and 9 belong to the first row.
  // The sixth value is the gap, tested on its own because NaN is not equal to itself.
  EXPECT_EQ(std::vector<float>(values, values + 5), (std::vector<float>{7, 0.5F, 9, 255, 3}));
  EXPECT_TRUE(std::isnan(values[5]));
  // The second pixel has values in two of three slices, which is enough to be valid.
  EXPECT_TRUE(series->Mask(0).AllValid());
}

}  // namespace
}  // namespace tovi::test
