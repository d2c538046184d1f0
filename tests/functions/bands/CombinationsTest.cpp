// Functions that compute new bands from all of a pixel's bands. Expected values are computed by hand;
// tests/render/bands.py compares with numpy.
#include "functions/bands/LinearPixelTransformFunctionArguments.h"
#include "functions/bands/NDVIFunctionArguments.h"
#include "platform/host/documents/JsonConverter.h"
#include "platform/names/BandMeaning.h"
#include "platform/toolkit/kernels/Continuum.h"
#include "tests/functions/bands/Bands.h"
#include "tests/functions/display/OneRow.h"

namespace tovi::test {
namespace {

constexpr double nan = std::numeric_limits<double>::quiet_NaN();
constexpr char ndvi[] = "NDVIFunction", grayscale[] = "GrayscaleFunction", cap[] = "KauthThomasFunction",
               linear[] = "LinearPixelTransformFunction", continuum[] = "ContinuumRemovalFunction";

ComPtr<Raster> OnePixel(rstPixelType type, const Values& spectrum) {
  std::vector<Values> bands;
  for (const auto& value : spectrum) bands.push_back({value});
  return RowOfBands(type, bands);
}

// ---- NDVI

// Scaled, the index is 100 × NDVI + 100.5, and bytes are truncated.
TEST(NDVITest, ScalesToBytesOrGivesTheIndex) {
  const auto input = RowOfBands(rstU8, {{30, 50, 0, 0, 7, hole, 9}, {50, 30, 0, 9, 7, 9, hole}});
  const auto scaled = Apply(ndvi, With(input));
  EXPECT_EQ(scaled->view.pixelType, rstU8);
  ExpectValues(Read(scaled), {125, 75, 0, 200, 100, hole, hole});
  EXPECT_EQ(ReadAs(scaled, rstF32)->Pixels<float>(0)[0], 125.5f);
  ReadAs(scaled, rstS8, E_NOTIMPL);

  // An index of 0 is a valid value, although 0 is the input's NoData value.
  input->view.noData = 0;
  const auto scientific = Apply(ndvi, With(input, {{u"ScientificOutput", true}}));
  EXPECT_EQ(scientific->view.pixelType, rstF32);
  ExpectValues(Read(scientific), {0.25, -0.25, hole, hole, 0, hole, hole});
  ExpectConsistentReads(Apply(ndvi, With(MakeRandomRasterWithHoles(4, rstU16))));
}

// Band i contains 2^i + 1, so that each pair of bands has a different index.
TEST(NDVITest, ChoosesItsBands) {
  const auto value = [](std::int32_t band) { return std::ldexp(1.0, band) + 1; };
  const auto plain = [&](std::int32_t count) {
    Values spectrum;
    for (std::int32_t band = 0; band < count; ++band) spectrum.push_back(value(band));
    return OnePixel(rstU16, spectrum);
  };
  const auto sensor = Described(plain(4), {{c_name_BandName, {u"NIR", u"Red", u"Green", u"Blue"}},
                                           {c_name_WavelengthMin, {800.0, 630.0, 530.0, 450.0}},
                                           {c_name_WavelengthMax, {880.0, 690.0, 590.0, 510.0}}});
  const auto withOpacity = Described(plain(4), {{c_name_ColorInterpretation, {u"Red", u"Green", u"Blue", u"Alpha"}}});
  const auto ids = [](std::int32_t visible, std::int32_t infrared, Named more = {}) {
    more.insert(more.end(), {{u"VisibleBandID", visible}, {u"InfraredBandID", infrared}});
    return more;
  };
  struct Case {
    Named arguments;
    std::int32_t visible, infrared;
  };
  const Case cases[] = {
      // Without wavelengths, the usual bands of sensors with 4, 6 and 7 bands.
      {With(plain(4)), 2, 3},
      {With(plain(6)), 0, 1},
      {With(plain(7)), 3, 4},
      {With(plain(4), ids(3, 0)), 3, 0},
      {With(plain(4), ids(-1, 1)), 2, 3},
      // Negative numbers are ignored, and equal ones, too, if the image has wavelengths.
      {With(sensor), 1, 0},
      {With(sensor, ids(2, 2)), 1, 0},
      {With(sensor, ids(3, 2)), 3, 2},
      {With(sensor, ids(3, -1)), 1, 0},
      // Names and wavelengths take precedence, but only if both are given.
      {With(sensor, ids(3, 2, {{u"VisibleBandName", u"green"}})), 3, 2},
      {With(sensor, ids(3, 2, {{u"VisibleBandName", u"green"}, {u"InfraredBandName", u"NIR"}})), 2, 0},
      {With(sensor, ids(3, 2, {{u"VisibleBandWavelength", 480.0}, {u"InfraredBandWavelength", 0.66}})), 3, 1},
      {With(sensor, ids(3, 2, {{u"VisibleBandWavelength", -1.0}, {u"InfraredBandWavelength", -1.0}})), 3, 2},
  };
  for (Case c : cases) {
    c.arguments.emplace_back(u"ScientificOutput", true);
    const double red = value(c.visible), infrared = value(c.infrared);
    SCOPED_TRACE(std::to_string(c.visible) + " and " + std::to_string(c.infrared));
    ExpectValues(Read(Apply(ndvi, c.arguments)), {(infrared - red) / (infrared + red)}, 1e-7);
  }
  ExpectRefusal(ndvi, With(withOpacity), E_BAND_MISSING, "Raster");
  ExpectRefusal(ndvi, With(plain(4), ids(5, 9)), E_BAND_INDEX, "VisibleBandID");
  ExpectRefusal(ndvi, With(plain(1)), E_BAND_INDEX, "InfraredBandID");
  ExpectRefusal(ndvi, With(plain(4), ids(-1, 3, {{u"MissingBandAction", toviMissingBandFail}})), E_BAND_MISSING,
                "VisibleBandID");
  ExpectRefusal(ndvi, With(sensor, ids(3, -1, {{u"MissingBandAction", toviMissingBandFail}})), E_BAND_MISSING,
                "InfraredBandID");
  ExpectRefusal(ndvi, With(sensor, ids(3, 20, {{u"MissingBandAction", toviMissingBandFail}})), E_BAND_INDEX,
                "InfraredBandID");
  ExpectRefusal(ndvi, With(sensor, ids(-1, 20, {{u"MissingBandAction", toviMissingBandFail}})), E_BAND_INDEX,
                "InfraredBandID");
  ExpectRefusal(
      ndvi,
      With(sensor,
           {{u"VisibleBandName", u"Red"}, {u"InfraredBandName", u"IR"}, {u"MissingBandAction", toviMissingBandFail}}),
      E_BAND_MISSING, "InfraredBandName");
  EXPECT_TRUE(IsEmpty(Apply(ndvi, With(sensor))->BandProperty(c_name_WavelengthMin, 0)));
}

// Reflectances 0.1 and 0.3 are stored as 3000 and 5000. An index of the stored values would be 0.25.
TEST(NDVITest, ComputesWithUnpackedValues) {
  const std::vector<Variant> scales{1e-4, 1e-4}, offsets{-0.2, -0.2};
  const auto input =
      Described(OnePixel(rstU16, {3000, 5000}), {{c_name_ValueScale, scales}, {c_name_ValueOffset, offsets}});
  ExpectValues(Read(Apply(ndvi, With(input, {{u"ScientificOutput", true}}))), {0.5}, 1e-6);
}

// Reflectances 0.1 and 0.3. Mosaics of several scenes have no sun elevation, but it cancels out.
TEST(NDVITest, NeedsNoSunElevation) {
  const BandProperties constants{{c_name_ReflectanceGain, {2e-5, 2e-5}}, {c_name_ReflectanceBias, {-0.1, -0.1}}};
  const auto input = Described(OnePixel(rstU16, {10000, 20000}), constants);
  ExpectValues(Read(Apply(ndvi, With(input, {{u"ScientificOutput", true}}))), {0.5}, 1e-6);
}

TEST(NDVITest, KeyPropertiesOverruleAndReplaceTheArguments) {
  const auto input =
      Described(OnePixel(rstU8, {50, 1, 30}), /*ofBands=*/{}, {{c_name_VisibleBandID, 2}, {c_name_InfraredBandID, 0}});
  const auto arguments = CreateArguments(ndvi, With(input, {{u"VisibleBandID", 1}}));
  ComPtr<BasicRasterDataset> dataset;
  ASSERT_EQ(MakeFunctionDataset(CreateFunction(ndvi), arguments, dataset), S_OK);
  ExpectValues(Read(dataset->FullRaster()), {125});
  std::int32_t stored = 0;
  arguments.Query<INDVIFunctionArguments>()->get_VisibleBandID(&stored);
  EXPECT_EQ(stored, 2);
}

// ---- grayscale

TEST(GrayscaleTest, WeighsBands) {
  struct Case {
    rstPixelType type;
    Values spectrum;
    Variant weights;
    std::optional<double> expected;
  };
  const Case cases[] = {
      {rstU8, {100, 50, 200}, {}, 82},  // 29.9 + 29.35 + 22.8
      {rstF64, {100, 50, 200}, {}, 82.05},
      {rstU16, {1000}, {}, 299},  // the default weights are not normalised
      {rstU8, {100, 50, 200, hole}, {}, 82},
      {rstU8, {100, hole, 200}, {}, hole},
      {rstU8, {1, 2, 5}, Doubles({1, 1, 1}), 3},
      {rstF32, {9, hole, nan}, Doubles({2, 0, 0}), 9},        // bands with the weight 0 may be invalid
      {rstF64, {100, 50, 200, 7}, Doubles({1.299}), 91.025},  // (129.9 + 29.35 + 22.8) / 2
      {rstU8, {200, 10}, Doubles({2, -1}), 255},
  };
  const auto infraredFirst =
      Described(OnePixel(rstF64, {9, 100, 50, 200}),
                {{c_name_BandName, {c_band_NearInfrared, c_band_Red, c_band_Green, c_band_Blue}}});
  ExpectValues(SpectrumOf(Apply(grayscale, With(infraredFirst))), {82.05}, 1e-12);
  for (const Case& c : cases) {
    const auto output = Apply(grayscale, With(OnePixel(c.type, c.spectrum), {{u"ConversionParameters", c.weights}}));
    EXPECT_EQ(output->view.pixelType, c.type);
    ExpectValues(SpectrumOf(output), {c.expected}, 1e-12);
  }
  EXPECT_NE(one_row::WarningsOf(grayscale, With(NumberedBands(4), {{u"ConversionParameters", Doubles({1})}}))
                .find("1 values, and needs 4"),
            std::string::npos);
  ExpectConsistentReads(Apply(grayscale, With(MakeRandomRasterWithHoles(4, rstS16))));
  ExpectRefusal(grayscale, With(NumberedBands(2), {{u"ConversionParameters", Doubles({1, -1})}}), E_INVALIDARG,
                "ConversionParameters");  // the sum of the weights is 0
  ReadAs(Apply(grayscale, With(OnePixel(rstS8, {1, 2, 3}))), rstS8, E_FAIL);
}

TEST(GrayscaleTest, IsNotCalibratedLikeItsFirstBand) {
  const auto image =
      Described(OnePixel(rstU16, {100, 50, 200}),
                {{c_name_ReflectanceGain, {0.002, 0.001, 0.003}}, {c_name_ReflectanceBias, {0., 0., 0.}}},
                {{c_name_SunElevation, 30.0}});
  ComPtr<BasicRasterDataset> reflectance;
  EXPECT_EQ(Bind("ReflectanceFunction", With(image), reflectance), S_OK);
  EXPECT_LT(Bind("ReflectanceFunction", With(Apply(grayscale, With(image))), reflectance), 0);
}

// ---- tasseled cap

Named OfSensor(const char16_t* sensor, const ComPtr<Raster>& raster, const BandProperties& bands = {}) {
  return With(Described(raster, bands, {{c_name_SensorName, sensor}}));
}

// A pixel with 1 in its last band returns the last column of the coefficients.
TEST(TasseledCapTest, HasTheCoefficientsOfEachSensor) {
  struct Case {
    const char16_t* sensor;
    rstPixelType type;
    std::size_t bands;
    Values expected;
  };
  const Case cases[] = {
      {u"Landsat-7-ETM+", rstU8, 6, {0.1596, -0.263, -0.5388, -0.7775, -0.0274, 0.0985}},
      {u"Landsat-5-TM", rstU8, 6, {10.5401, -0.8958, -3.8014, 0.7998, -3.2573, -0.0116}},  // with its constants
      {u"Landsat-4-TM", rstU8, 6, {0.1863, -0.18, -0.4572, 0.013, -0.8545, 0.024}},
      {u"Landsat-2-MSS", rstU8, 4, {0.264, 0.491, 0.194, 0.81}},
      {u"IKONOS-2", rstU16, 4, {0.567, 0.819, -0.081, -0.031}},
      {u"QB02", rstU16, 4, {0.604, 0.78, -0.163, 0.011}},
      {u"worldview_2", rstU16, 8, {0.67351, 0.503672, 0.20243, 0.10601, 0.480251, -0.071435, 0.06679, 0.01668}},
      {u"RAPIDEYE", rstU16, 5, {0.5835, 0.7981, 0.0064}},
  };
  for (const Case& c : cases) {
    Values spectrum(c.bands, 0);
    spectrum.back() = 1;
    const auto output = Apply(cap, OfSensor(c.sensor, OnePixel(c.type, spectrum)));
    EXPECT_EQ(output->view.pixelType, rstF32);
    ExpectValues(SpectrumOf(output), c.expected, 1e-6);
  }
  ExpectConsistentReads(Apply(cap, OfSensor(u"RapidEye", MakeRandomRasterWithHoles(5, rstU16))));
  ExpectConsistentReads(Apply(cap, OfSensor(u"Landsat-5-TM", MakeRandomRasterWithHoles(6, rstU8))));
}

// Each pixel has a 1 in a different band, so a component returns its weights, which must be orthonormal.
TEST(TasseledCapTest, RotatesTheSpectrum) {
  const BandProperties names{{c_name_BandName,
                              {c_band_Blue, c_band_Green, c_band_Red, c_band_NearInfrared, c_band_ShortWaveInfrared_1,
                               c_band_ShortWaveInfrared_2}}};
  const struct {
    const char16_t* sensor;
    std::size_t bands;
  } cases[] = {{u"Landsat_8", 6}, {u"IKONOS-2", 4}, {u"QB02", 4}, {u"WorldView_2", 8}, {u"RapidEye", 5}};
  for (const auto& [sensor, count] : cases) {
    std::vector<Values> bands(count, Values(count, 0));
    for (std::size_t i = 0; i < count; ++i) bands[i][i] = 1;
    const auto output = Apply(cap, OfSensor(sensor, RowOfBands(rstU16, bands), count == 6 ? names : BandProperties()));
    for (std::int32_t a = 0; a < output->BandCount(); ++a)
      for (std::int32_t b = 0; b < output->BandCount(); ++b) {
        const Values first = Read(output, a), second = Read(output, b);
        double product = 0;
        for (std::size_t i = 0; i < count; ++i) product += *first[i] * *second[i];
        EXPECT_NEAR(product, a == b, 0.001) << ToUtf8(sensor);
      }
  }
}

TEST(TasseledCapTest, FindsTheBandsOfLandsat8ByName) {
  const BandProperties names{{c_name_BandName,
                              {u"Coastal", c_band_ShortWaveInfrared_2, c_band_ShortWaveInfrared_1, c_band_NearInfrared,
                               c_band_Red, c_band_Green, c_band_Blue}}};
  const auto output = Apply(cap, OfSensor(u"LANDSAT_8", OnePixel(rstU16, {hole, 0, 0, 0, 0, 0, 1000}), names));
  ExpectValues(SpectrumOf(output), {302.9, -294.1, 151.1, -823.9, -329.4, 107.9}, 1e-4);
  EXPECT_TRUE(IsEmpty(output->BandProperty(c_name_BandName, 0)));
  ExpectRefusal(cap, OfSensor(u"Landsat_9", MakeRandomRasterWithHoles(7, rstU16)), E_BAND_MISSING, "Blue");

  // Reflectances of 0.1 are stored as 3000. The weights of brightness add up to 2.3099.
  const auto repeat = [](double value) { return std::vector<Variant>(6, value); };
  const BandProperties packed{{c_name_ValueScale, repeat(1e-4)},
                              {c_name_ValueOffset, repeat(-0.2)},
                              {c_name_BandName, {names[0].second.rbegin(), names[0].second.rbegin() + 6}}};
  const auto surface = Apply(cap, OfSensor(u"LANDSAT_8", OnePixel(rstU16, Values(6, 3000)), packed));
  ExpectValues({SpectrumOf(surface)[0]}, {0.23099}, 1e-6);
}

TEST(TasseledCapTest, NeedsAllBandsAndClampsIntegers) {
  const auto input = RowOfBands(rstU8, {{255, 1}, {255, hole}, {0, 1}, {0, 1}});
  const auto output = Apply(cap, OfSensor(u"Landsat-1-MSS", input));
  for (const std::int32_t band : {0, 1, 2, 3}) EXPECT_EQ(Read(output, band)[1], hole);
  // Brightness is 271.575, greenness -217.26. Signed bytes are clamped to ±127.
  EXPECT_EQ(*ReadAs(output, rstU8)->Pixels(0), 255);
  EXPECT_EQ(*ReadAs(output, rstU16)->Pixels<std::uint16_t>(1), 0);
  EXPECT_EQ(*ReadAs(output, rstS8)->Pixels<std::int8_t>(1), -127);
  EXPECT_EQ(*ReadAs(output, rstS16)->Pixels<std::int16_t>(0), 272);
}

TEST(TasseledCapTest, RefusesWhatHasNoCoefficients) {
  ExpectRefusal(cap, With(NumberedBands(6)), E_NO_SENSOR, "Raster");
  ExpectRefusal(cap, OfSensor(u"Landsat-5-TM", MakeRandomRasterWithHoles(3, rstF32)), E_SENSOR_PIXEL_TYPE, "Raster");
  ExpectRefusal(cap, OfSensor(u"Landsat-5-TM", NumberedBands(3)), E_SENSOR_BANDS, "Raster");
  ExpectRefusal(cap, OfSensor(u"Landsat-5-TM", NumberedBands(7)), E_SENSOR, "Raster");
  ExpectRefusal(cap, OfSensor(u"Landsat-5-TM", MakeRandomRasterWithHoles(6, rstU16)), E_SENSOR, "Raster");

  const auto function = CreateFunction(cap);
  // The letter case of this sensor's name matters.
  EXPECT_EQ(function->Bind(CreateArguments(cap, OfSensor(u"landsat-7-etm+", NumberedBands(6)))), E_SENSOR);
  EXPECT_EQ(function->Read(Make<Pnt>(), nullptr, PixelBlock::Create(1, 1, 6, rstF32)), E_FAIL);
}

TEST(TasseledCapTest, HasItsOwnNameInDocuments) {
  ComPtr<IUnknown> json, read;
  ASSERT_EQ(ObjectToJSON(CreateFunction(cap), json), S_OK);
  String type;
  TryGet(json.Query<IJSONObject>().Get(), u"type", type);
  EXPECT_EQ(type, u"TasseledCapFunction");
  ASSERT_EQ(ObjectFromJSON(json, nullptr, read), S_OK);
  EXPECT_EQ(TextView(read.Query<BasicFunction>()->About().name), u"KauthThomasFunction");
}

// ---- linear transform

Named Matrix(std::int32_t width, std::int32_t height, const std::vector<double>& matrix, Named more = {}) {
  more.insert(more.end(), {{u"MatrixWidth", width}, {u"MatrixHeight", height}, {u"Matrix", Doubles(matrix)}});
  return more;
}

// OffsetVector0 is added to the bands, and OffsetVector1 to the sums. -9999 and numbers beyond single precision count
// as missing.
TEST(LinearPixelTransformTest, SumsOverTheBandsThatHaveValues) {
  const Named transform = Matrix(3, 2, {1, 2, 3, 0, -1, 0.5},
                                 {{u"OffsetVector0", Doubles({-1, 0, 10})}, {u"OffsetVector1", Doubles({5, 0})}});
  // The last value is 2^24 + 1, which single precision would round to 2^24.
  const auto input =
      RowOfBands(rstF64, {{2, 2, -9999, hole, 16777217}, {3, hole, 3, nan, hole}, {100, 100, 1e300, -9999, hole}});
  const auto output = Apply(linear, With(input, transform));
  EXPECT_EQ(output->view.pixelType, rstF32);
  EXPECT_EQ(To<double>(output->view.noData), -9999);
  ExpectValues(Read(output, 0), {342, 336, 11, hole, 16777220});
  ExpectValues(Read(output, 1), {52, 55, -3, hole, 0});

  const auto bytes = ReadAs(output, rstU8);
  EXPECT_EQ(std::vector<int>(bytes->Pixels(0), bytes->Pixels(0) + 4), (std::vector{255, 255, 11, 0}));
  ExpectConsistentReads(Apply(linear, With(MakeRandomRasterWithHoles(3, rstU8), transform)));
}

TEST(LinearPixelTransformTest, RefusesListsOfTheWrongLength) {
  const std::pair<Named, const char*> cases[] = {
      {Matrix(3, 1, {1, 1, 1}), "MatrixWidth"},
      {Matrix(2, 0, {1, 1}), "MatrixHeight"},
      {Matrix(2, 2, {1, 1, 1}), "Matrix"},
      {Matrix(2, 2000000000, {}), "Matrix"},
      {Matrix(2, 1, {1, 1}, {{u"OffsetVector0", Doubles({1, 1, 1})}}), "OffsetVector0"},
      {Matrix(2, 1, {1, 1}, {{u"OffsetVector1", Doubles({1, 1})}}), "OffsetVector1"},
  };
  for (const auto& [arguments, name] : cases)
    ExpectRefusal(linear, With(NumberedBands(2), arguments), E_INVALIDARG, name);
  EXPECT_EQ(CreateArguments(linear, {}).Query<ILinearPixelTransformFunctionArguments>()->put_MatrixWidth(0),
            E_INVALIDARG);
}

// ---- continuum removal

TEST(ContinuumTest, DividesByTheUpperHull) {
  struct Case {
    std::vector<double> values, wavelengths;
    Values expected;
  };
  const Case cases[] = {
      {{2, 1, 6, 1, 2}, {}, {1, 0.25, 1, 0.25, 1}},
      {{5, 1, 1}, {500, 100, 200}, {1, 1, 0.5}},
      {{1, 4, 2, 8, 3}, {1, 1, 2, 3, 3}, {0.25, 1, 1.0 / 3, 1, 0.375}},
      {{nan, 4, nan, 1, 4, nan}, {}, {nan, 1, nan, 0.25, 1, nan}},
      {{-2, -5, 0, 4}, {}, {1, 1, 0, 1}},
      {{nan, nan}, {}, {nan, nan}},
  };
  std::vector<double> results;
  for (const Case& c : cases) {
    ASSERT_EQ(RemoveContinuum(c.values, c.wavelengths, results), S_OK);
    ExpectValues(Values(results.begin(), results.end()), c.expected, 1e-15);
  }
  EXPECT_EQ(RemoveContinuum(std::vector{1.0, 2.0}, std::vector{1.0}, results), E_INVALIDARG);
}

TEST(ContinuumRemovalTest, RatiosHaveNeitherTheScaleNorTheNoDataValueOfTheInput) {
  const auto input = Described(RowOfBands(rstU8, {{10}, {5}, {10}}),
                               {{c_name_Wavelength, {100.0, 200.0, 300.0}}, {c_name_ValueScale, {0.01, 0.01, 0.01}}});
  input->view.noData = 1;  // the ratio of all bands on the hull
  const auto output = Apply(continuum, With(input));
  ExpectValues(SpectrumOf(output), {1, 0.5, 1});
  EXPECT_TRUE(IsEmpty(output->view.noData));
  EXPECT_EQ(To<double>(output->BandProperty(c_name_ValueScale, 0)), 1);
}

TEST(ContinuumRemovalTest, LeavesInvalidBandsOutOfTheSpectrum) {
  const auto input = RowOfBands(rstU8, {{10, 10}, {10, 255}, {10, 10}, {50, 50}});
  input->view.noData = 255;
  const BandProperties centres{{c_name_Wavelength, {100.0, 200.0, 400.0, 500.0}}};
  const auto output = Apply(continuum, With(Described(input, centres)));
  EXPECT_EQ(output->view.pixelType, rstF32);
  ExpectValues(Read(output, 1), {0.5, hole});
  ExpectValues(Read(output, 2), {0.25, 0.25});
  ReadAs(output, rstU8, E_NOTIMPL);
  ExpectConsistentReads(Apply(continuum, With(Described(MakeRandomRasterWithHoles(4, rstS16), centres))));
  const auto marked = Described(Described(input, centres), {{c_name_IsBadBand, {{}, {}, {}, 1}}});
  ExpectValues(SpectrumOf(Apply(continuum, With(marked))), {1, 1, 1, hole});

  // The middle of a wavelength range has priority over the centre.
  const auto ranged = Described(Described(input, centres), {{c_name_WavelengthMin, {90.0, 380.0, 440.0, 490.0}},
                                                            {c_name_WavelengthMax, {110.0, 420.0, 460.0, 510.0}}});
  ExpectValues(Read(Apply(continuum, With(ranged)), 1), {0.25, hole});
  ExpectRefusal(continuum, With(Described(input, {{c_name_Wavelength, {100.0, 200.0}}})), E_FAIL, "Raster");
}

}  // namespace
}  // namespace tovi::test
