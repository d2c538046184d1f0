#include "platform/names/Names.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

// A segment is dark if the mean of the image in its area is closer to 10 than to 20. Pixels get the index of the class:
// 0 for dark, 1 for bright.
const char16_t* const byBrightness =
    uR"({"FileVersion": 3, "Definitions": [{
    "Classifier": "MaximumLikelihood", "RasterIsSegmented": true,
    "SegmentAttributes": {"ImageMean": true, "ImageBands": 1},
    "Classes": [{"ClassValue": 1, "ClassName": "Dark"}, {"ClassValue": 2, "ClassName": "Bright"}],
    "MLC_Stats": [{"LnDet": 0, "Means": [10], "InvCovarMat": [1]}, {"LnDet": 0, "Means": [20], "InvCovarMat": [1]}]}]})";

// Returns the same pixels with properties, which only computed rasters can store.
ComPtr<Raster> Mark(const ComPtr<Raster>& raster, const std::vector<std::pair<const char16_t*, std::int32_t>>& facts) {
  const ComPtr<Raster> marked = Apply("IdentityFunction", {{u"Raster", ValueOf(raster)}});
  for (const auto& [name, value] : facts) EXPECT_EQ(marked->view.Dataset()->SetProperty(name, Variant(value)), S_OK);
  return marked;
}

ComPtr<Raster> MakeSegments(std::int32_t columns, std::int32_t rows, Values colours) {
  return Mark(MakeRaster({columns, rows, rstU8, {std::move(colours)}}), {{c_name_Segmented, 1}});
}

ComPtr<Raster> MakeSegmentNumbers(std::int32_t columns, std::int32_t rows, Values numbers, std::int32_t tileSize,
                                  std::int32_t count) {
  return Mark(MakeRaster({columns, rows, rstS32, {std::move(numbers)}}),
              {{u"SegmentTileSize", tileSize}, {u"SegmentCount", count}});
}

Named Inputs(const ComPtr<Raster>& segments, const ComPtr<Raster>& image) {
  return {
      {u"Raster", ValueOf(segments)}, {u"Raster2", ValueOf(image)}, {u"ClassifierDefinition", Variant(byBrightness)}};
}

Named With(Named values, const char16_t* name, Variant value) {
  values.emplace_back(name, std::move(value));
  return values;
}

TEST(SegmentClassification, GivesAllPixelsOfASegmentItsClass) {
  const ComPtr<Raster> segments = MakeSegments(4, 3,
                                               {5, 5, 7, 7,     //
                                                5, hole, 7, 5,  //
                                                8, 8, 9, 5});
  const ComPtr<Raster> image = MakeRaster({4,
                                           3,
                                           rstF32,
                                           {{8, 9, 30, 25,   //
                                             19, 20, 1, 21,  //
                                             hole, hole, 12, hole}}});
  // In the last row, the image has no valid pixel in the first segment, but one in the second.
  const Values expected = {0, 0, 1, 1, 0, hole, 1, 1, hole, hole, 0, 1};
  const ComPtr<Raster> classes = Apply("ClassifyFunction", Inputs(segments, image));
  EXPECT_EQ(classes->view.pixelType, rstU8);
  ExpectValues(Read(classes), expected);
  // The segmented raster may be the second one.
  ExpectValues(Read(Apply("ClassifyFunction", Inputs(image, segments))), expected);
}

// A frame is the area around a block in which its segments are continued. With segment numbers for the whole raster,
// the result is the same as with a frame that includes all of it.
TEST(SegmentClassification, IsTheSameByFrameAndByNumbers) {
  Values colours = Read(MakeRandomRasterWithHoles(1, rstU8));
  for (auto& colour : colours)
    if (colour) colour = *colour < 40 ? 1 : 2;
  const ComPtr<Raster> segments = MakeSegments(23, 17, colours);
  const Named inputs = Inputs(segments, MakeRandomRasterWithHoles(1, rstF32, /*seed=*/2));
  const ComPtr<Raster> framed = Apply("ClassifyFunction", inputs);
  ExpectConsistentReads(framed);
  const ComPtr<Raster> indexes =
      Apply("SegmentToIndexFunction", {{u"Raster", ValueOf(segments)}, {u"AddedFrameWidth", std::int32_t{23}}});
  const ComPtr<Raster> numbers = Mark(indexes, {{u"SegmentTileSize", 10}, {u"SegmentCount", 23 * 17 + 1}});
  const ComPtr<Raster> numbered =
      Apply("ClassifyFunction", With(With(inputs, u"InterIndexRaster", ValueOf(numbers)), u"AddedFrameWidth", 0));
  ExpectConsistentReads(numbered);
  ExpectValues(Read(numbered), Read(framed));
}

// One segment over the whole length, whose pixels are dark on the left and bright on the right.
struct Strip {
  static constexpr std::int32_t length = 12;
  ComPtr<Raster> segments = MakeSegments(length, 1, Values(length, 5));
  ComPtr<Raster> image = MakeRaster({length, 1, rstU8, {{10, 10, 10, 10, 10, 20, 20, 20, 20, 20, 20, 20}}});
};

// Returns each pixel's class if it is computed in its own block.
Values ReadAlone(const Named& values) {
  const ComPtr<IRasterFunction> function = CreateFunction("ClassifyFunction");
  EXPECT_EQ(function->Bind(CreateArguments("ClassifyFunction", values)), S_OK);
  Values classes;
  for (int column = 0; column < Strip::length; ++column) {
    const auto pixel = PixelBlock::Create(1, 1, 1, rstU8);
    EXPECT_EQ(function->Read(Make<Pnt>(column, 0), /*output=*/nullptr, pixel), S_OK);
    classes.emplace_back(*pixel->Pixels(0));
  }
  return classes;
}

TEST(SegmentClassification, FollowsSegmentsIntoTheFrame) {
  const Strip strip;
  const Named inputs = Inputs(strip.segments, strip.image);
  EXPECT_EQ(ReadAlone(With(inputs, u"AddedFrameWidth", 0)), (Values{0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 1, 1}));
  EXPECT_EQ(ReadAlone(With(inputs, u"AddedFrameWidth", 2)), (Values{0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 1, 1}));
  EXPECT_EQ(ReadAlone(inputs), Values(Strip::length, 1));
}

// With segment numbers, the segment is visible up to two tiles away from the pixel's tile, whatever the frame.
TEST(SegmentClassification, FollowsNumberedSegmentsIntoTheNextTiles) {
  const Strip strip;
  const Named inputs = With(Inputs(strip.segments, strip.image), u"AddedFrameWidth", 0);
  const auto numbered = [&](std::int32_t tileSize, const Values& numbers) {
    return ReadAlone(With(inputs, u"InterIndexRaster",
                          ValueOf(MakeSegmentNumbers(Strip::length, 1, numbers, tileSize, /*count=*/3))));
  };
  const Values one(Strip::length, 1);
  EXPECT_EQ(numbered(100, one), Values(Strip::length, 1));
  EXPECT_EQ(numbered(4, one), Values(Strip::length, 1));
  // Pixel 3 sees pixels 1 to 5, one of which is bright; pixel 5 sees pixels 3 to 7, three of which are.
  EXPECT_EQ(numbered(1, one), (Values{0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 1, 1}));
  // Two adjacent segments with the same colour.
  EXPECT_EQ(numbered(100, {1, 1, 1, 1, 1, 1, 2, 2, 2, 2, 2, 2}), (Values{0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 1}));
  // The frame is used if a segment has no number.
  EXPECT_EQ(numbered(100, Values(Strip::length, 0)), (Values{0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 1, 1}));
}

TEST(SegmentClassification, RefusesWhatDoesNotFit) {
  const Strip strip;
  const Named inputs = Inputs(strip.segments, strip.image);
  const ComPtr<Raster> plain = MakeRaster({Strip::length, 1, rstS32, {Values(Strip::length, 1)}});
  const char16_t* const spectral =
      uR"({"FileVersion": 3, "Definitions": [{"Classifier": "SAM",
      "RasterIsSegmented": true, "SegmentAttributes": {"PixelCount": true}, "Classes": [{"ClassValue": 1}],
      "BlockWidth": 1, "BlockHeight": 1, "BlockDepth": 2, "SizeOfByteArray": 0, "ByteArrayAsArrayOfStrings": []}]})";
  const struct {
    Named values;
    HRESULT code;
  } cases[] = {
      {Inputs(strip.image, strip.image), E_NOT_SEGMENTED},
      {Inputs(strip.segments, MakeRandomRasterWithHoles(2)), E_DEFINITION_BANDS},
      {{{u"Raster", ValueOf(strip.segments)}, {u"ClassifierDefinition", Variant(spectral)}}, E_NOTIMPL},
      {With(inputs, u"AddedFrameWidth", -1), E_INVALIDARG},
      {With(inputs, u"InterIndexRaster", ValueOf(plain)), E_FAIL},
  };
  for (const auto& [values, code] : cases) {
    ComPtr<BasicRasterDataset> dataset;
    EXPECT_EQ(Bind("ClassifyFunction", values, dataset), code);
  }
  // A segment number that is not below the count.
  const ComPtr<Raster> damaged =
      MakeSegmentNumbers(Strip::length, 1, Values(Strip::length, 3), /*tileSize=*/4, /*count=*/3);
  auto block = PixelBlock::Create(Strip::length, 1, 1, rstU8);
  EXPECT_EQ(Apply("ClassifyFunction", With(inputs, u"InterIndexRaster", ValueOf(damaged)))->Read(0, 0, *block), E_FAIL);
}

}  // namespace
}  // namespace tovi::test
