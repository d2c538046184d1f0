/*
 * Checks a function that fills a raster with constant values or a checkerboard. The inputs supply
 * the grid and band count, and the tests follow how the pixel type is chosen: a raster info fixes
 * it, whereas a raster only proposes it and the value may demand a wider one. The remaining tests
 * cover reading beyond the extent, the dependence of the checkerboard on blocks, and arguments
 * that are refused when binding or fail when reading.
 */
#include "functions/display/ConstantFunctionArguments.h"
#include "platform/toolkit/arguments/RasterInfoValues.h"
#include "tests/functions/display/OneRow.h"

namespace tovi::test::one_row {
namespace {

constexpr char constant[] = "ConstantFunction";

Named Like(const ComPtr<Raster>& raster, const Named& more) { return With({{u"RasterInfo", ValueOf(raster)}}, more); }

// Integers are truncated and wrap around.
TEST(Constant, IsConvertedToTheTypeOfARasterInfo) {
  // For example, 300.7 becomes 300 and then 300 - 256 = 44 in a byte, -1.5 becomes -1 and then
  // 255, and -1 becomes 2^32 - 1 in U32.
  const struct {
    rstPixelType type;
    Variant value;
    double expected;
  } cases[] = {
      {rstU8, 300.7, 44}, {rstU8, -1.5, 255}, {rstS16, 2.5, 2}, {rstU32, -1, 4294967295}, {rstF32, u"0.5", 0.5}};
  for (const auto& c : cases) {
    // A copied raster info is passed here instead of the raster, since a raster would let the type
    // widen, as in the next test.
    ComPtr<IRasterInfo3> info;
    ASSERT_EQ(CopyOfRasterInfo(ValueOf(Line(c.type, {{1, hole}})), info), S_OK);
    const auto output = Apply(constant, {{u"RasterInfo", info}, {u"Constant", c.value}});
    EXPECT_EQ(output->view.pixelType, c.type);
    ExpectConsistentReads(output);
    // The input has a hole in its second cell, but the constant fills it.
    ExpectValues(Read(output), {c.expected, c.expected});
  }
}

TEST(Constant, HasAWiderTypeIfThatOfTheRasterCannotHoldIt) {
  // A value that does not fit leads straight to F64, not to the next integer type: 300 from bytes
  // does not give U16.
  const std::tuple<rstPixelType, double, rstPixelType> cases[] = {
      {rstU8, 7, rstU8}, {rstU8, 300, rstF64}, {rstS16, 0.5, rstF64}, {rstU16, -1, rstF64}, {rstF32, 0.5, rstF32}};
  for (const auto& [type, value, expected] : cases) {
    const auto output = Apply(constant, Like(Line(type, {{1, hole}}), {{u"Constant", value}}));
    EXPECT_EQ(output->view.pixelType, expected);
    ExpectValues(Read(output), {value, value});
  }
}

TEST(Constant, TakesCellsFromARasterAndItsTypeFromTheValues) {
  const auto model =
      MakeRaster({.columns = 2, .rows = 1, .bands = {{1, 1}, {1, 1}, {1, 1}}, .left = 5, .reference = "EPSG:32633"});
  // A list of doubles gives F64 and a 16-bit integer gives S16. The list has two values for three
  // bands, so band 2 repeats the last one, 2.
  for (const auto& [value, type] : {std::pair{Numbers({1, 2}), rstF64}, {Variant(std::int16_t{2}), rstS16}}) {
    const auto arguments = CreateArguments(constant, {}).Query<IConstantFunctionArguments2>();
    ASSERT_EQ(arguments->InitializeFromRaster(model, value), S_OK);
    const auto output = Output(CreateFunction(constant), arguments);
    ExpectConsistentReads(output);
    EXPECT_EQ(output->view.pixelType, type);
    EXPECT_TRUE(IsSameSpatialReference(output->view.grid.reference, model->view.grid.reference));
    EXPECT_EQ(StatisticsOf(output, 2).mean, 2);
    // The view now begins one cell left of the model, whose left edge is 5. That cell is a hole
    // because the constant ends at the extent.
    output->view.grid.extent.xmin = 4;
    output->view.grid.columns = 3;
    ExpectValues(Read(output, 2), {hole, 2, 2});

    ComPtr<IRasterInfo> completed;
    Variant noData;
    ASSERT_EQ(arguments->get_RasterInfo(&completed), S_OK);
    completed->get_NoData(&noData);
    EXPECT_TRUE(IsEqual(noData, GetNoDataValue(type)));
  }
}

TEST(Constant, BeginsItsCheckerboardInEachBlock) {
  const auto model = MakeRaster({.columns = 40, .rows = 40, .type = rstU8, .bands = {Values(1600, 1.0)}});
  const auto output =
      Apply(constant, Like(model, {{u"Method", toviConstantCheckerboard}, {u"MinColor", 0}, {u"MaxColor", 255}}));
  ExpectConsistentReads(output, Blocks::Matter);
  const Values whole = Read(output);
  // The colour changes between cells 31 and 32 in both directions. A read in blocks of 32 starts
  // the pattern again in each block and so meets just the first colour, 255.
  ExpectValues({whole[31], whole[32], whole[32 * 40], whole[32 * 40 + 32]}, {255, 0, 0, 255});
  ExpectValues(Read(output, 0, /*blockSize=*/32), Values(1600, 255.0));
}

TEST(Constant, Refuses) {
  const auto model = Line(rstU8, {{1}});
  ExpectRefused(constant, {{u"Constant", 1}}, "RasterInfo");
  // A raster info that was created but not filled in is refused like a missing one.
  ExpectRefused(constant, {{u"Constant", 1}, {u"RasterInfo", Create<IRasterInfo>(CLSID_RasterInfo)}}, "RasterInfo");
  ExpectRefused(constant, Like(model, {}), "Constant");
  ExpectRefused(constant, Like(model, {{u"Constant", MakeArray(VT_R8, 0)}}), "Constant");
  ExpectRefused(constant, Like(model, {{u"Method", toviConstantCheckerboard}, {u"MinColor", 1}}), "MaxColor");
  // If "Constant" is missing, "Raster" takes its place.
  const auto unknownMethod = Apply(constant, Like(model, {{u"Method", 2}, {u"Raster", 1}}));
  // An unknown method passes the binding, so the error appears at the first read.
  EXPECT_EQ(unknownMethod->Read(0, 0, *PixelBlock::Create(1, 1, 1, rstU8)), E_INVALIDARG);
}

}  // namespace
}  // namespace tovi::test::one_row
