/*
 * Tests mean shift segmentation, which gives each pixel the colour of its segment. Segment applies
 * the function with the given arguments and checks that its reads agree, while Grey and TwoHalves
 * build small one-band inputs and expected results. Tests that depend on the exact block, the
 * thread count or an error code create and bind the function themselves. Many inputs set a spatial
 * radius of 1 or a small least segment size, so that one step of the method can be seen apart from
 * the others.
 */
#include <set>

#include "functions/segmentation/SegmentMeanShiftFunctionArguments.h"
#include "platform/names/Names.h"
#include "tests/Folders.h"

namespace tovi::test {
namespace {

constexpr const char* name = "SegmentMeanShiftFunction";

// Takes the arguments by value because it adds the raster to them, so callers can use the same
// settings again.
ComPtr<Raster> Segment(const ComPtr<Raster>& input, Named values, Blocks blocks = Blocks::DoNotMatter) {
  values.emplace_back(u"Raster", ValueOf(input));
  const ComPtr<Raster> segments = Apply(name, values);
  ExpectConsistentReads(segments, blocks);
  return segments;
}
// The number of rows follows from the number of values, which must therefore be a multiple of
// columns.
ComPtr<Raster> Grey(std::int32_t columns, const Values& values) {
  const auto rows = static_cast<std::int32_t>(values.size()) / columns;
  return MakeRaster({.columns = columns, .rows = rows, .type = rstU8, .bands = {values}});
}
// Fits rasters of 10 columns and 6 rows: the first five columns get left, the other five right.
Values TwoHalves(double left, double right) {
  Values values;
  for (int i = 0; i < 60; ++i) values.emplace_back(i % 10 < 5 ? left : right);
  return values;
}

// The expected colours were computed by a script that implements the method literally, and tries every point in each
// step.
TEST(SegmentMeanShiftTest, PixelsGetTheColourOfTheirMode) {
  const Values grey{60, 67, 63, 70, 66, 74, 81, 77, 73, 80,  //
                    62, 63, 64, 65, 66, 79, 80, 81, 82, 72,  //
                    64, 70, 65, 60, 66, 73, 79, 74, 80, 75,  //
                    66, 66, 66, 66, 66, 78, 78, 78, 78, 78,  //
                    68, 62, 67, 61, 66, 72, 77, 82, 76, 81,  //
                    70, 69, 68, 67, 66, 77, 76, 75, 74, 73};
  const Values modes{65, 65, 65, 65, 65, 78, 78, 78, 78, 78,  //
                     65, 65, 65, 65, 65, 78, 78, 78, 78, 78,  //
                     65, 65, 65, 65, 65, 78, 78, 78, 78, 78,  //
                     66, 66, 66, 66, 66, 77, 77, 77, 77, 77,  //
                     66, 66, 66, 66, 66, 72, 77, 77, 77, 77,  //
                     66, 66, 66, 66, 66, 77, 77, 77, 77, 77};
  // A minimum of 0 leaves the modes unmerged, so 65 and 66 stay apart although they touch and
  // differ by 1. With a minimum of 4 the lone 72 has to join a neighbour, and the similar modes in
  // each half become one segment.
  const Named settings{{u"SpatialRadius", 3}, {u"MinNumPixelsPerSegment", 0}};
  ExpectValues(Read(Segment(Grey(10, grey), settings)), modes);
  ExpectValues(Read(Segment(Grey(10, grey), {{u"SpatialRadius", 3}, {u"MinNumPixelsPerSegment", 4}})),
               TwoHalves(65, 77));

  // The other bands are derived from the first, so the same halves must appear in all three. The
  // second changes half as fast, and the third falls where the first rises: 66 gives 33 + 40 = 73
  // and 130 - 66 = 64.
  Picture picture{.columns = 10, .rows = 6, .type = rstU8, .bands = {grey, grey, grey}};
  for (std::size_t i = 0; i < grey.size(); ++i) {
    picture.bands[1][i] = std::floor(*grey[i] / 2) + 40;
    picture.bands[2][i] = 130 - *grey[i];
  }
  const auto colours = Segment(MakeRaster(picture), {{u"SpatialRadius", 3}, {u"MinNumPixelsPerSegment", 4}});
  ExpectValues(Read(colours, 0), TwoHalves(66, 78));
  ExpectValues(Read(colours, 1), TwoHalves(73, 79));
  ExpectValues(Read(colours, 2), TwoHalves(64, 52));
}

// With a spatial radius of 1, no pixel sees another one, so only whole regions are merged.
TEST(SegmentMeanShiftTest, RegionsMergeWhenTheyAreAlikeOrSmall) {
  // A merged region gets the rounded mean of all its pixels, not of the two colours: 10, 10, 10
  // and 20 give 12.5 and thus 13. In the case of equal neighbours, 20 is as far from 10 as from 30
  // and joins the 10s, (10 + 10 + 20) / 3 = 13. The difference of 2 between 90 and 92 counts as 4,
  // so they stay apart just as 50 and 54 do.
  const struct {
    const char* what;
    std::int32_t leastPixels;
    Values input, expected;
  } cases[] = {
      {"less than half a radius apart", 2, {50, 50, 52, 52}, {51, 51, 51, 51}},
      {"further apart", 2, {50, 50, 54, 54}, {50, 50, 54, 54}},
      {"above a value of 80, differences count double", 2, {90, 90, 92, 92}, {90, 90, 92, 92}},
      {"a small region joins its neighbour", 2, {10, 10, 10, 20}, {13, 13, 13, 13}},
      {"of equally similar neighbours the first", 2, {10, 10, 20, 30, 30}, {13, 13, 13, 30, 30}},
      {"no region is large enough", 9, {10, 10, 40}, {20, 20, 20}},
      {"nothing merges", 1, {50, 52, 10}, {50, 52, 10}},
      {"black becomes 1, because 0 is NoData", 2, {0, 0, 0}, {1, 1, 1}},
      {"pixels beyond a gap are no neighbours", 2, {10, hole, 90, 90}, {10, hole, 90, 90}},
  };
  for (const auto& [what, leastPixels, input, expected] : cases) {
    SCOPED_TRACE(what);
    // Each case is a raster of a single row, so a pixel's only neighbours are those at its left
    // and right.
    const auto segments = Segment(Grey(static_cast<std::int32_t>(input.size()), input),
                                  {{u"SpatialRadius", 1}, {u"MinNumPixelsPerSegment", leastPixels}});
    ExpectValues(Read(segments), expected);
  }
  // The radii are much larger than all differences.
  const auto all = Segment(Grey(4, {10, 20, 30, 40}), {{u"SpatialRadius", 2'000'000'000}, {u"SpectralRadius", 1e300}});
  // One segment with the mean of 10, 20, 30 and 40. The square of 1e300 is beyond the range of a
  // double, and the result must still be right.
  ExpectValues(Read(all), Values(4, 25));
  // The tiny radius keeps the pixels from being similar, and the minimum of 0 keeps them from
  // being merged for their size. Both are needed for the input to come back unchanged.
  const auto none = Segment(Grey(4, {10, 20, 30, 40}), {{u"SpectralRadius", 1e-40}, {u"MinNumPixelsPerSegment", 0}});
  ExpectValues(Read(none), {10, 20, 30, 40});
  // A pixel that lacks one of its bands is invalid.
  const auto gaps = MakeRaster({.columns = 2, .rows = 1, .type = rstU8, .bands = {{9, 9}, {9, hole}, {9, 9}}});
  ExpectValues(Read(Segment(gaps, {})), {9, hole});
}

TEST(SegmentMeanShiftTest, LargeSegmentsAreCutIntoSquares) {
  // Neighbours differ by at most 2, so all 16 pixels merge unless they are cut. Their sum is 816,
  // which gives the mean 51.
  const auto input = Grey(4, {50, 51, 52, 52,  //
                              51, 52, 52, 52,  //
                              50, 50, 51, 51,  //
                              50, 50, 51, 51});
  const auto cut = [&](std::int32_t most) {
    return Read(
        Segment(input, {{u"SpatialRadius", 1}, {u"MinNumPixelsPerSegment", 2}, {u"MaxNumPixelsPerSegment", most}}));
  };
  ExpectValues(cut(16), Values(16, 51));
  ExpectValues(cut(15), Values(16, 51));  // one square contains all pixels
  // Squares of 2 by 2 pixels, each with the mean of its own input pixels. The one at the top left
  // has (50 + 51 + 51 + 52) / 4 = 51.
  ExpectValues(cut(4), {51, 51, 52, 52, 51, 51, 52, 52, 50, 50, 51, 51, 50, 50, 51, 51});
  ExpectValues(cut(2), Values(16, 51));  // squares would be single pixels, so nothing is cut
}

TEST(SegmentMeanShiftTest, CoarserReadsHaveTheSameSquares) {
  Values quarters;
  // Four squares of 4 by 4 pixels with the values 50 to 53, alike enough to merge into one segment
  // of 64 pixels. The limit of 16 then cuts it exactly along these squares.
  for (int i = 0; i < 64; ++i) quarters.emplace_back(50 + i % 8 / 4 + i / 32 * 2);
  const auto cut = Segment(Grey(8, quarters),
                           {{u"SpatialRadius", 1}, {u"MinNumPixelsPerSegment", 2}, {u"MaxNumPixelsPerSegment", 16}});
  // The view has 16 cells in all. If the limit were compared with cells instead of pixels of the
  // raster, nothing would be cut and all cells would have one colour.
  ExpectValues(Read(Resized(*cut, 4, 4)), {50, 50, 51, 51, 50, 50, 51, 51, 52, 52, 53, 53, 52, 52, 53, 53});
}

TEST(SegmentMeanShiftTest, BoundariesAreRightOfAndBelowADifference) {
  const auto input = Grey(5, {10, 10, 200, 200, 200,  //
                              10, 10, 200, 200, 200,  //
                              10, 10, 200, 200, 200,  //
                              10, 10, 200, 200, 200});
  Values expected(20, hole);
  // Indexes 7 and 12 are column 2 of the two middle rows, the first pixels of value 200 after the
  // 10s. The top and bottom rows have no boundary, and pixels off a boundary are NoData.
  expected[7] = expected[12] = 1;
  ExpectValues(Read(Segment(input, {{u"MinNumPixelsPerSegment", 2}, {u"BoundariesOnly", true}})), expected);
}

// Stripes of 16 columns, one of which begins with the second block that the function computes.
TEST(SegmentMeanShiftTest, BoundariesGoOnWhereBlocksMeet) {
  constexpr int columns = 96, blockColumns = 32;
  Values stripes;
  for (int i = 0; i < 3 * columns; ++i) stripes.emplace_back(i % columns / 16 % 2 == 0 ? 10 : 200);
  const ComPtr<IRasterFunction> function = CreateFunction(name);
  // The middle one of three rows is read below, because the outer rows of a raster have no
  // boundaries.
  const Named values{{u"Raster", ValueOf(Grey(columns, stripes))}, {u"SpatialRadius", 1}, {u"BoundariesOnly", true}};
  ASSERT_EQ(function->Bind(CreateArguments(name, values)), S_OK);
  const auto block = PixelBlock::Create(blockColumns, 1, 1, rstU8);
  // The block begins at column 32, where a stripe begins too. To mark its first pixel, the
  // function has to know column 31, which is outside the block. Reading from the function itself
  // fixes the block that it computes.
  ASSERT_EQ(function->Read(Make<Pnt>(blockColumns, 1), /*output=*/nullptr, block), S_OK);
  for (int column = 0; column < blockColumns; ++column)
    EXPECT_EQ(block->Mask(0).IsValid(column), column % 16 == 0) << column;
}

// All pixels are similar to their neighbours, from one end to the other.
TEST(SegmentMeanShiftTest, ALongSegmentHasOneColour) {
  constexpr int columns = 2100;
  Values ramp;
  // Seven steps of 300 columns, from 100 to 106. Neighbours differ by at most 1, but the two ends
  // differ by 6.
  for (int i = 0; i < 4 * columns; ++i) ramp.emplace_back(100 + i % columns / 300);
  const Values colours = Read(Apply(name, {{u"Raster", ValueOf(Grey(columns, ramp))}}));
  // A hole would count as a further value in the set, so this also shows that there are none among
  // the colours.
  EXPECT_EQ(std::set(colours.begin(), colours.end()).size(), 1u);
}

TEST(SegmentMeanShiftTest, SegmentsDoNotDependOnThreads) {
  Picture picture{.columns = 48, .rows = 32, .type = rstU8, .bands = std::vector<Values>(3)};
  // A fixed start and unsigned arithmetic, which wraps around, give the same picture in each run.
  // The values lie between 60 and 60 + 47 + 59 = 166 and so fit rstU8.
  std::uint32_t noise = 1;
  for (int i = 0; i < 48 * 32; ++i)
    for (Values& band : picture.bands) {
      noise = noise * 1664525 + 1013904223;
      band.emplace_back(60 + i % 48 + (noise >> 24) % 60);
    }
  const Variant input = ValueOf(MakeRaster(picture));
  std::vector<std::uint8_t> first;
  for (const std::int32_t threads : {1, 2, 3, -1}) {
    const auto function = CreateFunction(name);
    const auto arguments =
        CreateArguments(name, {{u"Raster", input}, {u"NumThreadsToUse", threads}, {u"MinNumPixelsPerSegment", 0}});
    ASSERT_EQ(function->Bind(arguments), S_OK);
    const auto block = PixelBlock::Create(48, 32, 3, rstU8);
    ASSERT_EQ(function->Read(Make<Pnt>(0, 0), /*output=*/nullptr, block), S_OK);
    const std::vector<std::uint8_t> colours(block->Pixels(1), block->Pixels(1) + block->Count());
    // The result with one thread is the reference for the other thread counts.
    if (first.empty()) first = colours;
    EXPECT_EQ(colours, first) << threads;
  }
  // Equal results would prove little if the whole picture had become a single segment.
  EXPECT_GT(std::set(first.begin(), first.end()).size(), 5U);
}

TEST(SegmentMeanShiftTest, CoarserReadsNeedFewerPixelsPerSegment) {
  Values values(64, 10);
  // A square of 2 by 2 pixels in columns 2 and 3 of rows 2 and 3. It has 4 pixels, one too few for
  // the minimum of 5, and disappears at full resolution.
  for (const std::size_t i : {18U, 19U, 26U, 27U}) values[i] = 200;
  const auto segments = Segment(Grey(8, values), {{u"SpatialRadius", 1}, {u"MinNumPixelsPerSegment", 5}});
  const auto coloursOf = [](const Values& pixels) { return std::set(pixels.begin(), pixels.end()).size(); };
  EXPECT_EQ(coloursOf(Read(segments)), 1U);
  // A cell of this view covers 4 pixels, so the square is exactly one cell. It survives only if
  // the minimum shrinks with the resolution, here to 5 / 4; one cell would never reach 5.
  EXPECT_GT(coloursOf(Read(Resized(*segments, 4, 4))), 1U);
}

class SegmentFilesTest : public FolderTest {};

TEST_F(SegmentFilesTest, SegmentsAreMarkedAsSuchAlsoInFiles) {
  Variant value;
  // The function states the property by itself, before it is bound to a raster.
  CreateFunction(name).Query<IRasterKeyProperties>()->GetProperty(c_name_Segmented, &value);
  EXPECT_TRUE(IsEqual(value, Variant(true)));
  const auto segments = Segment(Grey(2, {1, 2}), {});
  EXPECT_TRUE(IsEqual(segments->Property(c_name_Segmented), Variant(true)));
  EXPECT_EQ(To<String>(segments->Property(c_name_DataType)), c_value_Thematic);
  EXPECT_TRUE(IsEqual(segments->view.noData, Variant(std::uint8_t{0})));
  ASSERT_EQ(SaveRaster(*segments, PathOf(u"segments.tif")), S_OK);
  EXPECT_TRUE(IsEqual(Open(u"segments.tif")->FullRaster()->Property(c_name_Segmented), Variant(true)));
}

TEST(SegmentMeanShiftTest, RefusesWhatItCannotSegment) {
  const auto bind = [](const ComPtr<Raster>& input, Named values) {
    ComPtr<BasicRasterDataset> out;
    values.emplace_back(u"Raster", ValueOf(input));
    return Bind(name, values, out);
  };
  EXPECT_EQ(bind(MakeRandomRasterWithHoles(2, rstU8), {}), E_SEGMENT_BANDS);
  EXPECT_EQ(bind(MakeRandomRasterWithHoles(1, rstU16), {}), E_SEGMENT_PIXEL_TYPE);
  const auto input = MakeRandomRasterWithHoles(3, rstU8);
  // Each value is refused on its own, with the other arguments left at their defaults. NaN needs
  // its own case because it compares false with both ends of a range. The limit of 19 goes with
  // the default minimum; with a MinNumPixelsPerSegment of 2, limits of 2 and 4 are accepted in the
  // test of squares.
  const std::pair<const char16_t*, Variant> refused[] = {
      {u"SpectralDetail", 0.5}, {u"SpectralDetail", 20.5}, {u"SpectralDetail", std::nan("")}, {u"SpatialDetail", 21},
      {u"SpectralRadius", 0.0}, {u"SpatialRadius", 0},     {u"MaxNumPixelsPerSegment", 19},   {u"AddedFrameWidth", -1}};
  for (const auto& [argument, value] : refused) {
    EXPECT_EQ(bind(input, {{argument, value}}), E_INVALIDARG) << ToUtf8(argument);
    // The message has to name the argument, so that users can tell which one to change.
    EXPECT_NE(ErrorText().find(argument), String::npos) << ToUtf8(ErrorText());
  }
  EXPECT_EQ(bind(input, {{u"SpectralDetail", 20.0}, {u"SpatialDetail", 1}, {u"MaxNumPixelsPerSegment", 20}}), S_OK);
  EXPECT_EQ(bind(input, {{u"MaxNumPixelsPerSegment", 1}}), S_OK);  // below 2: no limit

  // A frame is limited to the extent of the input.
  const auto large = input->Copy();
  // Extent and size are changed together, so that a cell stays one unit wide. With the frame, one
  // pixel then needs 2.5 billion pixels, more than an std::int32_t can count.
  large->view.grid.extent = {0, 0, 50'000, 50'000};
  large->view.grid.columns = large->view.grid.rows = 50'000;
  const auto block = PixelBlock::Create(1, 1, 3, rstU8);
  const auto read = [&](const ComPtr<Raster>& raster) {
    const auto segments = Apply(name, {{u"Raster", ValueOf(raster)}, {u"AddedFrameWidth", 50'000}});
    return segments->Read(0, 0, *block);
  };
  // The same frame is harmless on the small raster, since it is cut off at the raster's edges.
  EXPECT_EQ(read(input), S_OK);
  EXPECT_EQ(read(large), E_INVALIDARG);
}

TEST(SegmentMeanShiftTest, ArgumentsRefuseValuesOutOfRange) {
  const auto arguments = CreateArguments(name, {{u"SpectralRadius", 4.0}});
  const auto typed = arguments.Query<ISegmentMeanShiftFunctionArguments2>();
  EXPECT_EQ(typed->put_SpectralRadius(0), E_INVALIDARG);
  EXPECT_EQ(typed->put_SpectralDetail(0), E_INVALIDARG);
  EXPECT_EQ(typed->put_SpatialDetail(0), E_INVALIDARG);
  // The setter refuses 1, whereas Bind takes the same value, given by name, as no limit.
  EXPECT_EQ(typed->put_MaxNumPixelsPerSegment(1), E_INVALIDARG);
  const auto json = ParseJSONObject(u"{\"SpectralRadius\": -3}");
  EXPECT_EQ(arguments.Query<IRasterFunctionArguments2>()->FromJSON(json, /*mapper=*/nullptr), E_INVALIDARG);
  double spectral = 0;
  std::int32_t frame = 0;
  typed->get_SpectralRadius(&spectral);
  // Neither the setter nor the JSON object may replace the earlier value when it is refused.
  EXPECT_EQ(spectral, 4);
  // S_FALSE says that the argument was not set, and the default is still returned.
  EXPECT_EQ(arguments.Query<ISegmentMeanShiftFunctionArguments>()->get_AddedFrameWidth(&frame), S_FALSE);
  EXPECT_EQ(frame, 128);
}

}  // namespace
}  // namespace tovi::test
