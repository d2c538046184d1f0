/*
 * Checks how pixels are grouped into connected regions and how these regions are described by
 * numbers. LabelRegions is tested on plain arrays, with the tests deciding which pixels count and
 * which are alike. The later tests follow the full path: CreateIndexBlockFromSegmentBlock turns a
 * segment raster into a block of indexes and counts them, and SegmentAttributes, made for that
 * count, collects the numbers of each index. Index 0 is kept for invalid pixels throughout.
 */
#include "platform/toolkit/kernels/SegmentAttributes.h"

#include "platform/toolkit/kernels/ConnectedRegions.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

// Reads the whole picture into a block of the same size, band count and pixel type. A failed read
// throws, so callers can use the result directly.
ComPtr<PixelBlock> BlockOf(const Picture& picture) {
  auto block =
      PixelBlock::Create(picture.columns, picture.rows, static_cast<std::int32_t>(picture.bands.size()), picture.type);
  if (Failed(MakeRaster(picture)->Read(0, 0, *block))) throw ResultError(E_FAIL);
  return block;
}

// Pixels with the value 0 belong to no region and get the label 0. The height follows from the
// number of pixels, which must be a multiple of the width: 20 pixels with width 5 are 4 rows.
std::vector<std::int32_t> LabelsOf(const std::vector<int>& pixels, std::int32_t width, Neighbours neighbours) {
  std::vector<std::int32_t> labels(pixels.size());
  const auto at = [&](std::int64_t i) { return pixels[static_cast<std::size_t>(i)]; };
  LabelRegions(
      width, static_cast<std::int32_t>(std::ssize(pixels)) / width, neighbours, [&](auto i) { return at(i) != 0; },
      [&](auto a, auto b) { return at(a) == at(b); }, labels.data());
  return labels;
}

// The expected labels are those of scipy.ndimage.label, without a structure and with numpy.ones((3, 3)).
TEST(ConnectedRegions, AreNumberedByTheirFirstPixels) {
  const std::vector<int> pixels = {1, 1, 0, 0, 1,  //
                                   0, 1, 0, 1, 1,  //
                                   0, 0, 1, 1, 0,  //
                                   1, 0, 1, 0, 0};
  EXPECT_EQ(LabelsOf(pixels, 5, Neighbours::Four),
            (std::vector{1, 1, 0, 0, 2, 0, 1, 0, 2, 2, 0, 0, 2, 2, 0, 3, 0, 2, 0, 0}));
  // The second pixel of the second row touches the third pixel of the third row only at a corner.
  // With eight neighbours this joins the first two regions, and the one at the lower left becomes
  // number 2 instead of 3.
  EXPECT_EQ(LabelsOf(pixels, 5, Neighbours::Eight),
            (std::vector{1, 1, 0, 0, 1, 0, 1, 0, 1, 1, 0, 0, 1, 1, 0, 2, 0, 1, 0, 0}));
}

// Each value is close to the next one, but not to later ones.
TEST(ConnectedRegions, FollowPixelsThatChangeLittleByLittle) {
  const std::vector<int> slope = {9, 8, 7,  //
                                  1, 1, 6,  //
                                  3, 4, 5};
  std::vector<std::int32_t> labels(slope.size());
  // The chain 9, 8, 7, 6, 5, 4, 3 winds around the two ones and is a single region, though its
  // ends differ by 6. The ones stay apart, because even their closest neighbour, 3, differs by 2.
  // The result is indexed by label, and first is the position of the first pixel.
  const auto regions = LabelRegions(
      3, 3, Neighbours::Four, [](auto) { return true; },
      [&](auto a, auto b) {
        return std::abs(slope[static_cast<std::size_t>(a)] - slope[static_cast<std::size_t>(b)]) < 2;
      },
      labels.data());
  EXPECT_EQ(labels, (std::vector{1, 1, 1, 2, 2, 1, 1, 1, 1}));
  EXPECT_EQ(regions[1].pixels, 7);
  EXPECT_EQ(regions[2].pixels, 2);
  EXPECT_EQ(regions[2].first, 3);
}

// A spiral joins labels that were assigned far apart. A comb joins them one by one at its end.
TEST(ConnectedRegions, AreWholeWhateverTheirShape) {
  const std::vector<int> spiral = {1, 1, 1, 1, 1, 1, 1,  //
                                   2, 2, 2, 2, 2, 2, 1,  //
                                   1, 1, 1, 1, 1, 2, 1,  //
                                   1, 2, 2, 2, 1, 2, 1,  //
                                   1, 2, 1, 1, 1, 2, 1,  //
                                   1, 2, 2, 2, 2, 2, 1,  //
                                   1, 1, 1, 1, 1, 1, 1};
  const auto labels = LabelsOf(spiral, 7, Neighbours::Four);
  // The arm of ones starts first and the arm of twos second, so the right labels are equal to the
  // pixels themselves.
  for (std::size_t i = 0; i < spiral.size(); ++i) EXPECT_EQ(labels[i], spiral[i]) << i;

  std::vector<int> comb(20 * 9);
  // The width is even, so an odd position is an odd column. This gives ten separate teeth in the
  // first eight rows, which only the full last row connects.
  for (std::size_t i = 0; i < comb.size(); ++i) comb[i] = i >= 8 * 20 || i % 2 == 1;
  const auto teeth = LabelsOf(comb, 20, Neighbours::Four);
  for (std::size_t i = 0; i < comb.size(); ++i) EXPECT_EQ(teeth[i], comb[i]) << i;
}

TEST(SegmentAttributes, IndexesAreThoseOfEqualConnectedPixels) {
  // The second band splits the fives.
  const Picture picture{4, 3, rstU8, {{5, 5, 7, 7, 5, 5, hole, 7, 7, 7, 7, 5}, {1, 2, 1, 1, 1, 2, 1, 1, 1, 1, 1, 2}}};
  auto indexes = PixelBlock::Create(4, 3, 1, rstS32);
  SegmentIndexes found;
  ASSERT_EQ(CreateIndexBlockFromSegmentBlock(*BlockOf(picture), *indexes, found), S_OK);
  const std::int32_t expected[] = {1, 2, 3, 3, 1, 2, 0, 3, 3, 3, 3, 4};
  for (std::int64_t i = 0; i < 12; ++i) {
    EXPECT_EQ(indexes->Pixels<std::int32_t>(0)[i], expected[i]) << i;
    EXPECT_EQ(indexes->Mask(0).IsValid(i), expected[i] > 0) << i;
  }
  EXPECT_EQ(found.count, 5);    // with index 0, for invalid pixels
  EXPECT_EQ(found.largest, 6);  // pixels with index 3
  // The output has the same number of pixels but another shape, which is refused.
  EXPECT_EQ(CreateIndexBlockFromSegmentBlock(*BlockOf(picture), *PixelBlock::Create(3, 4, 1, rstS32), found),
            E_INVALIDARG);
}

UsedAttributes Used(const char16_t* json) {
  UsedAttributes used;
  EXPECT_EQ(used.ReadFromJson(ParseJSONObject(json)), S_OK);
  return used;
}

TEST(SegmentAttributes, DescribeEachSegment) {
  const UsedAttributes used = Used(
      uR"({"SegmentAttributes": {"Color": true, "ImageMean": true, "ImageDeviation": true, "PixelCount": true,
           "Compactness": true, "SegmentBands": 1, "ImageBands": 2}})");
  // The first segment has five pixels, one of them without a value in the first image band.
  // PixelCount is still 5, while the mean of that band is (1 + 2 + 3 + 4) / 4 = 2.5. The 100 lies
  // on the hole of the segments and counts nowhere.
  const auto segments = BlockOf({4, 2, rstU8, {{9, 9, 9, 4, 9, 9, hole, 4}}});
  const auto image = BlockOf({4, 2, rstF32, {{1, 2, 3, 7, 4, hole, 100, 9}, {5, 5, 5, hole, 5, 5, 5, hole}}});
  auto indexes = PixelBlock::Create(4, 2, 1, rstS32);
  SegmentIndexes found;
  ASSERT_EQ(CreateIndexBlockFromSegmentBlock(*segments, *indexes, found), S_OK);
  SegmentAttributes attributes(used, found.count);
  ASSERT_EQ(attributes.Add(*indexes, *segments, image), S_OK);

  constexpr double pi = 3.14159265358979;
  // The compactness is 4π × area / perimeter².
  const std::vector<double> expected[] = {
      {0, 0, 0, 0, 0, 0, 0}, {9, 2.5, 5, std::sqrt(1.25), 0, 5, 4 * pi * 5 / 100}, {4, 8, 0, 1, 0, 2, 4 * pi * 2 / 36}};
  ASSERT_EQ(found.count, 3);  // with index 0
  for (std::int32_t segment = 0; segment < 3; ++segment) {
    std::vector<double> numbers;
    attributes.GetActiveAttributes(segment, numbers);
    ASSERT_EQ(std::ssize(numbers), used.NumActiveCols());
    for (std::size_t i = 0; i < numbers.size(); ++i)
      EXPECT_NEAR(numbers[i], expected[segment][i], 1e-12) << segment << " " << i;
  }

  EXPECT_TRUE(attributes.IsKnown(1));
  EXPECT_FALSE(attributes.IsKnown(2)) << "it has no valid pixel in the image's second band";
  // Room for two segments instead of three, no image, and an image with one band instead of two.
  EXPECT_EQ(SegmentAttributes(used, 2).Add(*indexes, *segments, image), E_FAIL);
  EXPECT_EQ(SegmentAttributes(used, 3).Add(*indexes, *segments, /*image=*/nullptr), E_INVALIDARG);
  EXPECT_EQ(SegmentAttributes(used, 3).Add(*indexes, *segments, segments), E_BAND_COUNT);
}

TEST(SegmentAttributes, RefusesDefinitionsWithoutValidAttributes) {
  // The definitions have no attributes at all, an empty set, a negative band count, and a band
  // count that fits into 32 bits but is still refused.
  for (const char16_t* json :
       {u"{}", uR"({"SegmentAttributes": {}})", uR"({"SegmentAttributes": {"Color": true, "SegmentBands": -3}})",
        uR"({"SegmentAttributes": {"ImageMean": true, "ImageBands": 2000000000}})"}) {
    UsedAttributes used;
    EXPECT_EQ(used.ReadFromJson(ParseJSONObject(json)), E_INVALIDARG);
  }
}

}  // namespace
}  // namespace tovi::test
