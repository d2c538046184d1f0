/*
 * Tests a raster function that gives each pixel the number of pixels in its connected region of
 * equal values. Count applies the function, checks that its reads agree with one another and
 * returns the result, which the tests compare with counts worked out by hand. The tests for
 * refused input call Bind, Read or the arguments object themselves, because they need the error
 * code and its text.
 */
#include <cmath>

#include "functions/segmentation/RegionPixelCountFunctionArguments.h"
#include "platform/names/Names.h"
#include "tests/Support.h"

namespace tovi::test {
namespace regionPixelCount {

constexpr const char* name = "RegionPixelCountFunction";

// A region of more than most pixels gets the value most + 1, whatever its real size: with most =
// 3, a region of 6 pixels reads 4.
ComPtr<Raster> Count(const ComPtr<Raster>& input, std::int32_t most,
                     toviPixelNeighborhood neighbours = toviFourNeighbors) {
  const auto counts = Apply(
      name, {{u"Raster", ValueOf(input)}, {u"MaxRegionSize", most}, {u"PixelNeighborhood", std::int32_t{neighbours}}});
  ExpectConsistentReads(counts);
  return counts;
}

TEST(RegionPixelCountTest, CountsConnectedPixelsOfOneValue) {
  const auto input = MakeRaster({.columns = 5,
                                 .rows = 4,
                                 .type = rstU8,
                                 .bands = {{7, 7, 1, 1,    7,  //
                                            7, 1, 7, hole, 7, 1, 1, 7, hole, hole, 3, 1, 1, 1, 7},
                                           Values(20, 1)}});  // a second band is ignored
  ExpectValues(Read(Count(input, 20)), {3, 3, 2, 2,    2,     //
                                        3, 6, 2, hole, 2, 6, 6, 2, hole, hole, 1, 6, 6, 6, 1});
  // Corners now connect. The 3 pixels of value 7 at the top left reach the 2 in the middle column,
  // which makes 5, and the two regions of 1 join to 2 + 6 = 8. The 7s at the right stay at 2,
  // since only holes lie between them and the others.
  ExpectValues(Read(Count(input, 20, toviEightNeighbors)), {5, 5, 8, 8,    2,  //
                                                            5, 8, 5, hole, 2, 8, 8, 5, hole, hole, 1, 8, 8, 8, 1});
  // Regions up to the largest size are counted. All larger ones have the same value.
  ExpectValues(Read(Count(input, 3)), {3, 3, 2, 2,    2,  //
                                       3, 4, 2, hole, 2, 4, 4, 2, hole, hole, 1, 4, 4, 4, 1});
}

// This is also true if the input is a function that could compute directly on the cells of the view.
TEST(RegionPixelCountTest, CountsTheRastersOwnPixelsForASmallerView) {
  // Four squares of 3 by 3 pixels with the values 1 to 4, so each region has 9 pixels. Counted on
  // the cells of the 2 by 2 view instead, each region would have just one.
  Values squares;
  for (int i = 0; i < 36; ++i) squares.emplace_back(1 + i % 6 / 3 + i / 18 * 2);
  const auto input = MakeRaster({.columns = 6, .rows = 6, .type = rstU8, .bands = {squares}});
  const auto computed = Apply("ArithmeticFunction", {{u"Raster", ValueOf(input)}, {u"Raster2", 1}});
  for (const ComPtr<Raster>& raster : {input, computed})
    ExpectValues(Read(Resized(*Count(raster, 20), 2, 2)), Values(4, 9));
}

TEST(RegionPixelCountTest, ComparesFloatsAsNumbers) {
  const double nan = std::nan("");
  // NaN equals nothing, not even another NaN, so each is a region of its own. 0.0 and -0.0 are
  // equal as numbers although their bits differ, and form one region of 2.
  const auto input = MakeRaster({.columns = 6, .rows = 1, .type = rstF32, .bands = {{nan, nan, 0.0, -0.0, 0.5, 0.5}}});
  ExpectValues(Read(Count(input, 9)), {1, 1, 2, 2, 2, 2});
}

// A meander of 1 among 0. Its rows are joined alternately at the right and at the left end.
TEST(RegionPixelCountTest, FollowsRegionsFarBeyondTheBlock) {
  // Five full rows of 150 and four joining pixels make 754. The zeros of each odd row are cut off
  // from those of the other rows and form a region of 149.
  constexpr std::int32_t columns = 150, rows = 9, length = 5 * columns + 4;
  Values values;
  for (std::int32_t row = 0; row < rows; ++row)
    for (std::int32_t column = 0; column < columns; ++column)
      values.emplace_back(row % 2 == 0 || column == (row % 4 == 1 ? columns - 1 : 0) ? 1 : 0);
  Values expected;
  for (const auto& value : values) expected.emplace_back(*value == 1 ? length : columns - 1);
  const auto input = MakeRaster({.columns = columns, .rows = rows, .type = rstU8, .bands = {values}});
  ExpectValues(Read(Count(input, length)), expected);
  for (auto& value : expected) value = std::min<double>(*value, length);
  // With a limit of 753 the meander is too large and gets 753 + 1, which is again 754.
  ExpectValues(Read(Count(input, length - 1)), expected);
}

TEST(RegionPixelCountTest, ChoosesTheSmallestPixelTypeThatHoldsTheCounts) {
  const auto input = MakeRaster({.columns = 2, .rows = 1, .type = rstF64, .bands = {{1, 1}}});
  // The type must hold most + 1 as well: 254 needs 255 and fits 8 bits, 255 needs 256 and does
  // not. The same step comes at 65535.
  for (const auto& [most, type] : {std::pair{254, rstU8}, {255, rstU16}, {65534, rstU16}, {65535, rstU32}})
    EXPECT_EQ(Count(input, most)->view.pixelType, type) << most;

  const auto counts = Count(input, 255);
  EXPECT_EQ(counts->BandCount(), 1);
  EXPECT_EQ(To<String>(counts->Property(c_name_DataType)), c_value_Thematic);
  // No region has fewer than one pixel, so 0 is free to mean NoData.
  EXPECT_TRUE(IsEqual(counts->view.noData, Variant(std::int32_t{0})));

  // Asks for the counts in another pixel type than the one chosen at binding. A limit of 255 needs
  // the value 256, which rstU8 cannot hold.
  const auto read = [&](rstPixelType type) {
    return ComputedInType(counts, type)->Read(0, 0, *PixelBlock::Create(2, 1, 1, type));
  };
  EXPECT_EQ(read(rstU8), E_INVALIDARG);
  EXPECT_NE(ToUtf8(ErrorText()).find("Pixel type too small to hold maximum region size"), std::string::npos);
  EXPECT_EQ(read(rstF32), E_NOTIMPL);
}

TEST(RegionPixelCountTest, RefusesLargeRegionsInLargeRasters) {
  const auto input = MakeRaster({.columns = 1, .rows = 1, .type = rstU8, .bands = {{1}}});
  // Only the size in the grid is enlarged, on a copy, so large rasters can be bound without having
  // their pixels.
  const auto bind = [&](std::int32_t columns, std::int32_t rows, const Variant& most) {
    const auto large = input->Copy();
    large->view.grid.columns = columns;
    large->view.grid.rows = rows;
    ComPtr<BasicRasterDataset> out;
    return Bind(name, {{u"Raster", ValueOf(large)}, {u"MaxRegionSize", most}}, out);
  };
  // 20,000 times 20,000 is exactly 400 million, which is not yet above the limit. One column more
  // than that is.
  EXPECT_EQ(bind(20'000, 20'000, 10'001), S_OK);  // the limit applies above 400 million pixels
  EXPECT_EQ(bind(400'000'001, 1, 10'000), S_OK);
  EXPECT_EQ(bind(400'000'001, 1, 10'001), E_INVALIDARG);
  EXPECT_NE(ToUtf8(ErrorText()).find("MaxRegionSize: Please reduce Maximum Region Size to 10,000 or less. Or use"),
            std::string::npos);
  EXPECT_EQ(bind(1, 1, 0), E_INVALIDARG);
  EXPECT_EQ(bind(1, 1, Variant()), E_INVALIDARG);
}

TEST(RegionPixelCountTest, ArgumentsRefuseNegativeSizes) {
  const auto arguments = CreateArguments(name, {{u"MaxRegionSize", 7}});
  const auto typed = arguments.Query<IRegionPixelCountFunctionArguments>();
  std::int32_t size = 0;
  EXPECT_EQ(typed->put_MaxRegionSize(-5), E_INVALIDARG);
  for (const char16_t* json : {u"{\"MaxRegionSize\": -5}", u"{\"PixelNeighborhood\": \"Six\"}"})
    EXPECT_EQ(arguments.Query<IRasterFunctionArguments2>()->FromJSON(ParseJSONObject(json), /*mapper=*/nullptr),
              E_INVALIDARG);
  // The refused calls must leave the earlier value in place.
  EXPECT_EQ(typed->get_MaxRegionSize(&size), S_OK);
  EXPECT_EQ(size, 7);
}

}  // namespace regionPixelCount
}  // namespace tovi::test
