/*
 * Checks radiometric calibration and thermal noise removal on rasters of a few pixels, whose
 * results can be worked out by hand. Metadata is put together with `+` from `sentinel1` and the
 * tables that a test needs, `MakeProduct` joins it to the pixels, and `Calibrate` or `Apply` runs
 * the function whose output is read back. Both functions leave a trace in the metadata of their
 * result, so what a later run accepts depends on what ran before it.
 */
#include "platform/host/products/SARTexts.h"
#include "tests/functions/radar/Products.h"

namespace tovi::test {
namespace {

constexpr const char* calibration = "S1RadiometricCalibrationFunction";

const Named sentinel1 = lineTimes + Named{{c_name_SensorName, u"Sentinel-1B"}, {c_name_Unit, u"Amplitude"}};
// Gains of 1 to 5 along the first line, which increase by 1 in each line.
const Named gains = {{u"SAR_Calibration_CalibrationVectors", TableOf(u"sigmaNought", "1 5", "3 7")}};

// The default type fits tables named `sigmaNought`, such as `gains`. Another type needs its own
// table, or the function refuses the image.
ComPtr<Raster> Calibrate(const ComPtr<Raster>& image, std::int32_t type = toviSigmaNought) {
  return Apply(calibration, {{u"Raster", ValueOf(image)}, {u"CalibrationType", type}});
}

TEST(Sentinel1Test, SamplesAreDividedByTheGainAndSquared) {
  // Each sample is twice its gain, so every valid result is (2g / g)² = 4. The last two rows are
  // equal because the table ends at gains of 3 to 7 in the third row, and the fourth row has to
  // reuse them.
  const auto pixels = MakeRaster({.columns = 5, .rows = 4, .type = rstU16, .bands = {{2, 4, 6,  hole, 10,  //
                                                                                      4, 6, 8,  10,   12,  //
                                                                                      6, 8, 10, 12,   14,  //
                                                                                      6, 8, 10, 12,   14}}});
  const auto calibrated = Calibrate(MakeProduct(pixels, sentinel1 + gains));
  ExpectConsistentReads(calibrated);
  EXPECT_EQ(calibrated->view.pixelType, rstF32);
  EXPECT_EQ(To<double>(calibrated->view.noData), -9999);
  EXPECT_EQ(To<String>(calibrated->Property(c_name_Unit)), u"Intensity");
  ExpectValues(Read(calibrated), {4, 4, 4, hole, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4}, 1e-6);
}

TEST(Sentinel1Test, EachPolarisationHasItsOwnTable) {
  const auto pixels = MakeRaster({.columns = 2, .rows = 1, .type = rstU16, .bands = {{6, 4}, {6, 4}}});
  const auto image = MakeProduct(
      pixels, sentinel1 + Named{{u"SAR_Calibration_CalibrationVectors_VV", TableOf(u"betaNought", "2 2", "2 2")},
                                {u"SAR_Calibration_CalibrationVectors_VH", TableOf(u"betaNought", "1 1", "1 1")}});
  // The band names decide which table applies, not the order of the tables: band 0 is VH here
  // although the VV table comes first. With gain 1, band 0 gives 6² = 36 and 4² = 16. With gain 2,
  // band 1 gives 3² = 9 and 2² = 4.
  for (const auto& [band, name] : {std::pair(0, u"VH"), std::pair(1, u"VV")})
    ASSERT_EQ(image->view.Dataset()->SetBandProperty(c_name_BandName, band, Variant(name)), S_OK);
  const auto calibrated = Calibrate(image, toviBetaNought);
  ExpectConsistentReads(calibrated);
  ExpectValues(Read(calibrated, 0), {36, 16});
  ExpectValues(Read(calibrated, 1), {9, 4});

  // The function passes on the metadata of its image.
  ComPtr<IRasterFunction> function;
  ComPtr<IRadarAdapter> product;
  Query<IFunctionRasterDataset>(calibrated->view.Dataset())->get_Function(&function);
  ASSERT_EQ(function.Query<IRadarRasterFunction>()->GetRadarProperties(&product), S_OK);
  EXPECT_EQ(SARProperties(product).Dataset().Get(), image->view.Dataset());
  // A function that has not been applied to an image has no metadata to pass on.
  EXPECT_EQ(CreateFunction(calibration).Query<IRadarRasterFunction>()->GetRadarProperties(&product), E_FAIL);
}

TEST(Sentinel1Test, RefusesWhatItCannotCalibrate) {
  const auto pixels = MakeRaster({.columns = 1, .rows = 1, .bands = {{3}}});
  const auto expect = [&](const Named& keys, std::int32_t type, HRESULT code, TextView words) {
    ExpectRefusal(calibration, {{u"Raster", ValueOf(MakeProduct(pixels, keys))}, {u"CalibrationType", type}}, code,
                  words);
  };
  // `gains` alone lacks the sensor name, which is what this refusal is about.
  expect(gains, toviSigmaNought, E_NOT_SENTINEL1, u"Raster");
  expect(sentinel1, toviSigmaNought, E_FAIL, u"no calibration table");
  // A table exists, but only for sigma nought. It must not be used for another type.
  expect(sentinel1 + gains, toviBetaNought, E_FAIL, u"no calibration table");
  constexpr std::int32_t unknownType = 4;
  expect(sentinel1 + gains, unknownType, E_INVALIDARG, u"CalibrationType");
  // The metadata speaks of 2 rows but the raster has 1, so rows of the table can no longer be
  // matched to rows of pixels.
  expect(sentinel1 + gains + Named{{u"SAR_Product_Rows", 2}}, toviSigmaNought, E_FAIL, u"clip the image");
  const auto calibrated = Calibrate(MakeProduct(pixels, sentinel1 + gains));
  // `gains` has no table for beta nought either, yet the code is not the E_FAIL of a missing
  // table: the earlier calibration is reported first.
  ExpectRefusal(calibration, {{u"Raster", ValueOf(calibrated)}, {u"CalibrationType", toviBetaNought}}, E_INVALIDARG,
                u"already calibrated to 'Sigma nought'");

  // Without a calibration type, samples do not change, and can be calibrated later.
  const auto same = Calibrate(MakeProduct(pixels, sentinel1 + gains), toviNoCalibration);
  ExpectValues(Read(same), {3});
  // The run without a type must not count as a calibration, or this second run would be refused.
  // The gain is 1, so 3 becomes 9.
  ExpectValues(Read(Calibrate(same)), {9});
}

TEST(Sentinel1Test, NoiseIsSubtractedBeforeOrAfterCalibration) {
  // The noise is a power in the units of the squared, uncalibrated samples.
  const Named noise = {{u"SAR_Noise_NoiseVectors", TableOf(u"noiseLut", "36 36", "36 36")}};
  const Named twos = {{u"SAR_Calibration_CalibrationVectors", TableOf(u"sigmaNought", "2 2", "2 2")}};
  const auto pixels = MakeRaster({.columns = 3, .rows = 1, .type = rstU16, .bands = {{10, 2, hole}}});
  const auto image = MakeProduct(pixels, sentinel1 + twos + noise);
  const auto denoise = [](const ComPtr<Raster>& raster) {
    return Apply("S1ThermalNoiseRemovalFunction", {{u"Raster", ValueOf(raster)}});
  };
  const auto denoised = denoise(image);
  ExpectConsistentReads(denoised);
  ExpectValues(Read(denoised), {64, 0, hole});  // 10² - 36, and 0 because 2² is less than 36
  // Denoised samples are powers already, so calibration must not square them again. It only
  // divides by the squared gain: 64 / 2² = 16.
  ExpectValues(Read(Calibrate(denoised)), {16, 0, hole});
  // In this order the noise has to be calibrated too: (10 / 2)² - 36 / 2² = 25 - 9 = 16. The
  // second sample gives 1 - 9, which is cut off at 0.
  ExpectValues(Read(denoise(Calibrate(image))), {16, 0, hole});

  const auto refused = [](const ComPtr<Raster>& raster, HRESULT code, TextView words) {
    ExpectRefusal("S1ThermalNoiseRemovalFunction", {{u"Raster", ValueOf(raster)}}, code, words);
  };
  const char16_t* const again = u"has already been performed";
  refused(denoised, E_INVALIDARG, again);
  // Calibration must hand on the record of the noise removal, or noise could be subtracted twice.
  refused(Calibrate(denoised), E_INVALIDARG, again);
  refused(MakeProduct(pixels, sentinel1 + noise + Named{{u"SAR_Product_ThermalNoiseCorrectionPerformed", true}}),
          E_INVALIDARG, again);
  refused(MakeProduct(pixels, sentinel1), E_FAIL, u"no table of noise");
  // This table has the right name and shape. Only its tiny values set it apart from a usable one.
  const Named early = {{u"SAR_Noise_NoiseVectors", TableOf(u"noiseLut", "1.2e-09 3e-09", "1.2e-09 3e-09")}};
  refused(MakeProduct(pixels, sentinel1 + early), E_FAIL, u"July 2015");
  refused(MakeProduct(pixels, noise), E_NOT_SENTINEL1, u"Raster");
}

// A composite has the metadata of its first product.
TEST(Sentinel1Test, NoiseOfOnePolarisationIsNotSubtractedFromAnother) {
  const auto product = [](const char16_t* polarisation) {
    const auto image = MakeProduct(MakeRaster({.columns = 1, .rows = 1, .bands = {{3}}}),
                                   sentinel1 + Named{{u"SAR_Product_Polarisation", polarisation},
                                                     {u"SAR_Noise_NoiseVectors", TableOf(u"noiseLut", "2 2", "2 2")}});
    // The band name has to agree with the polarisation in the metadata for the noise table to
    // apply, as in the result 3² - 2 = 7 below.
    EXPECT_EQ(image->view.Dataset()->SetBandProperty(c_name_BandName, 0, Variant(polarisation)), S_OK);
    return image;
  };
  const auto first = product(u"VV"), second = product(u"VH");
  ExpectValues(Read(Apply("S1ThermalNoiseRemovalFunction", {{u"Raster", ValueOf(first)}})), {7});
  const ComPtr<IArray> products = MakeObjectArray();
  for (const ComPtr<Raster>& image : {first, second}) products->Add(ObjectOf<IUnknown>(ValueOf(image)));
  const auto both = Apply("CompositeBandFunction", {{u"Rasters", products}});
  // Band 0 is VV and fits the table, but band 1 is VH and has none. One such band is enough to
  // refuse the whole image.
  ExpectRefusal("S1ThermalNoiseRemovalFunction", {{u"Raster", ValueOf(both)}}, E_FAIL, u"no table of noise");
}

TEST(Sentinel1Test, ComplexSamplesKeepTheirPhase) {
  const auto part = [](const Values& values) {
    return ValueOf(MakeRaster({.columns = 3, .rows = 1, .type = rstS16, .bands = {values}}));
  };
  const auto pairs =
      Apply("ComplexFunction",
            {{u"Raster", part({6, 0, 1})}, {u"ImaginaryRaster", part({-8, 0, hole})}, {u"ValueType", u"Complex"}});
  // The table for gamma nought is called `gamma`, without the ending that the other two have.
  const auto image =
      MakeProduct(pairs, sentinel1 + Named{{c_name_Unit, u"Complex"},
                                           {u"SAR_Calibration_CalibrationVectors", TableOf(u"gamma", "2 2", "2 2")}});
  const auto calibrated = Calibrate(image, toviGammaNought);
  ExpectConsistentReads(calibrated);
  EXPECT_EQ(calibrated->view.pixelType, rstComplexF32);
  EXPECT_EQ(To<String>(calibrated->Property(c_name_Unit)), u"Complex");
  const auto block = PixelBlock::Create(3, 1, 1, rstComplexF32);
  ASSERT_EQ(calibrated->Read(0, 0, *block), S_OK);
  const float* const values = block->Pixels<float>(0);
  // Real and imaginary parts alternate. 6 - 8i is divided by the gain 2 but not squared, since
  // squaring would lose the phase.
  const float expected[] = {3, -4, 0, 0};
  for (std::size_t i = 0; i < std::size(expected); ++i) EXPECT_EQ(values[i], expected[i]) << i;
  // Only the imaginary part is missing here, which makes the whole sample invalid.
  EXPECT_FALSE(block->Mask(0).IsValid(2));
}

}  // namespace
}  // namespace tovi::test
