/*
 * Tests the function that reduces an image by turning each window of pixels into one. Numbers and
 * complex samples are averaged, while classes are decided by frequency. Multilook applies the
 * function with a window given in rows and columns, and ComplexImage and Classes prepare the
 * special inputs. The tests cover incomplete windows, the grid and map position of the output, its
 * pixel type and windows that are refused.
 */
#include "platform/host/documents/Json.h"
#include "platform/host/geometry/Transforms.h"
#include "tests/functions/radar/Products.h"

namespace tovi::test {
namespace {

constexpr const char* multilook = "ComplexMultilookFunction";

// The azimuth factor counts rows and the range factor counts columns, so the parameters follow the
// order rows, columns.
ComPtr<Raster> Multilook(const ComPtr<Raster>& image, std::int32_t rows, std::int32_t columns) {
  return Apply(multilook, {{u"Raster", ValueOf(image)}, {u"AzimuthFactor", rows}, {u"RangeFactor", columns}});
}

ComPtr<Raster> ComplexImage(const Picture& real, const Values& imaginary) {
  // Copying the picture gives the imaginary part the same size, type and position as the real
  // part.
  Picture other = real;
  other.bands = {imaginary};
  return Apply("ComplexFunction", {{u"Raster", ValueOf(MakeRaster(real))},
                                   {u"ImaginaryRaster", ValueOf(MakeRaster(other))},
                                   {u"ValueType", u"Complex"}});
}

// Windows of 2 × 2 fit three times into 7 × 3 pixels, and the remaining column and row of 99 are
// dropped. The means are (1 + 2 + 3 + 5) / 4 = 2.75 and, with two valid pixels of four, (4 + 6) /
// 2 = 5. The last window has one valid pixel, less than half, and becomes a hole.
TEST(ComplexMultilookTest, WindowsWithHalfTheirPixelsHaveAMean) {
  const auto image = MakeRaster({.columns = 7, .rows = 3, .bands = {{1,  2,  hole, 4,    hole, hole, 99,  //
                                                                     3,  5,  6,    hole, hole, 1,    99,  //
                                                                     99, 99, 99,   99,   99,   99,   99}}});
  const auto looks = Multilook(image, 2, 2);
  ExpectConsistentReads(looks);
  ExpectValues(Read(looks), {2.75, 5, hole});
  ExpectConsistentReads(Multilook(MakeRandomRasterWithHoles(3), 3, 2));
  ExpectValues(Read(Multilook(image, 1, 1)), Read(image));
}

// Real and imaginary parts are averaged separately: 3 + 4i and -3 + 4i give 4i. The mean of their
// magnitudes would be 5. The second window gives 1.5 + 0.5i.
TEST(ComplexMultilookTest, ComplexPixelsKeepTheirPhase) {
  const auto image = ComplexImage({.columns = 4, .rows = 1, .type = rstF32, .bands = {{3, -3, 1, 2}}}, {4, 4, 1, 0});
  const auto looks = Multilook(image, 1, 2);
  ExpectConsistentReads(looks);
  EXPECT_EQ(looks->view.pixelType, rstComplexF32);
  const auto block = PixelBlock::Create(2, 1, 1, rstComplexF32);
  ASSERT_EQ(looks->Read(0, 0, *block), S_OK);
  const float* const parts = block->Pixels<float>(0);
  EXPECT_EQ(std::vector(parts, parts + 4), (std::vector<float>{0, 4, 1.5, 0.5}));
}

// Both results have 2 × 4 pixels, because two columns and one row are left over. With a map
// reference, cells grow to 40 × 20, so xmax is 2 · 40 = 80 and ymin is 90 - 4 · 20 = 10. Without
// one, cells stay at 10, so the extent shrinks to xmax 20 and ymin 90 - 40 = 50.
TEST(ComplexMultilookTest, MapsGetLargerCellsAndOtherImagesASmallerExtent) {
  const Values pixels(std::size_t{10} * 9, 1);
  const auto gridOf = [&](const char* reference) {
    const auto map = MakeRaster(
        {.columns = 10, .rows = 9, .bands = {pixels}, .left = 0, .top = 90, .cellSize = 10, .reference = reference});
    const auto looks = Multilook(map, 2, 4);
    ExpectValues(Read(looks), Values(8, 1));
    return looks->view.grid;
  };
  const Grid onMap = gridOf("EPSG:32633"), inImage = gridOf(nullptr);
  EXPECT_EQ(onMap.columns, 2);
  EXPECT_EQ(onMap.rows, 4);
  EXPECT_EQ(onMap.extent.xmax, 80);
  EXPECT_EQ(onMap.extent.ymin, 10);
  EXPECT_EQ(inImage.columns, 2);
  EXPECT_EQ(inImage.extent.xmax, 20);
  EXPECT_EQ(inImage.extent.ymin, 50);
}

TEST(ComplexMultilookTest, AnImageStaysInItsPlaceOnTheMap) {
  const auto image =
      MakeRaster({.columns = 5, .rows = 2, .bands = {{1, 2, 3, 4, 99, 3, 4, 7, 8, 99}}, .left = -0.5, .top = 0.5});
  // On the map, pixels are 10 wide and 20 high.
  image->view.transform =
      MakePolynomialTransform({{{0, 0}, {4, 0}, {0, -1}}, {{5, 30}, {45, 30}, {5, 10}}, nullptr}, /*order=*/1);
  // This grid must agree with the transform: x = 5 + 10 · column and y = 30 + 20 · row coordinate,
  // so five columns span 50 and two rows span 40.
  image->view.grid = {{0, 0, 50, 40}, 5, 2, nullptr};
  const auto looks = Multilook(image, 2, 2);
  const BasicRasterDataset::Description& about = looks->view.Dataset()->About();
  EXPECT_TRUE(MovesPixels(about.transform));
  EXPECT_EQ(about.native.columns, 2);
  EXPECT_EQ(about.native.rows, 1);
  // Two windows of two columns, starting at -0.5, end at 3.5. The transform takes this to 5 + 35 =
  // 40 on the map, and the lower edge of -1.5 to 30 - 30 = 0.
  EXPECT_EQ(about.native.extent.xmax, 3.5);
  EXPECT_NEAR(about.extent.xmax, 40, 1e-9);
  EXPECT_NEAR(about.extent.ymin, 0, 1e-9);
  // Without the transform, and with the native grid, the read returns the means themselves: (1 + 2
  // + 3 + 4) / 4 and (3 + 4 + 7 + 8) / 4.
  looks->view.transform = nullptr;
  looks->view.grid = about.native;
  ExpectValues(Read(looks), {2.5, 5.5});
}

TEST(ComplexMultilookTest, IntegersAreRoundedInATypeWithRoomForNoData) {
  const std::pair<rstPixelType, rstPixelType> types[] = {{rstU8, rstS16},  {rstS8, rstS16},  {rstU16, rstS32},
                                                         {rstS16, rstS16}, {rstU32, rstF32}, {rstF64, rstF64}};
  for (const auto& [input, output] : types) {
    const auto looks = Multilook(MakeRaster({.columns = 2, .rows = 1, .type = input, .bands = {{2, 3}}}), 1, 2);
    EXPECT_EQ(looks->view.pixelType, output);
    // The mean of 2 and 3 is 2.5, which integer outputs round up to 3.
    ExpectValues(Read(looks), {IsInteger(output) ? 3 : 2.5});
  }
  // Halves are rounded upwards for negative numbers too, so -2.5 becomes -2. A mean of exactly
  // -9999 would read as missing and is moved to -9998.
  const auto negative = MakeRaster({.columns = 4, .rows = 1, .type = rstS16, .bands = {{-2, -3, -9999, -9999}}});
  ExpectValues(Read(Multilook(negative, 1, 2)), {-2, -9998});  // a mean is never the NoData value
}

// Returns the same pixels as classes, with a table of three classes.
ComPtr<Raster> Classes(const ComPtr<Raster>& pixels) {
  const auto arguments = CreateArguments("TableFunction", {{u"Raster", ValueOf(pixels)}});
  const auto table = ParseJSONObject(
      uR"({"Values": [2, 10, 30], "ClassNames": ["a", "b", "c"],
                                            "RGBAColors": [0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0]})");
  EXPECT_EQ(arguments.Query<IRasterFunctionArguments2>()->FromJSON(table, /*mapper=*/nullptr), S_OK);
  ComPtr<BasicRasterDataset> dataset;
  EXPECT_EQ(MakeFunctionDataset(CreateFunction("TableFunction"), arguments, dataset), S_OK) << ToUtf8(ErrorText());
  return dataset->FullRaster();
}

// The first window has 30 twice. In the second, each value occurs once and 2 is the lowest; 250
// has no entry in the table. The last window keeps its class with one valid pixel of three, so the
// rule of half the pixels does not apply to classes.
TEST(ComplexMultilookTest, TheMostFrequentClassWins) {
  const auto classes = Classes(
      MakeRaster({.columns = 9, .rows = 1, .type = rstU8, .bands = {{30, 10, 30, 2, 10, 250, hole, hole, 10}}}));
  const auto looks = Multilook(classes, 1, 3);
  ExpectConsistentReads(looks);
  EXPECT_EQ(looks->view.pixelType, rstU8);
  EXPECT_EQ(To<String>(looks->Property(c_name_DataType)), c_value_Thematic);
  ExpectValues(Read(looks), {30, 2, 10});  // the lowest of equally frequent classes
}

TEST(ComplexMultilookTest, RefusesWindowsThatDoNotFit) {
  const auto image = MakeRaster({.columns = 3, .rows = 2, .bands = {Values(6, 1)}});
  const auto refused = [&](const char16_t* factor, std::int32_t value) {
    ExpectRefusal(multilook, {{u"Raster", ValueOf(image)}, {factor, value}}, E_INVALIDARG, factor);
  };
  // The image has two rows and three columns, so each factor is one more than fits. Zero is
  // refused as well.
  refused(u"AzimuthFactor", 3);
  refused(u"RangeFactor", 4);
  refused(u"RangeFactor", 0);
}

}  // namespace
}  // namespace tovi::test
