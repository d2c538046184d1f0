#include "platform/toolkit/loops/Maps.h"

#include <numeric>

#include "platform/toolkit/loops/Neighbourhood.h"
#include "platform/toolkit/loops/TabulatedMap.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

constexpr double nan = std::numeric_limits<double>::quiet_NaN();

Input InputOf(const Picture& picture) {
  Input input;
  input.raster = MakeRaster(picture);
  return input;
}
Request WholeOf(const Input& input) { return {0, 0, nullptr, input.raster->view.grid}; }

// Returns a block with the remains of an earlier read: other values, and some invalid pixels.
ComPtr<PixelBlock> Soiled(std::int32_t width, std::int32_t height, std::int32_t bands, rstPixelType type = rstF64) {
  auto block = PixelBlock::Create(width, height, bands, type);
  for (std::int32_t band = 0; band < bands; ++band) {
    std::fill_n(block->Pixels(band), block->Count() * static_cast<std::int64_t>(block->BytesPerPixel()), 0x5A);
    std::fill_n(block->Mask(band).GetBits(), MaskBytes(block->Count()), 0x5A);
  }
  return block;
}

Values PixelsOf(const PixelBlock& block, std::int32_t band = 0) {
  Values values;
  for (std::int64_t i = 0; i < block.Count(); ++i) {
    double value = 0;
    LoadPixels(block, band, i, 1, &value);
    values.push_back(block.Mask(band).IsValid(i) ? std::optional(value) : hole);
  }
  return values;
}

TEST(Store, RulesRoundFitAndReplaceNaN) {
  using enum Store::NaN;
  const double values[] = {-1.7, -0.2, 2.5, 300.6, 1e40, nan};
  constexpr double largest = std::numeric_limits<float>::max();
  const struct {
    Store rule;
    rstPixelType type;
    Values expected;
  } cases[] = {
      {Store::RoundClamp, rstU8, {0, 0, 3, 255, 255, 0}},
      {Store::RoundClamp, rstS8, {-2, 0, 3, 127, 127, 0}},
      {Store::RoundWrap, rstU8, {254, 0, 3, 45, 0, 0}},
      {Store::RoundWrap, rstS32, {-2, 0, 3, 301, -2147483648.0, -2147483648.0}},
      {Store::RoundWrap, rstU32, {4294967294.0, 0, 3, 301, 0, 0}},
      {Store::TruncateWrap, rstS8, {-1, 0, 2, 44, 0, 0}},
      {Store::TruncateClamp, rstS8, {-1, 0, 2, 127, 127, 0}},
      {Store::HalfTruncateWrap, rstS16, {-1, 0, 3, 301, 0, 0}},
      {Store::RoundClampToType.With(High), rstU4, {0, 0, 3, 15, 15, 15}},
      {Store::RoundClampToType.With(Low), rstS16, {-2, 0, 3, 301, 32767, -32768}},
      {Store::RoundClampToType.With(Low), rstF32, {-1.7f, -0.2f, 2.5, 300.6f, largest, -largest}},
      {Store::RoundWrap.With(Zero), rstS32, {-2, 0, 3, 301, -2147483648.0, 0}},
      {Store::RoundWrap.Within({0, 100}).With(High), rstF64, {0, 0, 2.5, 100, 100, 100}},
      {Store::RoundClamp.With(Invalid), rstF64, {-1.7, -0.2, 2.5, 300.6, 1e40, hole}},
      {Store::RoundClamp.With(InvalidInInteger), rstU16, {0, 0, 3, 301, 65535, hole}},
  };
  for (const auto& c : cases) {
    const auto block = PixelBlock::Create(6, 1, 1, c.type);
    StorePixels(values, *block, 0, 0, 6, c.rule);
    EXPECT_EQ(PixelsOf(*block), c.expected) << "case " << &c - cases;
  }
  const auto floats = PixelBlock::Create(6, 1, 1, rstF32);
  StorePixels(values, *floats, 0, 0, 6, Store::RoundClampToType.With(InvalidInInteger));
  EXPECT_TRUE(std::isnan(PixelsOf(*floats)[5].value_or(0)));
}

TEST(Maps, ValuesGoBandByBandAndNeedAllOperands) {
  const Input a = InputOf({.columns = 4, .rows = 1, .type = rstU8, .bands = {{6, 6, hole, 6}, {9, hole, 9, 9}}});
  const Input b = InputOf({.columns = 4, .rows = 1, .type = rstS16, .bands = {{-3, 2, 1, 0}, {3, 3, hole, 1}}});
  const auto quotient = [](double x, double y) { return ValidIf(y != 0, x / y); };
  const auto fill = [](double x, double y) { return std::isnan(x) ? y : x; };
  for (const rstPixelType type : {rstF64, rstS16}) {  // the second is also the type of an operand
    const auto out = Soiled(4, 1, 2, type);
    ASSERT_EQ(MapValues({a, b}, WholeOf(a), *out, Store::RoundClamp, quotient), S_OK);
    EXPECT_EQ(PixelsOf(*out, 0), (Values{-2, 3, hole, hole}));
    EXPECT_EQ(PixelsOf(*out, 1), (Values{3, hole, hole, 9}));

    ASSERT_EQ(MapValues({a, FirstBandOf(b)}, WholeOf(a), *out, Store::RoundClamp, quotient), S_OK);
    EXPECT_EQ(PixelsOf(*out, 1), (Values{-3, hole, 9, hole}));

    ASSERT_EQ(MapValues({InvalidAsNaN(a), b}, WholeOf(a), *out, Store::RoundClamp, fill), S_OK);
    EXPECT_EQ(PixelsOf(*out, 1), (Values{9, 3, hole, 9}));
  }

  // In single precision, an odd number loses 1 if 2^24 is added and subtracted.
  const auto out = Soiled(4, 1, 2);
  const auto rest = [](auto x) { return x + 16777216 - 16777216; };
  ASSERT_EQ(MapValues<float>(a, WholeOf(a), *out, Store::RoundClamp, rest), S_OK);
  EXPECT_EQ(PixelsOf(*out, 1), (Values{8, hole, 8, 8}));

  EXPECT_EQ(MapValues(a, WholeOf(a), *Soiled(4, 1, 2, rstComplexF32), Store::RoundClamp, rest), E_NOTIMPL);
}

// The blocks are large enough for several threads, and their rows end inside bytes of the mask.
TEST(Maps, LargeBlocksKnowThePlaceOfEachPixel) {
  constexpr std::int32_t width = 1331, height = 253;
  const auto in = PixelBlock::Create(width, height, 2, rstU8), out = Soiled(width, height, 2, rstS32);
  for (std::int64_t i = 5000; i < 12001; ++i) in->Mask(1).SetInvalid(i);
  const Grid grid;
  const auto place = [](double, At at) {
    return ValidIf((at.column + at.row) % 7 != 0, at.band * 1000000 + at.row * 1000 + at.column);
  };
  ASSERT_EQ(MapValues(*in, {0, 0, nullptr, grid}, *out, Store::RoundClamp, place), S_OK);
  Values expected;
  for (std::int32_t row = 0; row < height; ++row)
    for (std::int32_t column = 0; column < width; ++column)
      expected.push_back((column + row) % 7 ? std::optional(1e6 + row * 1000 + column) : hole);
  std::fill(expected.begin() + 5000, expected.begin() + 12001, hole);
  EXPECT_TRUE(PixelsOf(*out, 1) == expected);
}

// Values do not change if they are read in a wider type, whether a formula is computed or looked up in a table.
TEST(Maps, ViewsOfWiderTypesHaveTheSameNumbers) {
  constexpr std::int32_t side = 600;
  Values numbers(side * side), expected;
  for (std::size_t i = 0; i < numbers.size(); ++i) numbers[i] = i % 7 ? std::optional(i % 251) : hole;
  for (const auto& number : numbers) expected.push_back(number ? std::optional(*number * 100 + 1) : hole);
  Input input = InputOf({.columns = side, .rows = side, .type = rstU8, .bands = {numbers}});
  const auto formula = [](std::int32_t, const double* in, double* out, std::int64_t count) {
    std::transform(in, in + count, out, [](double v) { return v * 100 + 1; });
  };
  for (const rstPixelType ofView : {rstU8, rstU16, rstF64})
    for (const rstPixelType type : {rstU16, rstF64}) {
      input.raster->view.pixelType = ofView;
      const auto out = Soiled(side, side, 1, type), tabulated = Soiled(side, side, 1, type);
      const auto byValue = [](double v) { return v * 100 + 1; };
      ASSERT_EQ(MapValues(input, WholeOf(input), *out, Store::RoundClamp, byValue), S_OK);
      EXPECT_TRUE(PixelsOf(*out) == expected);
      ASSERT_EQ(MapTabulated(input, WholeOf(input), *tabulated, Store::RoundClamp, formula), S_OK);
      EXPECT_TRUE(PixelsOf(*tabulated) == expected);
    }
}

TEST(Maps, BandsAreCombined) {
  const Input a = InputOf({.columns = 4, .rows = 1, .bands = {{1, 2, 3, 4}, {10, hole, 30, 40}}});
  const Input b = InputOf({.columns = 4, .rows = 1, .bands = {{1, 1, 0, -1}}});
  const auto out = Soiled(4, 1, 3);
  // Returns two numbers, so the third band of the output is invalid.
  const auto two = [](double x, double y, double z) { return ValidIf(z != 0, std::array{std::sqrt(z) * x, y - x}); };
  ASSERT_EQ(MapBands<3>({a, b}, WholeOf(a), *out, Store::RoundClamp.With(Store::NaN::Invalid), two), S_OK);
  EXPECT_EQ(PixelsOf(*out, 0), (Values{1, hole, hole, hole}));
  EXPECT_EQ(PixelsOf(*out, 1), (Values{9, hole, hole, 36}));
  EXPECT_EQ(PixelsOf(*out, 2), Values(4, hole));
  EXPECT_EQ(MapBands<3>(a, WholeOf(a), *out, Store::RoundClamp, two), E_BAND_COUNT);

  const auto sums = [](std::span<const double> bands, std::span<double> results) {
    std::partial_sum(bands.begin(), bands.end(), results.begin());
    return bands[0] != 3;
  };
  ASSERT_EQ(MapSpectra(std::vector{a, b}, WholeOf(a), *out, Store::RoundClamp, sums), S_OK);
  EXPECT_EQ(PixelsOf(*out, 0), (Values{1, hole, hole, 4}));
  EXPECT_EQ(PixelsOf(*out, 2), (Values{12, hole, hole, 43}));

  const auto pair = Soiled(4, 1, 2);  // same type and number of bands as the input
  const auto difference = [](double x, double y) { return y - x; };
  ASSERT_EQ(MapBands<2>(a, WholeOf(a), *pair, Store::RoundClamp, difference), S_OK);
  EXPECT_EQ(PixelsOf(*pair, 0), (Values{9, hole, 27, 36}));
  EXPECT_EQ(PixelsOf(*pair, 1), Values(4, hole));
  ASSERT_EQ(MapSpectra(a, WholeOf(a), *pair, Store::RoundClamp, sums), S_OK);
  EXPECT_EQ(PixelsOf(*pair, 1), (Values{11, hole, hole, 44}));
}

TEST(Maps, WindowsHaveABorderForEachAxis) {
  const Input a = InputOf({.columns = 5, .rows = 2, .bands = {{1, 2, 3, 4, 5, 10, hole, 30, 40, 50}}});
  const auto out = Soiled(5, 2, 1);
  const Store rule = Store::RoundClamp.With(Store::NaN::Invalid);
  const auto across = [](CellsAround<double> z, At) { return z(2, 0) - z(-1, 0); };
  ASSERT_EQ(MapWindows(a, WholeOf(a), *out, {2, 0}, rule, across), S_OK);
  EXPECT_EQ(PixelsOf(*out), (Values{hole, 3, 3, hole, hole, hole, hole, hole, hole, hole}));

  const auto above = [](CellsAround<double> z, At at) { return ValidIf(at.column != 3, z(0, -1)); };
  ASSERT_EQ(MapWindows(InvalidAsNaN(a), WholeOf(a), *out, {0, 1}, rule, above), S_OK);
  EXPECT_EQ(PixelsOf(*out), (Values{hole, hole, hole, hole, hole, 1, 2, 3, hole, 5}));
}

TEST(Request, KnowsWhereItsBlockLies) {
  const Grid grid{{100, 0, 200, 40}, 10, 20, nullptr};
  const WKSEnvelope box = Request{3, 5, nullptr, grid}.WithBorder(1, 2).Extent(*Soiled(4, 6, 1));
  EXPECT_EQ((std::array{box.xmin, box.ymin, box.xmax, box.ymax}), (std::array<double, 4>{120, 22, 160, 34}));
}

}  // namespace
}  // namespace tovi::test
