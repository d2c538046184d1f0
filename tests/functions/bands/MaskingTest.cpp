// Functions that turn pixels into NoData, and do not change the others.
#include "platform/host/documents/JsonConverter.h"
#include "platform/names/Names.h"
#include "tests/functions/bands/Bands.h"
#include "tests/functions/display/OneRow.h"

namespace tovi::test {
namespace masking {

constexpr double nan = std::numeric_limits<double>::quiet_NaN();
constexpr char mask[] = "MaskFunction", excluded[] = "ExcludedAreaFunction";

using Argument = std::pair<const char16_t*, Variant>;
Argument NoData(std::initializer_list<String> texts) { return {u"NoDataValues", Texts(texts)}; }
// The ends come in pairs of lowest and highest value. With several bands, the first pair belongs
// to the first band and so on; a single band takes all pairs.
Argument Ranges(const std::vector<double>& ends) { return {u"IncludedRanges", Doubles(ends)}; }

struct Case {
  const char* what;
  rstPixelType type;
  std::vector<Values> bands;
  Named arguments;
  // for each band, "+" for each valid pixel; the last text also applies to all further bands
  std::vector<std::string> kept;
};

// Takes the expected values from the input itself and only puts holes where `kept` has no "+", so
// a function that changes a valid pixel fails too. From the case, only the number of bands is used
// here, not the pixel values: the caller has to pass an input that fits. A text in `kept` that is
// shorter than the row throws in at().
void ExpectKept(const char* function, const ComPtr<Raster>& input, const Case& c) {
  SCOPED_TRACE(c.what);
  const auto output = Apply(function, With(input, c.arguments));
  ExpectConsistentReads(output);
  for (std::size_t band = 0; band < c.bands.size(); ++band) {
    Values expected = Read(input, static_cast<std::int32_t>(band));
    for (std::size_t i = 0; i < expected.size(); ++i)
      if (c.kept[std::min(band, c.kept.size() - 1)].at(i) != '+') expected[i] = hole;
    ExpectValues(Read(output, static_cast<std::int32_t>(band)), expected);
  }
}

// By default, a pixel is dropped from all bands as soon as one tested band rejects it, and with
// NoDataInterpretation 1 only if all of them do. A band without a test has no say.
TEST(MaskTest, CombinesTheDecisionsOfBands) {
  const Argument all{u"NoDataInterpretation", 1}, invert{u"Invert", true};
  // With "0" as NoData, the second pixel has 0 and 5: it is dropped if any band decides, and kept
  // if all must agree. The fifth pixel has a hole in the first band. The hole counts as a
  // rejection if that band is tested, and is ignored if its text is empty or its range is
  // reversed.
  const std::vector<Values> two{{0, 0, 5, 5, hole}, {0, 5, 0, 5, 5}};
  // Texts are compared in the precision of the pixels. In a raster of single precision, 2.9 is
  // stored as about 2.9000001, so the text must be rounded in the same way to match. For integers
  // nothing is rounded: 2.9 matches neither 2 nor 3.
  const Case cases[] = {
      {"nothing to test", rstU8, two, {invert}, {"+++++"}},
      {"ranges in the wrong order", rstU8, two, {Ranges({9, 1}), invert}, {"+++++"}},
      {"inclusive ends", rstF32, {{9, 10, 20, 21, nan}}, {Ranges({10, 20})}, {"-++-+"}},
      {"the older name", rstU8, {{9, 10}}, {{u"IncludeRanges", Doubles({10, 20})}}, {"-+"}},
      {"any band", rstU8, two, {NoData({u"0"})}, {"---+-"}},
      {"all bands", rstU8, two, {NoData({u"0"}), all}, {"-++++"}},
      {"a band without a test", rstU8, two, {NoData({u"", u"0"})}, {"-+-++"}},
      {"a range for the second band", rstU8, two, {Ranges({1, 0, 1, 9})}, {"-+-++"}},
      {"the last text is for all further bands",
       rstU8,
       {{1, 0, 0}, {0, 2, 1}, {0, 1, 2}},
       {NoData({u"7", u"2"})},
       {"+--"}},
      {"inverted, and holes stay", rstU8, {{1, 5, hole}}, {Ranges({2, 9}), invert}, {"+--"}},
      {"fractions match no integer", rstS16, {{2, 3, -2, 255}}, {NoData({u" 2.9  -2.5 255"})}, {"+++-"}},
      {"decimals of single precision", rstF32, {{0.1, 0.6, 0.7, 0.8}}, {Ranges({0.6, 0.7})}, {"-++-"}},
      {"single precision", rstF32, {{2, 2.9, -3.4028234663852886e38}}, {NoData({u"2.9 -3.4028235e38 NaN"})}, {"+--"}},
      // As bytes, they would become 241 and 0.
      {"numbers outside the pixel type", rstU8, {{241, 0}}, {NoData({u"-9999 256"})}, {"++"}},
      {"all texts of a single band", rstU8, {{1, 2, 5}}, {NoData({u"2", u"1,7"})}, {"--+"}},
      {"all ranges of a single band", rstU8, {{1, 2, 5, 8, 9}}, {Ranges({1, 2, 8, 8})}, {"++-+-"}},
      {"numbers instead of texts, one for each band", rstU8, two, {{u"NoDataValues", Longs({7, 0})}}, {"-+-+-"}},
  };
  for (const Case& c : cases) ExpectKept(mask, RowOfBands(c.type, c.bands), c);
  ExpectRefusal(mask, With(NumberedBands(1), {NoData({u"none"})}), E_INVALIDARG, "NoDataValues");
  // There may be fewer texts than bands, but not more, except for a single band. The same holds
  // for the pairs of ranges below.
  ExpectRefusal(mask, With(NumberedBands(2), {NoData({u"1", u"2", u"3"})}), E_INVALIDARG, "NoDataValues");
  ExpectRefusal(mask, With(NumberedBands(2), {Ranges({0, 1, 0, 2, 0, 3})}), E_INVALIDARG, "IncludedRanges");
  // Ranges are also refused if the last one lacks its upper end, or if their ends are texts.
  const Variant texts(MakeStringArray(std::vector<String>{u"low", u"high"}));
  for (const Argument& none : {Ranges({10, 20, 99}), Argument{u"IncludedRanges", texts}})
    ExpectRefusal(mask, With(NumberedBands(1), {none}), E_INVALIDARG, "IncludedRanges");
}

// As a byte, 300 cannot be kept: it becomes 255 if clipped, or 44 if its upper bits are cut off.
// Since 255 is on the list, a comparison after clipping would drop nearly all pixels. The row has
// 5001 pixels, of which only the two of -9999 are dropped, so 4999 stay.
TEST(MaskTest, ComparesValuesBeforeTheirConversionAndSetsNoDataPixelsToZero) {
  Values values(5000, 300);  // long enough for several runs, the last of which ends inside a byte
  values.push_back(44);
  values[2049] = values[4999] = -9999;
  const auto output = Apply(mask, With(RowOfBands(rstS16, {values}), {NoData({u"-9999 255"})}));
  const auto bytes = ReadAs(output, rstU8);
  EXPECT_EQ(bytes->Mask(0).CountValidBits(), 4999);
  EXPECT_FALSE(bytes->Mask(0).IsValid(2049) || bytes->Mask(0).IsValid(4999));
  // The number under a dropped pixel is 0 and no longer -9999.
  EXPECT_EQ(ReadAs(output, rstS16)->Pixels<std::int16_t>(0)[2049], 0);
}

// Depths of 1 to 30 cm in a file with a scale to metres. Products that users know in centimetres stay in centimetres.
TEST(MaskTest, ComparesUnpackedValues) {
  // Unpacked, the depths are 0.01, 0.05 and 0.3. The range drops the last and the NoData value the
  // first. With IsReadAsStored, the same limits must be given as 5 and 1.
  const auto depths = RowOfBands(rstU8, {{1, 5, 30}});
  const BandProperties scale{{c_name_ValueScale, {0.01}}};
  BandProperties known = scale;
  known.push_back({c_name_IsReadAsStored, {1}});
  ExpectValues(Read(Apply(mask, With(Described(depths, scale), {Ranges({0, 0.05}), NoData({u"0.01"})}))),
               {hole, 0.05, hole}, 1e-7);
  ExpectValues(Read(Apply(mask, With(Described(depths, known), {Ranges({0, 5}), NoData({u"1"})}))), {hole, 5, hole});
}

// An empty text stands for a band without a test. If it got lost, "0 1" would move from the second
// band to the first. Both forms of JSON are read, a plain list and an object with a "value", and
// the list must also survive being written and read again.
TEST(MaskTest, JsonListsKeepEmptyTexts) {
  const std::vector<String> expected{u"", u"0 1"};
  for (const char16_t* text : {uR"({"NoDataValues": ["", "0 1"]})", uR"({"NoDataValues": {"value": ["", "0 1"]}})"}) {
    const auto arguments = CreateArguments(mask, {}).Query<BasicFunctionArguments>();
    ASSERT_EQ(arguments->FromJSON(ParseJSONObject(text), nullptr), S_OK);
    EXPECT_EQ(TextsOf(arguments->Value(u"NoDataValues")), expected);
    ComPtr<IUnknown> json, read;
    ASSERT_EQ(ObjectToJSON(arguments->Identity(), json), S_OK);
    ASSERT_EQ(ObjectFromJSON(json, nullptr, read), S_OK);
    EXPECT_EQ(TextsOf(read.Query<BasicFunctionArguments>()->Value(u"NoDataValues")), expected);
  }
}

TEST(ExcludedAreaTest, DropsBrightDarkAndColouredPixels) {
  // Red, green, blue, cyan, magenta and yellow, each exceeding the other colours by 120; then a red that exceeds them
  // by 72, the limit for 200.
  const std::vector<Values> colours{
      {220, 100, 100, 100, 220, 220, 172}, {100, 220, 100, 220, 100, 220, 100}, {100, 100, 220, 220, 220, 100, 100}};
  // In the test of brightness, 9, 9 and 11 are dropped but 10, 10 and 10 are kept, so a pixel at
  // the black limit stays. The hole in the fourth band does not drop its pixel either, as only the
  // first three bands matter.
  const std::vector<Values> greys{{250, 200, 9, 10}, {250, 210, 9, 10}, {250, 220, 11, 10}, {1, 1, 1, hole}};
  // A colour must exceed the mean of the others by more than the threshold minus half the range:
  // 200 - 128 = 72, so the last red, 172 over 100, stays. For 200.5 the limit is 72.5. With
  // integers, the mean of 100 and 101 becomes 100, and 173 exceeds it by 73; with floats, it
  // exceeds 100.5 by just 72.5 and stays. With 12 bits, white begins at 240 · 4095 / 255 = 3854.1.
  const Case cases[] = {
      {"no thresholds", rstU8, colours, {}, {"+++++++"}},
      {"red", rstU8, colours, {{u"RedThreshold", 200}}, {"-++++++"}},
      {"green", rstU8, colours, {{u"GreenThreshold", 200}}, {"+-+++++"}},
      {"blue", rstU8, colours, {{u"BlueThreshold", 200}}, {"++-++++"}},
      {"cyan", rstU8, colours, {{u"CyanThreshold", 200}}, {"+++-+++"}},
      {"magenta", rstU8, colours, {{u"MagitaThreshold", 200}}, {"++++-++"}},
      {"yellow", rstU8, colours, {{u"YellowThreshold", 200}}, {"+++++-+"}},
      {"brightness", rstU8, greys, {{u"WhiteThreshold", 240}, {u"BlackThreshold", 10}}, {"-+-+"}},
      {"the mean of two integers is truncated", rstU8, {{173}, {100}, {101}}, {{u"RedThreshold", 200.5}}, {"-"}},
      {"the mean of two floats is not", rstF32, {{173, nan}, {100, 1}, {101, 1}}, {{u"RedThreshold", 200.5}}, {"+-"}},
      {"two bands", rstU8, {{220, 150}, {100, 100}}, {{u"RedThreshold", 200}}, {"-+"}},
      {"one band of 12 bits", rstU16, {{3854, 3855}}, {{u"WhiteThreshold", 240}, {u"PixelBitDepth", 12}}, {"+-"}},
      // 200 · 4095 / 255 - 2048 = 1163.8
      {"colours of 12 bits", rstU16, {{1163, 1164}, {0, 0}}, {{u"RedThreshold", 200}, {u"PixelBitDepth", 12}}, {"+-"}},
      {"a colour needs its bands", rstU8, {{1, 1}, {hole, 1}, {1, 1}}, {}, {"-+"}},
  };
  for (const Case& c : cases) ExpectKept(excluded, RowOfBands(c.type, c.bands), c);
  ExpectRefusal(excluded, With(NumberedBands(3), {{u"PixelBitDepth", 0}}), E_INVALIDARG, "PixelBitDepth");
}

// Unlike the thresholds of colours, the limits of histograms apply to each band alone, so one band
// can keep a pixel that the other one drops.
TEST(ExcludedAreaTest, CutsTheTailsOfHistograms) {
  const Values values{-1, 9, 10, 30, 31, 255, 256};
  // Unlike pixels in memory, this can store a histogram.
  const auto input = Described(RowOfBands(rstS16, {values, values}), /*ofBands=*/{});
  // The first band has no histogram, so one is computed from its seven pixels. Its limits are their lowest and highest
  // values, or 0 if the lower percentage is 0. For the second band, of 100 counts, 5 are reached in the bin from 10 to
  // 20, and 4 from the top in the bin from 30 to 40.
  ASSERT_EQ(input->view.Dataset()->PutHistogram(1, MakeHistogram({0, 50, {4, 1, 90, 3, 2}})), S_OK);
  const auto between = [](double low, double high) {
    return Named{{u"LowHistogramThreshold", low}, {u"HighHistogramThreshold", high}, {u"WhiteThreshold", 0}};
  };
  // For the second band, the limits are the lower ends of the bins that were found, 10 and 30, and
  // both still belong to the valid values: 10 and 30 stay, 9 and 31 go. With 0 and 100 percent
  // nothing is cut, not even -1.
  const Case cases[] = {
      {"both tails", rstS16, {values, values}, between(5, 96), {"+++++++", "--++---"}},
      {"the upper tail", rstS16, {values, values}, between(0, 96), {"-++++++", "-+++---"}},
      {"none", rstS16, {values, values}, between(0, 100), {"+++++++"}},
  };
  // All cases share the input that holds the stored histogram, so it is passed instead of a row
  // made from the case.
  for (const Case& c : cases) ExpectKept(excluded, input, c);
}

}  // namespace masking
}  // namespace tovi::test
