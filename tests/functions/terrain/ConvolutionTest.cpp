#include "platform/toolkit/kernels/KernelFilter.h"
#include "tests/functions/display/OneRow.h"

namespace tovi::test {
namespace {

ComPtr<Raster> Convolve(const ComPtr<Raster>& raster, const Named& more) {
  Named arguments{{u"Raster", ValueOf(raster)}};
  arguments.insert(arguments.end(), more.begin(), more.end());
  return Apply("ConvolutionFunction", arguments);
}

ComPtr<Raster> Square(const Values& pixels, rstPixelType type = rstF64) {
  const auto size = static_cast<std::int32_t>(std::lround(std::sqrt(pixels.size())));
  return MakeRaster({.columns = size, .rows = size, .type = type, .bands = {pixels}});
}

// Applies each kernel to the centre of a picture that shows its purpose.
TEST(ConvolutionTest, KernelsDetectTheirPatterns) {
  Values east, south, falling, rising, dot;
  for (int row = 0; row < 5; ++row)
    for (int column = 0; column < 5; ++column) {
      east.push_back(column);
      south.push_back(row);
      falling.push_back(row == column);
      rising.push_back(row + column == 4);
      dot.push_back(row == 2 && column == 2 ? 6400 : 0);
    }
  struct Case {
    const Values& picture;
    std::int32_t firstType;
    std::vector<double> sums;  // at the centre, for this type and the next ones
  };
  const Case cases[] = {
      {east, toviKernelGradientEast, {6, 4, 0, -4, -6, -4, 0, 4, 0, 0, 0, 0, 0, 2, 2, 0, 8, 0, 2, 2, 2}},
      {south, toviKernelGradientEast, {0, 4, 6, 4, 0, -4, -6, -4, 0, 0, 0, 0, 0, 2, 2, 0, 0, 8, 2, 2, 2}},
      {rising, toviKernelLineHorizontal, {0, 0, 6, 0}},
      {falling, toviKernelLineHorizontal, {0, 0, 0, 6}},
      {dot, toviKernelLaplacian4, {4 * 6400, 6400 / 9.0, 256, 8 * 6400, 0, 0, 900, 5 * 6400, 9 * 6400}},
  };
  for (const Case& c : cases)
    for (std::size_t i = 0; i < c.sums.size(); ++i) {
      const auto type = c.firstType + static_cast<std::int32_t>(i);
      EXPECT_NEAR(Read(Convolve(Square(c.picture), {{u"Type", type}}))[12].value(), c.sums[i], 1e-9) << type;
    }
}

constexpr std::int32_t ownKernel = toviKernelOwn;
const Named shift{
    {u"Type", ownKernel}, {u"Columns", 2}, {u"Rows", 1}, {u"Kernel", MakeDoubleArray(std::vector{0.0, 1.0})}};

TEST(ConvolutionTest, AKernelWithoutATypeIsUsed) {
  Named untyped(shift.begin() + 1, shift.end());
  ExpectValues(Read(Convolve(Square({1, 2, 3, 4}), untyped)), {2, 2, 4, 4});
  untyped.emplace_back(u"Type", toviKernelNone);
  ExpectValues(Read(Convolve(Square({1, 2, 3, 4}), untyped)), {1, 2, 3, 4});
}

TEST(ConvolutionTest, MissingNeighboursCountAsTheCentre) {
  const auto raster = Square({1, 2, 3, 4, hole, 6, 7, 8, 9});
  ExpectValues(Read(Convolve(raster, shift)), {2, 3, 3, 4, hole, 6, 8, 9, 9});
}

TEST(ConvolutionTest, EdgesAreMirroredAlsoWhenAPartIsRead) {
  const Named two{{u"Type", ownKernel},
                  {u"Columns", 5},
                  {u"Rows", 1},
                  {u"Kernel", MakeDoubleArray(std::vector{1.0, 0.0, 0.0, 0.0, 10.0})},
                  {u"MirrorEdges", true}};
  const auto raster = MakeRaster({.columns = 4, .rows = 1, .bands = {{1, 2, 3, 4}}});
  const auto mirrored = Convolve(raster, two);
  const Values whole{32, 41, 41, 32};  // (2 1) 1 2 3 4 (4 3)
  ExpectValues(Read(mirrored), whole);
  ExpectValues(Read(mirrored, 0, /*blockSize=*/1), whole);
  const auto part = mirrored->Copy();
  part->view.grid = {{1, -1, 3, 0}, 2, 1, nullptr};
  ExpectValues(Read(part), {41, 41});
}

TEST(ConvolutionTest, ReadsConsistently) {
  for (const std::int32_t type : {toviKernelGradientEast, toviKernelLaplacian4, toviKernelMean5x5, toviKernelSharpen})
    for (const bool mirror : {false, true}) {
      SCOPED_TRACE(type);
      ExpectConsistentReads(Convolve(MakeRandomRasterWithHoles(2), {{u"Type", type}, {u"MirrorEdges", mirror}}));
    }
}

TEST(ConvolutionTest, ASumIsNeverNoData) {
  const auto raster = Square({9, 9, 9, 9, 1, 9, 9, 9, 9}, rstU8);
  raster->view.noData = Variant(0);
  EXPECT_EQ(Read(Convolve(raster, {}))[4], 0);  // the default kernel sharpens: 5 · 1 - 4 · 9, clamped
}

TEST(ConvolutionTest, RefusesInvalidKernels) {
  const auto raster = Square({1});
  const auto kernel = [](std::int32_t columns, std::int32_t rows, std::size_t weights) {
    return Named{{u"Type", ownKernel},
                 {u"Columns", columns},
                 {u"Rows", rows},
                 {u"Kernel", MakeDoubleArray(std::vector<double>(weights, 1))}};
  };
  ComPtr<BasicRasterDataset> dataset;
  for (Named arguments : {kernel(5, 5, 9), kernel(-3, -3, 9), kernel(0, 0, 0), kernel(9, 1'000'000, 9)}) {
    arguments.emplace_back(u"Raster", ValueOf(raster));
    EXPECT_EQ(Bind("ConvolutionFunction", arguments, dataset), E_INVALIDARG);
    EXPECT_NE(ErrorText().find(u"Kernel"), String::npos);
  }
  EXPECT_NE(ErrorText().find(u"9 weights need Columns=3 Rows=3."), String::npos);
  constexpr std::int32_t unknownKernel = toviKernelSharpenMore + 1;
  EXPECT_EQ(Bind("ConvolutionFunction", {{u"Raster", ValueOf(raster)}, {u"Type", unknownKernel}}, dataset),
            E_INVALIDARG);
}

TEST(ConvolutionTest, WarnsOfEdgesThatExceedTheType) {
  const auto warnings = [](rstPixelType type, std::int32_t kernel, rstPixelType asked = rstUnknown) {
    return one_row::WarningsOf("ConvolutionFunction",
                               {{u"Raster", ValueOf(MakeRandomRasterWithHoles(1, type))}, {u"Type", kernel}}, asked);
  };
  EXPECT_NE(warnings(rstU8, toviKernelSobelEast).find("below 0 and above 255"), std::string::npos);
  EXPECT_EQ(warnings(rstU8, toviKernelSobelEast, rstS16), "");
  EXPECT_EQ(warnings(rstF32, toviKernelSobelEast), "");
  EXPECT_EQ(warnings(rstU8, toviKernelBinomial5x5), "");
  EXPECT_NE(warnings(rstU8, toviKernelSharpen).find("below 0 and above 255"), std::string::npos);
}

TEST(ConvolutionTest, IsInactiveWithoutAKernel) {
  const auto raster = Square({1, 2, 3, 4});
  for (const std::int32_t type : {toviKernelSharpen, toviKernelNone}) {
    const auto function = CreateFunction("ConvolutionFunction");
    const auto arguments = CreateArguments("ConvolutionFunction", {{u"Raster", ValueOf(raster)}, {u"Type", type}});
    ASSERT_EQ(function->Bind(arguments), S_OK);
    VARIANT_BOOL isActive = VARIANT_FALSE;
    EXPECT_EQ(function.Query<IRasterFunction2>()->get_IsActive(&isActive), S_OK);
    EXPECT_EQ(isActive, ToVariantBool(type == toviKernelSharpen));
  }
  // In JSON, Type is called ConvolutionType.
  ExpectValues(Read(Convolve(raster, {{u"ConvolutionType", toviKernelNone}})), {1, 2, 3, 4});
}

}  // namespace
}  // namespace tovi::test
