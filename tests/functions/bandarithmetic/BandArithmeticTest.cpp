/*
 * Checks the values, the choice of bands, the error codes and the messages of
 * BandArithmeticFunction, mostly on images of a single pixel. Pixel makes such an image from one
 * number for each band, Arguments joins it with a method and a list of bands, and Compute applies
 * the function and reads one number back. Wrong lists and formulas are expected to fail at Bind,
 * where the tests compare the code and search ErrorText. Unsupported pixel types pass Bind and
 * fail when the output is read.
 */
#include "tests/functions/bands/Bands.h"

namespace tovi::test {
namespace {

// Methods: an expression, and indices of functions/bandarithmetic/Indices.h.
constexpr std::int32_t userDefined = 0, ndvi = 1, savi = 2, tsavi = 3, msavi = 4, gemi = 5, pvi = 6, gvi = 7,
                       sultan = 8, vari = 9, gndvi = 10, mtvi2 = 14, rtviCore = 15, ciRedEdge = 16, ciGreen = 17,
                       ndwi = 18, evi = 19, wndwi = 23, bai = 24, nbr = 25;

// Arguments leaves BandIndexes out if it gets this null.
constexpr const char16_t* noList = nullptr;  // the function chooses the bands itself

// The default of F64 keeps the test's numbers unrounded on their way into the function, which
// matters where results are compared exactly.
ComPtr<Raster> Pixel(const std::vector<double>& bands, rstPixelType type = rstF64) {
  Picture picture{.columns = 1, .rows = 1, .type = type, .bands = {}};
  for (const double value : bands) picture.bands.push_back({value});
  return MakeRaster(picture);
}

Named Arguments(const ComPtr<Raster>& raster, std::int32_t method, const char16_t* bands) {
  Named arguments{{u"Raster", ValueOf(raster)}, {u"Method", method}};
  if (bands) arguments.emplace_back(u"BandIndexes", bands);
  return arguments;
}

// Computes the output's first pixel in a type that keeps all bits.
double Compute(const ComPtr<Raster>& raster, std::int32_t method, const char16_t* bands, std::int32_t band = 0,
               rstPixelType type = rstF64) {
  const auto output = ComputedInType(Apply("BandArithmeticFunction", Arguments(raster, method, bands)), type);
  return Read(output, band)[0].value();
}

// Values computed by hand, whose last digits depend on the order of operations. A division by 0 gives 0.
TEST(BandArithmeticTest, ComputesValuesThatWereCheckedByHand) {
  struct Case {
    std::int32_t method;
    std::vector<double> bands;
    double expected;
    const char16_t* list = u"1 2 3 4 5 6";
  };
  // For savi, {2, 1} with -3 has the denominator 2 + 1 - 3 = 0. For vari, 1 + 1e17 rounds to 1e17,
  // and subtracting 1e17 leaves 0, so the result is 0; subtracting before adding would leave 1 and
  // a huge result. For evi, 2.5 * (10 - 2) / (10 + 6 * 2 + 1) = 20 / 23. The comparison is exact,
  // so reordering a formula can break a case.
  const Case cases[] = {
      {ndvi, {200, 100}, 0.3333333333333333, u"1 2"},
      {savi, {2, 1}, 0, u"1 2 -3"},
      {tsavi, {0.5, 0.1}, 0.481586402266289, u"1 2 1.2 0.04 0.08"},
      {tsavi, {2, 1}, 0, u"1 2 1 3 0"},
      {msavi, {10, 3}, 0.6892915648257087, u"1 2"},
      {gemi, {10, 2}, -50.70740000000001, u"1 2"},
      {gemi, {0.5, -1}, 0, u"1 2"},
      {pvi, {10, 3}, 4.949747468305832, u"1 2 1 0"},
      {vari, {1e17, 1, 1e17}, 0, u"1 2 3"},
      {mtvi2, {0, 1, 0}, -1.5990053726670783, u"1 2 3"},
      {mtvi2, {0.25, 0, 0}, 0.8999999999999999, u"1 2 3"},
      {rtviCore, {0.3, 0.2, 0.1}, 7.999999999999998, u"1 2 3"},
      {ciRedEdge, {2, 3}, -0.33333333333333337, u"1 2"},
      {ndwi, {3, 1}, -0.5, u"1 2"},
      {evi, {10, 2, 0}, 0.8695652173913043, u"1 2 3"},
      {wndwi, {100, 50, 30}, 60.0 / 140, u"1 2 3"},
      {wndwi, {100, 50, 30}, 50.0 / 150, u"1 2 3 1"},
      {bai, {0.1, 0}, 277.77777777777777, u"1 2"},
      {bai, {0.1, 0.06}, 0, u"1 2"},
  };
  for (const Case& c : cases) EXPECT_EQ(Compute(Pixel(c.bands), c.method, c.list), c.expected) << c.method;
  // This is a sum of six weighted bands, compared with a tolerance because the weights have no
  // exact binary form.
  EXPECT_NEAR(Compute(Pixel({10, 20, 30, 40, 50, 60}), gvi, u"1 2 3 4 5 6"), -1.654, 1e-12);
}

TEST(BandArithmeticTest, ChoosesBandsWithoutAList) {
  // Formulas with three bands use them from the last to the first; longer formulas skip one.
  EXPECT_EQ(Compute(Pixel({20, 30, 10}), vari, noList), 1);
  // With the list, red is 20, green 30 and blue 10: (30 - 20) / (30 + 20 - 10) = 0.25. Without it,
  // red and blue change places: (30 - 10) / (30 + 10 - 20) = 1.
  EXPECT_EQ(Compute(Pixel({20, 30, 10}), vari, u"1 2 3"), 0.25);
  EXPECT_EQ(Compute(Pixel({30, 10, 5}), gndvi, noList), 0.5);
  // Band 6 is the skipped one. Its 1e9 would spoil the sum if it were used; without it, the result
  // is the same as in the test above.
  EXPECT_NEAR(Compute(Pixel({10, 20, 30, 40, 50, 1e9, 60}), gvi, noList), -1.654, 1e-12);
  // Here band 2 is skipped. The outputs are 100 * 90 / 45 = 200, 100 * 90 / 50 = 180 and 100 * (30
  // / 60) * (90 / 60) = 75.
  const auto six = Pixel({50, 1e9, 30, 60, 90, 45});
  EXPECT_EQ(Compute(six, sultan, noList, 0), 200);
  EXPECT_EQ(Compute(six, sultan, noList, 1), 180);
  EXPECT_EQ(Compute(six, sultan, noList, 2), 75);
}

TEST(BandArithmeticTest, DescribesItsOutput) {
  struct Case {
    std::int32_t method;
    const char16_t* list;
    std::int32_t bands;
    rstPixelType type;
  };
  const auto raster = Pixel({1, 2, 3, 4, 5, 6, 7}, rstU16);
  for (const Case& c :
       {Case{userDefined, u"B1", 1, rstF32}, Case{ndvi, u"1 2", 1, rstF32}, Case{sultan, u"1 2 3 4 5", 3, rstF32},
        Case{gvi, u"", 1, rstF64}, Case{sultan, u"", 3, rstU8}, Case{nbr, u"", 1, rstU16}}) {
    const auto function = CreateFunction("BandArithmeticFunction");
    ASSERT_EQ(function->Bind(CreateArguments("BandArithmeticFunction", Arguments(raster, c.method, c.list))), S_OK);
    ComPtr<IRasterInfo3> info;
    function->get_RasterInfo(&info);
    // No case expects these initial values, so a getter that leaves them alone fails the test.
    std::int32_t bands = 0;
    rstPixelType type = rstUnknown;
    info->get_BandCount(&bands);
    info->get_PixelType(&type);
    EXPECT_EQ(bands, c.bands) << c.method;
    EXPECT_EQ(type, c.type) << c.method;
    // Whatever type the info states, the pixels are F32, because an index in integers would be useless.
    EXPECT_EQ(Apply("BandArithmeticFunction", Arguments(raster, c.method, c.list))->view.pixelType, rstF32);
  }
}

TEST(BandArithmeticTest, NeedsAllBandsOfTheFormula) {
  // Each band has its hole at a different pixel, so the position of a hole in the output tells
  // which band caused it.
  const auto raster =
      MakeRaster({.columns = 4, .rows = 1, .bands = {{3, hole, 3, 3}, {1, 1, hole, 1}, {9, 9, 9, hole}}});
  // The third entry of the list is not part of ndvi, so the hole of band 3 does no harm, and the
  // last pixel is (3 - 1) / (3 + 1) = 0.5.
  ExpectValues(Read(Apply("BandArithmeticFunction", Arguments(raster, ndvi, u"1 2 3"))), {0.5, hole, hole, 0.5});
  // A band counts as needed even if it is multiplied by 0: the hole of B2 remains in the third
  // pixel.
  ExpectValues(Read(Apply("BandArithmeticFunction", Arguments(raster, userDefined, u"B1 + 0 * B2"))),
               {3, hole, hole, 3});
  // The bands are taken from the last to the first, so the first pixel is 100 * (9 - 1) - 10 * (9
  // - 3) = 740. All three bands are needed, which leaves one pixel with a value.
  ExpectValues(Read(Apply("BandArithmeticFunction", Arguments(raster, rtviCore, noList))), {740, hole, hole, hole});
}

TEST(BandArithmeticTest, ReadsConsistently) {
  const auto raster = MakeRandomRasterWithHoles(7, rstU16);
  // The lists have gaps, a reversed order and the last band. In U16, B3 + 1 is at least 1, so the
  // formula never divides by 0.
  const std::pair<std::int32_t, const char16_t*> cases[] = {{userDefined, u"(B1 - B2) / (B3 + 1)"},
                                                            {ndvi, u"4 3"},
                                                            {gvi, u"1 2 3 4 5 7"},
                                                            {sultan, u"1 3 4 5 6"},
                                                            {rtviCore, noList}};
  for (const auto& [method, list] : cases) {
    SCOPED_TRACE(method);
    ExpectConsistentReads(Apply("BandArithmeticFunction", Arguments(raster, method, list)));
  }
}

TEST(BandArithmeticTest, ForgetsAnEarlierBind) {
  const auto raster = Pixel({100, 50, 30});
  // Both calls of the lambda bind this one object. A new object for each call would have nothing
  // to forget.
  const auto function = CreateFunction("BandArithmeticFunction");
  const auto compute = [&](const char16_t* list) {
    ComPtr<BasicRasterDataset> dataset;
    EXPECT_EQ(MakeFunctionDataset(function, CreateArguments("BandArithmeticFunction", Arguments(raster, wndwi, list)),
                                  dataset),
              S_OK);
    return Read(ComputedInType(dataset->FullRaster(), rstF64))[0].value();
  };
  EXPECT_EQ(compute(u"1 2 3 1"), 50.0 / 150);
  // The weight must be 0.5 again and the bands must run from the last to the first, which gives
  // -45 / 105. A weight of 1 kept from the first call would give (30 - 50) / (30 + 50) = -0.25.
  EXPECT_EQ(compute(u""), (30 - 0.5 * 50 - 0.5 * 100) / (0.5 * 50 + 30 + 0.5 * 100));
}

// N850 is the band at 850 nm, and U0.67 that at 0.67 µm. The wavelengths need not be sorted, and bands without a
// wavelength are skipped.
TEST(BandArithmeticTest, FindsBandsByWavelength) {
  const auto pixel = [](const std::vector<Variant>& centres, const std::vector<double>& values) {
    return Described(Pixel(values), {{c_name_Wavelength, centres}});
  };
  // N850 finds the centre 860 and N670 finds 660, so the result is (30 - 10) / (30 + 10) = 0.5.
  const auto infraredFirst = pixel({860.0, 660.0, 560.0}, {30, 10, 20});
  EXPECT_EQ(Compute(infraredFirst, userDefined, u"(N850-N670)/(N850+N670)"), 0.5);
  EXPECT_EQ(Compute(infraredFirst, ndvi, u"N850 U0.67"), 0.5);
  // These centres are in micrometres, while the list asks in nanometres.
  EXPECT_EQ(Compute(pixel({0.66, 0.86}, {10, 30}), ndvi, u"N850 N670"), 0.5);
  const auto withBandN = Described(infraredFirst, {{c_name_BandName, {u"N", u"R", u"G"}}});
  // "N 650" with a blank is still a wavelength and finds the 10 at 660 nm. N alone is the name of
  // the first band, so the sum is 10 + 30.
  EXPECT_EQ(Compute(withBandN, userDefined, u"N 650 + N"), 40);
  EXPECT_EQ(Compute(pixel({660.0, {}, 860.0}, {10, 7, 30}), ndvi, u"N850 N670"), 0.5);
  // If a wavelength is halfway between two centres, the first one is taken.
  const auto ascending = pixel({450.0, 550.0, 650.0}, {1, 2, 3});
  // N600 is halfway and takes the 2 at 550 nm, N610 the 3 at 650 nm, and N300 the 1 at 450 nm, the
  // nearest centre: 2 + 30 + 100 = 132.
  EXPECT_EQ(Compute(ascending, userDefined, u"N600 + 10 * N610 + 100 * N300"), 132);
  EXPECT_EQ(Compute(ascending, userDefined, u"N600 + 1000 * N900"), 3002);
}

TEST(BandArithmeticTest, TakesBandsByTheirNamesWithoutAList) {
  const auto raster =
      Described(Pixel({30, 10, 20}, rstU16), {{c_name_BandName, {c_band_NearInfrared, c_band_Red, c_band_Green}}});
  EXPECT_EQ(Compute(raster, ndvi, noList), 0.5);
  // This needs the third band: 30 / 20 - 1 = 0.5. The first two bands would give 30 / 10 - 1 = 2.
  EXPECT_EQ(Compute(raster, ciGreen, noList), 0.5);  // infrared / green - 1
}

// "B4" is always the fourth band. A warning appears if another band has this name.
TEST(BandArithmeticTest, FindsBandsByTheirNumbersOrNames) {
  const auto called = [](const std::vector<Variant>& names) {
    return Described(Pixel({2, 3, 4, 8}, rstU16), {{c_name_BandName, names}});
  };
  const auto image = called({u"B02", u"B03", u"B04", u"B08"}), light = called({u"Blue", u"Green", u"Red", u"NIR"});
  // Case does not matter in names. In "B4 - b03" both are numbers in spite of the leading zero, so
  // it is 8 - 4 = 4; the band named B03 has the value 3 and would give 5.
  for (const auto& [raster, method, list, expected] : {std::tuple(image, ndvi, u"4 3", 4 / 12.0),
                                                       {light, ndvi, u"NIR red", 4 / 12.0},
                                                       {image, userDefined, u"B4 - b03", 4.0},
                                                       {light, userDefined, u"(NIR - Red) / B1", 2.0}})
    EXPECT_NEAR(Compute(raster, method, list), expected, 1e-6) << ToUtf8(list);
  ComPtr<BasicRasterDataset> dataset;
  // B8 does not fall back to the band named B08, which is the fourth. A failing HRESULT is
  // negative.
  EXPECT_LT(Bind("BandArithmeticFunction", Arguments(image, userDefined, u"B8 - B4"), dataset), 0);
  EXPECT_NE(ErrorText().find(u"no band 8, only 1 (B02), 2 (B03), 3 (B04) and 4 (B08)"), String::npos)
      << ToUtf8(ErrorText());
  const auto function = CreateFunction("BandArithmeticFunction").Query<BasicFunction>();
  // The bands named B04 and B03 are the third and second, so both numbers collide with a name.
  // Bind still succeeds, with a single warning for the two.
  ASSERT_EQ(function->Bind(CreateArguments("BandArithmeticFunction", Arguments(image, userDefined, u"B4 - B3"))), S_OK);
  ASSERT_EQ(function->Warnings().size(), 1);
  EXPECT_EQ(ToUtf8(function->Warnings()[0]),
            "Formulas count bands, whatever their names. The image has 1 (B02), 2 (B03), 3 (B04) and 4 (B08).");
}

// This image declares the wavelengths of its bands.
TEST(BandArithmeticTest, DoesNotAssumeBandsThatHaveOtherWavelengths) {
  const auto visible = Described(Pixel({1, 2, 3, 4}), {{c_name_Wavelength, {490.0, 560.0, 665.0, 842.0}}});
  // Green is the 2 at 560 nm and infrared the 4 at 842 nm.
  EXPECT_EQ(Compute(visible, ndwi, noList), (2 - 4) / 6.0);
  ComPtr<BasicRasterDataset> dataset;
  // The longest wavelength here is 842 nm. The function must refuse instead of taking a band by
  // its position.
  EXPECT_EQ(Bind("BandArithmeticFunction", Arguments(visible, nbr, noList), dataset), E_BAND_MISSING);
  EXPECT_NE(ErrorText().find(u"No band shows short wave infrared 2."), String::npos) << ToUtf8(ErrorText());
}

// The message has the numbers that can be typed.
TEST(BandArithmeticTest, ListsTheBandsIfItCannotChoose) {
  // The last case has three entries for four bands, one of them empty. Bands 2 and 4 are then
  // listed by their numbers alone.
  const struct {
    const char16_t* fact;
    std::vector<Variant> ofBands;
    const char16_t* expected;
  } cases[] = {{c_name_BandName, {u"B2", u"B3", u"B4", u"B8"}, u"has 1 (B2), 2 (B3), 3 (B4) and 4 (B8)."},
               {c_name_ColorInterpretation,
                {u"Red", u"Green", u"Blue", u"Alpha"},
                u"has 1 (red), 2 (green), 3 (blue) and 4 (opacity)."},
               {c_name_Wavelength, {490.0, {}, 665.0}, u"has 1 (490 nm), 2, 3 (665 nm) and 4."}};
  for (const auto& [fact, ofBands, expected] : cases) {
    ComPtr<BasicRasterDataset> dataset;
    const auto image = Described(Pixel({1, 2, 3, 4}), {{fact, ofBands}});
    EXPECT_EQ(Bind("BandArithmeticFunction", Arguments(image, ndvi, noList), dataset), E_BAND_LIST);
    EXPECT_NE(ErrorText().find(expected), String::npos) << ToUtf8(ErrorText());
  }
}

// The message is a part that ErrorText must contain. By default it is the name of the argument at
// fault.
struct Refusal {
  std::int32_t method;
  const char16_t* list;
  HRESULT code;
  const char16_t* message = u"BandIndexes";
};

TEST(BandArithmeticTest, RefusesWhatItCannotRead) {
  // Band numbers start at 1, and the image below has four, so 0, 9 and B5 are refused. Positions
  // in a formula also start at 1 and count blanks: in "B4 - * B3" the star is character 6. A
  // parenthesis that is never closed is reported where it opens.
  const Refusal refusals[] = {
      {ndvi, u"", E_BAND_LIST},
      {ndvi, u"4", E_BAND_LIST},
      {savi, u"4 3", E_BAND_LIST},
      {savi, u"4 3 half", E_BAND_LIST, u"half"},
      {ndvi, u"1 9", E_BAND_NUMBER},
      {ndvi, u"0 1", E_BAND_NUMBER},
      {vari, u"1 2 3 0.5 4", E_BAND_NUMBER},
      {wndwi, u"1 2 3 1.5", E_PARAMETER_0_1},
      {gvi, u"", E_TOO_FEW_BANDS, u"Raster"},
      {ndvi, u"N860 N660", E_BAND_LIST, u"wavelengths"},
      {userDefined, u"", E_INVALIDARG, u"like \"B4 - B3\""},
      {userDefined, u"_B1", E_INVALIDARG, u"at character 1: _B1"},
      {userDefined, u"B4 - * B3", E_INVALIDARG, u"at character 6: * B3"},
      {userDefined, u"(B4 - B3", E_INVALIDARG, u"at character 1: (B4"},
      {userDefined, u"B4) - B3", E_INVALIDARG, u"at character 3: )"},
      {userDefined, u"B4 B3", E_INVALIDARG, u"at character 4: B3"},
      {userDefined, u"B4 + ()", E_INVALIDARG, u"at character 7: )"},
      {userDefined, u"B1 + B5", E_INVALIDARG, u"at character 6: B5"},
      {userDefined, u"1.2.3 * B1", E_INVALIDARG, u"at character 1"},
      {userDefined, u"B1 + N650", E_INVALIDARG, u"at character 6: N650"},
  };
  const auto raster = Pixel({1, 2, 3, 4});
  for (const Refusal& r : refusals) {
    ComPtr<BasicRasterDataset> dataset;
    EXPECT_EQ(Bind("BandArithmeticFunction", Arguments(raster, r.method, r.list), dataset), r.code) << ToUtf8(r.list);
    EXPECT_NE(ErrorText().find(r.message), String::npos) << ToUtf8(ErrorText());
  }
}

// The bands have different offsets, and reflectances of 0.1 and 0.3. The order of bands in a formula does not matter.
TEST(BandArithmeticTest, UnpacksBandsWithDifferentOffsets) {
  // The bands become 1000 * 1e-4 = 0.1 and 4000 * 1e-4 - 0.1 = 0.3, so the first formula is 0.2 /
  // 0.4 = 0.5. Without the offset it would be 3000 / 5000 = 0.6.
  const auto image = Described(
      Pixel({1000, 4000}, rstU16),
      {{c_name_ValueScale, {1e-4, 1e-4}}, {c_name_ValueOffset, {0.0, -0.1}}, {c_name_ValueUnit, {u"1", u"1"}}});
  EXPECT_NEAR(Compute(image, userDefined, u"(B2 - B1) / (B2 + B1)"), 0.5, 1e-6);
  EXPECT_NEAR(Compute(image, userDefined, u"(B1 - B2) / (B1 + B2)"), -0.5, 1e-6);
}

TEST(BandArithmeticTest, RefusesComplexNumbers) {
  ComPtr<BasicRasterDataset> dataset;
  for (const char16_t* expression : {u"B1 + 1", u"B2 / B1"})
    EXPECT_EQ(Bind("BandArithmeticFunction", Arguments(Pixel({3, 4}, rstComplexF32), userDefined, expression), dataset),
              E_COMPLEX_REFUSED);
}

TEST(BandArithmeticTest, FailsToReadPixelTypesThatAMethodDoesNotSupport) {
  // AgreementTest.cpp has 29 as the last index, so this number must grow when an index is added.
  constexpr std::int32_t unknownMethod = 30;
  const auto raster = Pixel({1, 2, 3});
  // Returns the code of the read instead of a value. Apply has to succeed before it, even for the
  // unknown method.
  const auto read = [&](const ComPtr<Raster>& input, std::int32_t method, const char16_t* list, rstPixelType type) {
    const auto output = ComputedInType(Apply("BandArithmeticFunction", Arguments(input, method, list)), type);
    return output->Read(0, 0, *PixelBlock::Create(1, 1, 1, type));
  };
  EXPECT_EQ(read(raster, ndvi, u"1 2", rstS32), E_NOTIMPL);
  // Support depends on the method: nbr can write S32, which ndvi refuses.
  EXPECT_EQ(read(raster, nbr, u"1 2", rstS32), S_OK);
  EXPECT_EQ(read(raster, nbr, u"1 2", rstS8), E_NOTIMPL);
  // The type of the input counts too: S8 fails although the output is F32.
  EXPECT_EQ(read(Pixel({1, 2, 3}, rstS8), nbr, u"1 2", rstF32), E_NOTIMPL);
  EXPECT_EQ(read(raster, unknownMethod, u"1 2", rstF32), E_NOTIMPL);
  EXPECT_EQ(read(raster, userDefined, u"B1", rstU32), E_NOTIMPL);
  // A formula needs at least one band. This is why AgreementTest.cpp starts its random formulas
  // with B1 * 0.
  EXPECT_EQ(read(raster, userDefined, u"5 + 3", rstF32), E_FAIL);
}

}  // namespace
}  // namespace tovi::test
