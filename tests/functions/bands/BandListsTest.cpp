// Functions with a text argument that lists bands.
#include "platform/toolkit/kernels/Wavelengths.h"
#include "tests/functions/bands/Bands.h"

namespace tovi::test {
namespace {

constexpr char label[] = "LabelBadBandsFunction", subset[] = "SubsetBandsFunction";
constexpr std::int32_t byIndex = 0, byWavelength = 1, byName = 2;

struct Case {
  const char16_t* bands;
  HRESULT refusal;  // S_OK if the text is valid
  Values chosen = {};
};

void ExpectLabels(const ComPtr<Raster>& input, std::int32_t method, std::initializer_list<Case> cases) {
  for (const Case& c : cases) {
    SCOPED_TRACE(ToUtf8(c.bands));
    const Named arguments = With(input, {{u"Method", method}, {u"Bands", c.bands}});
    if (c.refusal != S_OK) {
      ExpectRefusal(label, arguments, c.refusal, "Bands");
      continue;
    }
    const auto output = Apply(label, arguments);
    Values bad;
    for (std::int32_t band = 0; band < output->BandCount(); ++band)
      if (IsBadBand(*output, band)) bad.push_back(band);
    EXPECT_EQ(bad, c.chosen);
  }
}

void ExpectSubsets(const ComPtr<Raster>& input, const Named& settings, std::initializer_list<Case> cases) {
  for (const Case& c : cases) {
    SCOPED_TRACE(ToUtf8(c.bands));
    Named arguments = With(input, settings);
    arguments.emplace_back(u"Bands", c.bands);
    if (c.refusal != S_OK) ExpectRefusal(subset, arguments, c.refusal, "Bands");
    else EXPECT_EQ(SpectrumOf(Apply(subset, arguments)), c.chosen);
  }
}

// SubsetBands omits a missing band, or uses the one with the nearest wavelength. With MissingBandAction 1, it fails.
Named Lenient(std::int32_t method) { return {{u"Method", method}}; }
Named Strict(std::int32_t method) { return {{u"Method", method}, {u"MissingBandAction", 1}}; }

TEST(LabelBadBandsTest, FindsBandsByIndex) {
  ExpectLabels(NumberedBands(10), byIndex,
               {{u"0; 5-7", S_OK, {0, 5, 6, 7}},
                {u"7-5 -3 9.9", S_OK, {5, 6, 7, 9}},  // -3 has no effect, and 9.9 is band 9
                {u"10", E_BANDS_INDEX},
                {u"3-1e30", E_BANDS_INDEX},
                {u"-3", E_NO_BANDS_SELECTED},
                {u"", E_NO_BANDS_SELECTED},
                {u"1,2", E_BANDS_COMMA},
                {u"1-2-3", E_INVALIDARG},
                {u"red", E_INVALIDARG}});
  ExpectRefusal(label, With(NumberedBands(2), {{u"Method", byName}, {u"Bands", u"1"}}), E_BANDS_METHOD, "Method");
}

TEST(LabelBadBandsTest, FindsBandsByWavelength) {
  const auto input = Described(NumberedBands(6), {{c_name_Wavelength, {450.0, {}, u"550", {}, 750.0, 550.0}},
                                                  {c_name_WavelengthMin, {{}, {}, {}, 640.0}},
                                                  {c_name_WavelengthMax, {{}, {}, {}, 660.0}}});
  ExpectLabels(input, byWavelength,
               {{u"550.0000005", S_OK, {2}},
                {u"700-500", S_OK, {2, 3, 5}},
                {u"100-449.9999995; 750", S_OK, {0, 4}},
                {u"560", E_NO_BANDS_SELECTED},
                {u"800", E_BANDS_WAVELENGTH},
                {u"100-400", E_BANDS_WAVELENGTH},
                {u"-450", E_BANDS_MINUS}});
  ExpectLabels(NumberedBands(2), byWavelength, {{u"550", E_BANDS_NO_WAVELENGTHS}});
}

TEST(LabelBadBandsTest, KeepsPixelsAndListsTheLabel) {
  const auto input = MakeRandomRasterWithHoles(3);
  const auto function = CreateFunction(label);
  ComPtr<BasicRasterDataset> dataset;
  ASSERT_EQ(MakeFunctionDataset(function, CreateArguments(label, With(input, {{u"Bands", u"1"}})), dataset), S_OK);
  ExpectConsistentReads(dataset->FullRaster());
  ExpectValues(Read(dataset->FullRaster(), 1), Read(input, 1));
  ComPtr<IStringArray> names;
  ComPtr<IVariantArray> values;
  ASSERT_EQ(function.Query<IRasterKeyProperties>()->GetAllBandProperties(1, &names, &values), S_OK);
  EXPECT_TRUE(ValuesOf(names, values).Find(c_name_IsBadBand));
  EXPECT_EQ(function.Query<IRasterKeyProperties>()->GetAllBandProperties(3, &names, &values), E_INVALIDARG);
}

TEST(SubsetBandsTest, FindsBandsByIndex) {
  const auto input = NumberedBands(5);
  ExpectSubsets(input, Lenient(byIndex),
                {{u"3;1;1", S_OK, {1, 3}},
                 {u"4-2", S_OK, {2, 3, 4}},
                 {u"3-9 7", S_OK, {3, 4}},
                 {u"0 - 1; 3:4", S_OK, {0, 1, 3, 4}},
                 {u"1\u20132 4", S_OK, {1, 2, 4}},
                 {u"-1-3", S_OK, {0, 1, 2, 3}},  // from -1 to 3
                 {u"-1-1e30", S_OK, {0, 1, 2, 3, 4}},
                 {u"-3 -5--2 7", E_NO_BANDS_SELECTED},
                 {u"", E_NO_BANDS_GIVEN},
                 {u"1-", E_INVALIDARG}});
  ExpectSubsets(input, Strict(byIndex),
                {{u"0-4", S_OK, {0, 1, 2, 3, 4}}, {u"3-5", E_BANDS_INDEX}, {u"-1", E_BANDS_INDEX}});
  constexpr std::int32_t unknownMethod = 3;
  ExpectSubsets(input, Lenient(unknownMethod), {{u"1,2", E_BANDS_COMMA}});  // the text is checked first
  ExpectRefusal(subset, With(input, Lenient(unknownMethod)), E_BANDS_METHOD, "Method");
  ExpectRefusal(subset, With(input, {{u"MissingBandAction", -1}}), E_MISSING_BAND_ACTION, "MissingBandAction");
  ExpectConsistentReads(Apply(subset, With(MakeRandomRasterWithHoles(4), {{u"Bands", u"1-2"}})));
}

TEST(SubsetBandsTest, FindsBandsByWavelength) {
  // The second band has no wavelength. Beyond the range of the others, the nearest one is found if it is not farther
  // away than their mean spacing, 0.1167.
  const auto centres = Described(NumberedBands(5), {{c_name_Wavelength, {0.48, {}, 0.56, u"0.66", 0.83}}});
  ExpectSubsets(centres, Lenient(byWavelength),
                {{u"0.56", S_OK, {2}},
                 {u"0.60", S_OK, {2}},
                 {u"0.40 0.94", S_OK, {0, 4}},
                 {u"0.7-0.5", S_OK, {2, 3}},
                 {u"0.30", E_NO_BANDS_SELECTED},
                 {u"0.56 0.95", E_NO_BANDS_SELECTED},
                 {u"-0.5", E_BANDS_MINUS}});
  ExpectSubsets(centres, Strict(byWavelength),
                {{u"0.6600004 0.48", S_OK, {0, 3}}, {u"0.60", E_NO_BANDS_SELECTED}, {u"1-2", E_BANDS_WAVELENGTH}});
  ExpectSubsets(Described(NumberedBands(2), {{c_name_Wavelength, {0.5, 0.75}}}), Lenient(byWavelength),
                {{u"0.625", S_OK, {1}}});
  // A single band is found up to 10 micrometres away.
  ExpectSubsets(Described(NumberedBands(1), {{c_name_Wavelength, {0.65}}}), Lenient(byWavelength),
                {{u"9", S_OK, {0}}, {u"11", E_NO_BANDS_SELECTED}});

  const auto ranges =
      Described(NumberedBands(3), {{c_name_WavelengthMin, {{}, 0.25, 0.7}}, {c_name_WavelengthMax, {{}, 0.75, 0.8}}});
  ExpectSubsets(
      ranges, Lenient(byWavelength),
      {{u"0.625", S_OK, {1}}, {u"99", S_OK, {2}}, {u"0.5-0.75", S_OK, {1, 2}}, {u"0.75-0.5", E_NO_BANDS_SELECTED}});
  ExpectSubsets(ranges, Strict(byWavelength), {{u"0.75", S_OK, {2}}, {u"0.6", E_WAVELENGTH_NOT_FOUND}});
}

TEST(SubsetBandsTest, FindsBandsByName) {
  const auto named = Described(NumberedBands(4), {{c_name_BandName, {u"Red", {}, u"Blue", u"NIR"}}});
  ExpectSubsets(named, Lenient(byName), {{u"Nir;red;Thermal", S_OK, {0, 3}}});
  ExpectSubsets(named, Strict(byName), {{u"Red;Thermal", E_BANDS_NAME}});
  ExpectSubsets(NumberedBands(3), Strict(byName), {{u"band_2", S_OK, {1}}});
}

TEST(SubsetBandsTest, ExcludesBadBands) {
  // Only the value 1 marks a bad band.
  const auto input = Described(NumberedBands(5), {{c_name_IsBadBand, {u"true", 1, 2, u"1"}}});
  ExpectSubsets(input, {{u"ExcludeBadBands", true}},
                {{u"", S_OK, {0, 2, 4}}, {u"0-2", S_OK, {0, 2}}, {u"1;3", E_NO_BANDS_SELECTED}});
  ExpectSubsets(input, {}, {{u"1;3", S_OK, {1, 3}}});
}

TEST(BadBands, DoNotMakeBandsBadThatAreComputedFromOthers) {
  const auto input = Described(NumberedBands(3), {{c_name_IsBadBand, {1, {}, {}}}});
  EXPECT_TRUE(IsBadBand(*Apply("IdentityFunction", {{u"Raster", ValueOf(input)}}), 0));
  constexpr int userDefined = 0;
  EXPECT_FALSE(IsBadBand(*Apply("BandArithmeticFunction",
                                {{u"Raster", ValueOf(input)}, {u"Method", userDefined}, {u"BandIndexes", u"B2 + B3"}}),
                         0));
}

}  // namespace
}  // namespace tovi::test
