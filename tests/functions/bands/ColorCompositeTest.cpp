#include "tests/functions/bands/Bands.h"

namespace tovi::test {
namespace {

constexpr char composite[] = "CreateColorCompositeFunction";

Named Channels(const char16_t* red, const char16_t* green, const char16_t* blue, Variant method = {}) {
  return {{u"BandIndexesR", red}, {u"BandIndexesG", green}, {u"BandIndexesB", blue}, {u"Method", std::move(method)}};
}

TEST(ColorCompositeTest, StacksThreeExpressions) {
  const auto input = RowOfBands(rstU8, {{8, 8}, {2, hole}});
  const auto output = Apply(composite, With(input, Channels(u"B1", u"B2 - B1", u"B2 / B1")));
  EXPECT_EQ(output->view.pixelType, rstF32);
  ASSERT_EQ(output->BandCount(), 3);
  ExpectValues(Read(output, 0), {8, 8});
  ExpectValues(Read(output, 1), {-6, hole});
  ExpectValues(Read(output, 2), {0.25, hole});
  ExpectConsistentReads(Apply(composite, With(MakeRandomRasterWithHoles(2), Channels(u"B1", u"B2 - B1", u"B2 * B1"))));
  ExpectRefusal(composite, With(input, Channels(u"B1", u"B1 +", u"B1")), E_INVALIDARG, "BandIndexesG");

  input->view.pixelType = rstComplexF32;
  ExpectRefusal(composite, With(input, Channels(u"B1", u"B1", u"B1")), E_COMPLEX_REFUSED, "Raster");
}

// With Method 0, "B4" is the band with this name, else the fourth band. By default, and with Method 1, it is always the
// fourth band.
TEST(ColorCompositeTest, ReplacesWholeNamesInOnePass) {
  const auto input = Described(RowOfBands(rstU8, {{12}, {3}, {5}, {7}, {2}, {1}}),
                               {{c_name_BandName, {u"B4", u"B1", u"Grün", u"Grün 2", u"B11", u"1"}}});
  const auto output = Apply(composite, With(input, Channels(u"B4/B1", u"Grün 2-Grün", u"B11*11+B3", 0)));
  ExpectValues(SpectrumOf(output), {4, 2, 27});
  ExpectValues(SpectrumOf(Apply(composite, With(input, Channels(u"B4", u"B1", u"B2", 1)))), {7, 12, 3});
  ExpectValues(SpectrumOf(Apply(composite, With(input, Channels(u"B4", u"B1", u"2")))), {7, 12, 3});
  ExpectValues(SpectrumOf(Apply(composite, With(input, Channels(u"4", u"1", u"2")))), {7, 12, 3});
}

TEST(ColorCompositeTest, RadarOutputsHaveMinus9999AsNoData) {
  const auto input = Described(NumberedBands(2), {}, {{c_name_SensorName, u"Sentinel-1A"}, {u"BAND_COUNT", 2}});
  const auto output = Apply(composite, With(input, Channels(u"B1", u"B2", u"B2")));
  EXPECT_EQ(To<double>(output->view.noData), -9999);
  EXPECT_TRUE(IsEmpty(output->Property(u"BAND_COUNT")));
}

}  // namespace
}  // namespace tovi::test
