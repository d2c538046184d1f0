/*
 * Tests a raster function that turns the colours of a segmented raster into segment numbers. A
 * number is the position of the segment's first cell, counted from 1 row by row, so it depends on
 * how much of a segment the function sees around the block it computes. That margin is
 * AddedFrameWidth, which On adds to the arguments if a test gives one. Some tests therefore read
 * chosen blocks from the function itself, and others compare whole rasters.
 */
#include "functions/segmentation/SegmentToIndexFunctionArguments.h"

#include "platform/host/pixels/PixelRows.h"
#include "platform/names/Names.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

// Without a frame the argument is left out altogether, so the function uses its own default.
Named On(const ComPtr<Raster>& raster, std::optional<std::int32_t> frame = {}) {
  Named values = {{u"Raster", ValueOf(raster)}};
  if (frame) values.emplace_back(u"AddedFrameWidth", Variant(*frame));
  return values;
}

TEST(SegmentToIndexFunction, NumbersSegments) {
  const ComPtr<Raster> speckled = MakeRandomRasterWithHoles(3, rstU8);
  ExpectConsistentReads(Apply("SegmentToIndexFunction", On(speckled)));
  // Segments are numbered by their first cells. Two colours that differ in one band are two segments, and pixels that
  // touch at a corner are connected.
  const ComPtr<Raster> raster =
      Apply("SegmentToIndexFunction", On(MakeRaster({4,
                                                     3,
                                                     rstU8,
                                                     {{3, 3, 5, 5, 3, hole, 5, 5, 5, 5, 3, 5},
                                                      {1, 1, 1, 1, 1, 1, 1, 2, 1, 1, 1, 2},
                                                      {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}}})));
  // The 5s in the last row touch the third cell's segment only at a corner and share its number 3.
  // The cell with 2 in the second band starts a new segment at row 1, column 3, hence 4 + 3 + 1 =
  // 8. The 3 in the last row touches no other 3 and gets 8 + 2 + 1 = 11.
  ExpectValues(Read(raster), {1, 1, 3, 3, 1, hole, 3, 8, 3, 3, 11, 8});
  EXPECT_EQ(raster->view.pixelType, rstS32);
  EXPECT_EQ(raster->BandCount(), 3);
  // Only the first band holds numbers. The others are 0, but have the same hole.
  ExpectValues(Read(raster, 1), {0, 0, 0, 0, 0, hole, 0, 0, 0, 0, 0, 0});
  EXPECT_EQ(To<String>(raster->Property(c_name_DataType)), c_value_Thematic);
}

// A horseshoe, computed in blocks whose frame is first too small to include the place where its arms meet, and then
// wide enough.
TEST(SegmentToIndexFunction, FollowsSegmentsInTheFrame) {
  const ComPtr<Raster> horseshoe = MakeRaster({5, 4, rstU8, {{7, 9, 9, 9, 7,  //
                                                              7, 9, 9, 9, 7,  //
                                                              7, 9, 9, 9, 7,  //
                                                              7, 7, 7, 7, 7}}});
  const auto firstRow = [&](std::int32_t frame) {
    auto block = PixelBlock::Create(5, 1, 1, rstS32);
    const ComPtr<IRasterFunction> function = CreateFunction("SegmentToIndexFunction");
    EXPECT_EQ(function->Bind(CreateArguments("SegmentToIndexFunction", On(horseshoe, frame))), S_OK);
    EXPECT_EQ(function->Read(Make<Pnt>(0, 0), /*output=*/nullptr, block), S_OK);
    // The pixels are copied, because the block ends with this call.
    return std::vector(block->Pixels<std::int32_t>(0), block->Pixels<std::int32_t>(0) + 5);
  };
  // The arms meet in row 3. Frames of 0 and 2 rows end above it, so the right arm counts as a
  // segment of its own that starts at cell 5. A frame of 3 rows reaches it, and both arms get 1.
  EXPECT_EQ(firstRow(0), (std::vector{1, 2, 2, 2, 5}));
  EXPECT_EQ(firstRow(2), (std::vector{1, 2, 2, 2, 5}));
  EXPECT_EQ(firstRow(3), (std::vector{1, 2, 2, 2, 1}));
  // Twice this width exceeds the range of std::int32_t, so the frame has to be cut to the raster
  // before sizes are computed from it.
  EXPECT_EQ(firstRow(2'000'000'000), (std::vector{1, 2, 2, 2, 1}));
}

// Stripes of seven columns, one of which crosses the border of two tiles.
TEST(SegmentToIndexFunction, NumbersAreThoseOfTheWholeRaster) {
  Values colours, expected;
  for (int column = 0; column < 1100; ++column) {
    colours.emplace_back(1 + column / 7 % 2);
    // Integer division finds the first column of the stripe: column 515 gives 515 / 7 * 7 = 511,
    // so its number is 512.
    expected.emplace_back(column / 7 * 7 + 1);
  }
  const auto stripes = MakeRaster({.columns = 1100, .rows = 1, .type = rstU8, .bands = {colours}});
  // The frame of 9 is wider than a stripe, so the start of a stripe is seen from any of its
  // columns.
  ExpectValues(Read(Apply("SegmentToIndexFunction", On(stripes, 9))), expected);
}

TEST(SegmentToIndexFunction, SaysThatAFrameIsTooWide) {
  const ComPtr<Raster> large = MakeRaster({1, 1, rstU8, {{7}}})->Copy();
  large->view.grid.extent = {0, 0, 60'000, 60'000};
  large->view.grid.columns = large->view.grid.rows = 60'000;
  const auto block = PixelBlock::Create(1, 1, 1, rstS32);
  // The block is a single pixel, but its frame covers the whole raster of 3.6 billion pixels.
  EXPECT_EQ(Apply("SegmentToIndexFunction", On(large, 60'000))->Read(0, 0, *block), E_INVALIDARG);
  EXPECT_NE(ErrorText().find(u"too large"), String::npos) << ToUtf8(ErrorText());
}

// 300 columns of one pixel each. Indexes beyond the range of small types keep their low bits, and the NoData value of
// the colours is an ordinary index.
TEST(SegmentToIndexFunction, KeepsEveryIndex) {
  Values colours(300);
  // Neighbours always differ, so pixel i is a segment of its own with the number i + 1.
  for (std::size_t i = 0; i < colours.size(); ++i) colours[i] = i % 2 + 1;
  const ComPtr<Raster> stripes = MakeRaster({300, 1, rstU8, {colours}});
  stripes->view.noData = Variant(std::int32_t{255});
  const ComPtr<Raster> raster = Apply("SegmentToIndexFunction", On(stripes));
  for (const rstPixelType type : {rstU8, rstU16, rstS32, rstF32}) {
    auto block = PixelBlock::Create(300, 1, 1, type);
    const ComPtr<IRasterFunction> function = CreateFunction("SegmentToIndexFunction");
    ASSERT_EQ(function->Bind(CreateArguments("SegmentToIndexFunction", On(stripes))), S_OK);
    ASSERT_EQ(function->Read(Make<Pnt>(0, 0), raster, block), S_OK);
    double last = 0;
    LoadPixels(*block, 0, 299, 1, &last);
    // The last number is 300, of which 8 bits keep 300 - 256 = 44.
    EXPECT_EQ(last, type == rstU8 ? 44 : 300) << type;
  }
  // Pixel 254 has the number 255, equal to the NoData value of the colours, and must not become a
  // hole.
  EXPECT_EQ(Read(raster)[254], 255);
}

TEST(SegmentToIndexFunction, RefusesUnsuitableRasters) {
  const struct {
    Named values;
    HRESULT code;
  } cases[] = {
      {{}, E_INVALIDARG},
      {On(MakeRandomRasterWithHoles(2, rstU16)), E_SEGMENT_BANDS},
      {On(MakeRandomRasterWithHoles(1, rstU16)), E_SEGMENT_PIXEL_TYPE},
      {On(MakeRandomRasterWithHoles(1, rstU8), -1), E_INVALIDARG},
  };
  for (const auto& [values, code] : cases) {
    ComPtr<BasicRasterDataset> dataset;
    EXPECT_EQ(Bind("SegmentToIndexFunction", values, dataset), code);
  }
}

}  // namespace
}  // namespace tovi::test
