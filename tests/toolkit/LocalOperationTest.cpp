#include "platform/toolkit/algebra/LocalOperationFunctionArguments.h"
#include "tests/Support.h"

namespace tovi::test {
namespace localOperation {

ComPtr<IArray> ListOf(std::initializer_list<Variant> values) {
  const auto list = MakeObjectArray();
  for (const Variant& value : values) list->Add(AsObject(value));
  return list;
}

ComPtr<Raster> Compute(toviLocalOperation operation, std::initializer_list<Variant> operands) {
  return Apply("LocalOperationFunction",
               {{u"Rasters", Variant(ListOf(operands))}, {u"Operation", Variant(std::int32_t{operation})}});
}

Variant Row(rstPixelType type, std::vector<Values> bands) {
  const auto columns = static_cast<std::int32_t>(bands.front().size());
  return ValueOf(MakeRaster({.columns = columns, .rows = 1, .type = type, .bands = std::move(bands)}));
}

struct Case {
  toviLocalOperation operation;
  std::vector<Variant> operands;
  rstPixelType type;
  Values expected;
};

// Values and types that tests with random expressions rarely produce.
TEST(LocalOperationTest, ComputesExtremeValuesAndTypes) {
  const double nan = std::numeric_limits<double>::quiet_NaN(), infinity = std::numeric_limits<double>::infinity();
  const Case cases[] = {
      {toviLocalLess, {Row(rstF64, {{1, nan, infinity, hole}}), Variant(2.0)}, rstU8, {1, hole, 0, hole}},
      // Constants are rounded to single precision if the raster is F32. Otherwise, 0.1 would be smaller than its pixel.
      {toviLocalGreater, {Row(rstF32, {{0.1, 0.2, hole}}), Variant(0.1)}, rstU8, {0, 1, hole}},
      {toviLocalLess, {Variant(0.7), Row(rstF32, {{0.7, 0.8}})}, rstU8, {0, 1}},
      {toviLocalEqual, {Row(rstF32, {{-99.99, -99.98}}), Variant(-99.99)}, rstU8, {1, 0}},
      {toviLocalEqual, {Row(rstF64, {{0.1, 0.1F}}), Variant(0.1)}, rstU8, {1, 0}},
      {toviLocalLess, {Row(rstU8, {{0, 1}}), Variant(0.5)}, rstU8, {1, 0}},
      {toviLocalIsNull, {Row(rstF64, {{1, nan, infinity, hole}})}, rstU8, {0, 1, 0, 1}},
      {toviLocalFloat, {Row(rstF64, {{1, nan, infinity, hole}})}, rstF64, {1, hole, hole, hole}},
      {toviLocalExp,
       {Row(rstU8, {{0, 89, 255}})},
       rstF64,
       {1, 4.4896128191743455e38, 5.5602316477276757e110}},  // the largest F32: 3.4e38
      {toviLocalInteger, {Row(rstF64, {{-2.9, 2.9, 3e9}})}, rstS32, {-2, 2, hole}},
      {toviLocalInteger, {Row(rstU32, {{3e9}})}, rstU32, {3e9}},
      {toviLocalAbs, {Row(rstS8, {{-128, 5}})}, rstS16, {128, 5}},
      {toviLocalAbs, {Row(rstU8, {{255}})}, rstU8, {255}},
      {toviLocalNegate, {Row(rstU32, {{4294967295.0}})}, rstF64, {-4294967295.0}},
      {toviLocalSquare, {Row(rstU16, {{65535}})}, rstU32, {4294836225.0}},
      {toviLocalRemainder, {Row(rstS8, {{-7, 7, 7}}), Row(rstS8, {{3, -3, 0}})}, rstS8, {-1, 1, hole}},
      {toviLocalLargest, {Row(rstU16, {{65535, 1}}), Row(rstS16, {{-5, hole}}), Variant(7)}, rstS32, {65535, hole}},
      {toviLocalSetNull, {Row(rstF32, {{0, 0.5, hole}}), Row(rstU8, {{1, 2, 3}})}, rstU8, {1, hole, hole}},
      {toviLocalConditional,
       {Row(rstF32, {{0, 1, 0, hole}}), Row(rstU8, {{hole, 2, 3, 4}}), Variant(-1)},
       rstS16,
       {-1, 2, -1, hole}},
      {toviLocalPick,
       {Row(rstF32, {{1, 2.9, 0, 3, hole}}), Row(rstU8, {{1, hole, 1, 1, 1}}), Row(rstU8, {{hole, 2, 2, 2, 2}})},
       rstU8,
       {1, 2, hole, hole, hole}},
      {toviLocalACosH, {Row(rstF64, {{1, 0.9}})}, rstF64, {0, hole}},
      {toviLocalATanH, {Row(rstF64, {{0, 1}})}, rstF64, {0, hole}},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.operation);
    const auto list = MakeObjectArray();
    for (const Variant& operand : c.operands) list->Add(AsObject(operand));
    const auto output = Apply("LocalOperationFunction",
                              {{u"Rasters", Variant(list)}, {u"Operation", Variant(std::int32_t{c.operation})}});
    EXPECT_EQ(output->view.pixelType, c.type);
    const double largest = std::abs(c.expected.front().value_or(0));
    ExpectValues(Read(output), c.expected, c.operation == toviLocalExp ? 1e97 : largest * 1e-7);
  }
}

// The output has as many bands as the raster with the fewest, but a condition with one band applies to all bands.
TEST(LocalOperationTest, MatchesBands) {
  const Variant one = Row(rstU8, {{0, 1}}), two = Row(rstU8, {{1, 2}, {3, 4}}),
                three = Row(rstU8, {{5, 6}, {7, 8}, {9, 9}});
  const auto smallest = Compute(toviLocalSmallest, {three, two});
  ASSERT_EQ(smallest->BandCount(), 2);
  ExpectValues(Read(smallest, 1), {3, 4});
  const auto chosen = Compute(toviLocalConditional, {one, three, two});
  ASSERT_EQ(chosen->BandCount(), 2);
  ExpectValues(Read(chosen, 1), {3, 8});
  EXPECT_EQ(Compute(toviLocalConditional, {two, 1, 2})->BandCount(), 2);
}

TEST(LocalOperationTest, ReadsConsistently) {
  const Variant first = ValueOf(MakeRandomRasterWithHoles(3)),
                second = ValueOf(MakeRandomRasterWithHoles(3, rstU8, /*seed=*/2));
  const Variant one = ValueOf(MakeRandomRasterWithHoles(1, rstU8, /*seed=*/3));
  ExpectConsistentReads(Compute(toviLocalSquareRoot, {first}));
  ExpectConsistentReads(Compute(toviLocalLargest, {first, second, 50}));
  ExpectConsistentReads(Compute(toviLocalIsNull, {first}));
  ExpectConsistentReads(Compute(toviLocalConditional, {one, first, second}));
  ExpectConsistentReads(Compute(toviLocalPick, {one, first, second}));
}

TEST(LocalOperationTest, RefusesWrongArguments) {
  const Variant raster = Row(rstU8, {{1}});
  const auto refusal = [&](std::int32_t operation, std::initializer_list<Variant> operands) {
    ComPtr<BasicRasterDataset> output;
    ClearErrors();
    EXPECT_EQ(
        Bind("LocalOperationFunction", {{u"Rasters", Variant(ListOf(operands))}, {u"Operation", operation}}, output),
        E_INVALIDARG);
    return ToUtf8(ErrorText());
  };
  EXPECT_NE(refusal(5, {raster}).find("Operation"), std::string::npos);  // no operation has this number
  EXPECT_NE(refusal(toviLocalSquareRoot, {raster, raster}).find("1 operands, not 2"), std::string::npos);
  EXPECT_NE(refusal(toviLocalConditional, {raster, raster}).find("Rasters"), std::string::npos);
  EXPECT_NE(refusal(toviLocalSquareRoot, {u"/missing.tif"}).find("Rasters"), std::string::npos);
}

}  // namespace localOperation
}  // namespace tovi::test
