// Reflectance from the values of satellite images.
#include "platform/host/rasters/RasterInfo.h"
#include "platform/names/BandMeaning.h"
#include "platform/names/Names.h"
#include "tests/functions/bands/Bands.h"

namespace tovi::test {
namespace {

constexpr const char* function = "ReflectanceFunction";

// Both bands hold values from 0 to 255, so the same pixels fit rstU8, rstS16 and rstU16, and a
// test can change the type without changing the reflectances. Lists in `ofBands` have one entry
// per band. The fourth pixel is invalid in the first band only, so validity must be kept band by
// band.
ComPtr<Raster> Image(rstPixelType type, const BandProperties& ofBands, const Named& ofAll = {}) {
  return Described(
      MakeRaster({.columns = 4, .rows = 1, .type = type, .bands = {{0, 10, 200, hole}, {100, 50, 255, 1}}}), ofBands,
      ofAll);
}

// With a sun elevation of 30 degrees, the measured values are doubled.
const BandProperties gains{{c_name_ReflectanceGain, {0.002, 0.001}}, {c_name_ReflectanceBias, {-0.01, 0.05}}};
const Named sun{{c_name_SunElevation, 30.0}};

// The albedo is (gain * value + bias) / sin(30°). In the first band, 0 gives -0.01 / 0.5 = -0.02,
// so albedos below 0 are not clipped. In the second band, 255 gives (0.255 + 0.05) / 0.5 = 0.61.
TEST(Reflectance, ComesFromGainsAndTheSun) {
  const auto image = Image(rstU16, gains, sun);
  const auto albedo = Apply(function, {{u"Raster", ValueOf(image)}, {u"Albedo", true}});
  EXPECT_EQ(albedo->view.pixelType, rstF32);
  ExpectValues(Read(albedo, 0), {-0.02, 0.02, 0.78, hole}, 1e-6);
  ExpectValues(Read(albedo, 1), {0.3, 0.2, 0.61, 0.102}, 1e-6);
  // Reflectances cannot be calibrated again.
  ComPtr<BasicRasterDataset> twice;
  EXPECT_LT(Bind(function, {{u"Raster", ValueOf(albedo)}, {u"Albedo", true}}, twice), 0);

  // Integers are scaled so that they include reflectances below 0. The scale is declared, and the same function unpacks
  // them.
  const auto scaled = Apply(function, {{u"Raster", ValueOf(image)}});
  // Reflectance is the stored value times the scale plus the offset. So -0.02 is stored as (-0.02
  // + 0.1) / 0.00002 = 4000 and 0.78 as 44000, and 16 bits reach from -0.1 to about 1.21.
  EXPECT_EQ(To<double>(scaled->BandProperty(c_name_ValueScale, 0)), 0.00002);
  EXPECT_EQ(To<double>(scaled->BandProperty(c_name_ValueOffset, 0)), -0.1);
  // The packed image is not corrected for the sun a second time, which would turn 0.78 into 1.56.
  ExpectValues(Read(Apply(function, {{u"Raster", ValueOf(scaled)}, {u"Albedo", true}})), {-0.02, 0.02, 0.78, hole},
               1e-6);
  EXPECT_EQ(scaled->view.pixelType, rstU16);
  ExpectValues(Read(scaled, 0), {4000, 6000, 44000, hole});
  ExpectConsistentReads(scaled);
  // There is no offset for bytes, so -0.02 is clamped to 0. The others are rounded, not truncated:
  // 5.1 gives 5 and 198.9 gives 199.
  const auto asBytes = Apply(function, {{u"Raster", ValueOf(Image(rstU8, gains, sun))}});
  ExpectValues(Read(asBytes, 0), {0, 5, 199, hole});  // reflectances times 255
  // Signed input gets an unsigned output, as 44000 would exceed 32767, the largest rstS16 value.
  const auto fromSigned = Apply(function, {{u"Raster", ValueOf(Image(rstS16, gains, sun))}});
  EXPECT_EQ(fromSigned->view.pixelType, rstU16);
  ExpectValues(Read(fromSigned, 0), {4000, 6000, 44000, hole});
  // A given factor replaces the default scale and its offset: 0.3 becomes 30, and 10.2 is rounded
  // to 10.
  const auto percent = Apply(function, {{u"Raster", ValueOf(image)}, {u"ScaleFactor", 100}});
  ExpectValues(Read(percent, 1), {30, 20, 61, 10});
}

TEST(Reflectance, BandsWithoutAGivenGainUseThatOfTheImage) {
  const auto image = Described(MakeRaster({.columns = 1, .rows = 1, .type = rstU16, .bands = {{100}, {100}, {100}}}),
                               {{c_name_ReflectanceGain, {0.001, 0.001, 0.001}}}, sun);
  const auto expect = [&](const char16_t* given, const std::array<double, 3>& albedos) {
    const auto output =
        Apply(function, {{u"Raster", ValueOf(image)}, {u"ReflectanceGainValues", given}, {u"Albedo", true}});
    for (const int band : {0, 1, 2}) ExpectValues(Read(output, band), {albedos[static_cast<std::size_t>(band)]}, 1e-6);
  };
  // Two gains for three bands leave the last band to the image: 100 * 0.001 / 0.5 = 0.2.
  expect(u"0.002 0.003", {0.4, 0.6, 0.2});
  // A single gain is not a list that is too short. It applies to the three bands, and the image's
  // 0.001 is not used.
  expect(u"0.002", {0.4, 0.4, 0.4});
}

// Chander, Markham and Helder: pi L d^2 / (ESUN sin(elevation)).
TEST(Reflectance, ComesFromRadianceIfThereAreNoReflectanceGains) {
  const BandProperties radiance{{c_name_RadianceGain, {0.5, 2.0}}, {c_name_SolarIrradiance, {1000.0, 2000.0}}};
  Named about = sun;
  about.emplace_back(c_name_SunDistance, 1.01);
  // The single radiance bias is added in both bands: 10 * 0.5 + 10 = 15 in the first, 100 * 2 + 10
  // = 210 in the second.
  const Named arguments{
      {u"Raster", ValueOf(Image(rstU16, radiance, about))}, {u"RadianceBiasValues", u"10"}, {u"Albedo", true}};
  const double perRadiance = 3.14159265358979 * 1.01 * 1.01 / 0.5;
  ExpectValues(Read(Apply(function, arguments), 0),
               {10 * perRadiance / 1000, 15 * perRadiance / 1000, 110 * perRadiance / 1000, hole}, 1e-6);
  ExpectValues(Read(Apply(function, arguments), 1),
               {210 * perRadiance / 2000, 110 * perRadiance / 2000, 520 * perRadiance / 2000, 12 * perRadiance / 2000},
               1e-6);

  // Without a distance to the sun, it is computed from the date: 0.98326 on 4 January.
  about.back() = {c_name_AcquisitionDate, u"2020-01-04"};
  // The date has taken the place of the distance at the end of `about`, and the sun elevation
  // before it stays. No bias is given here, which counts as 0, so 100 has the radiance 200 instead
  // of 210.
  const Named dated{{u"Raster", ValueOf(Image(rstU16, radiance, about))}, {u"Albedo", true}};
  ExpectValues(
      Read(Apply(function, dated), 1),
      {200 * 3.14159265358979 * 0.98326 * 0.98326 / 0.5 / 2000, 100 * 3.14159265358979 * 0.98326 * 0.98326 / 0.5 / 2000,
       510 * 3.14159265358979 * 0.98326 * 0.98326 / 0.5 / 2000, 2 * 3.14159265358979 * 0.98326 * 0.98326 / 0.5 / 2000},
      1e-6);
}

// Reflectance is (value + offset) / quantification value, such as (0 - 100) / 1000 = -0.1. The
// image has no sun elevation, and needs none. The output is float although `Albedo` is not set.
TEST(Reflectance, UnpacksSentinel2) {
  const auto image = Image(rstU16, {{c_name_BOA_Add_Offset, {-100, 0}}},
                           {{c_name_SensorName, u"SENTINEL-2B MSI"}, {c_name_BOA_Quantification_Value, 1000.0}});
  const auto output = Apply(function, {{u"Raster", ValueOf(image)}});
  EXPECT_EQ(output->view.pixelType, rstF32);
  ExpectValues(Read(output, 0), {-0.1, -0.09, 0.1, hole}, 1e-7);
  ExpectValues(Read(output, 1), {0.1, 0.05, 0.255, 0.001}, 1e-7);
}

TEST(Reflectance, OneOffsetCountsForAllBands) {
  // Without a quantification value the divisor is 10000: (100 - 1000) / 10000 = -0.09. The second
  // band is read, because a lone offset that reached only the first band would go unnoticed there.
  const Variant image = ValueOf(Image(rstU16, /*ofBands=*/{}, {{c_name_SensorName, u"SENTINEL-2B MSI"}}));
  const auto with = [&](const char16_t* offsets) {
    return Named{{u"Raster", image}, {u"BOA_Add_OffsetValues", offsets}};
  };
  for (const char16_t* offsets : {u"-1000", u"-1000 -1000"})
    ExpectValues(Read(Apply(function, with(offsets)), 1), {-0.09, -0.095, -0.0745, -0.0999}, 1e-7);
  ComPtr<BasicRasterDataset> refused;
  EXPECT_EQ(Bind(function, with(u"-1000 -1000 -1000"), refused), E_INVALIDARG);
  EXPECT_NE(ErrorText().find(u"It has 3 numbers, and the raster has 2 bands"), String::npos) << ToUtf8(ErrorText());
}

TEST(Reflectance, UnpacksProductsThatDeclareAScale) {
  // Values become value * scale + offset, without a sun elevation: 200 * 0.001 - 0.2 = 0 in the
  // first band, 100 * 0.01 + 149 = 150 in the second.
  const BandProperties packing{{c_name_ValueScale, {0.001, 0.01}}, {c_name_ValueOffset, {-0.2, 149.0}}};
  const auto surface = Image(rstU16, packing, {{c_name_SensorName, u"LANDSAT_8"}});
  const auto albedo = Apply(function, {{u"Raster", ValueOf(surface)}, {u"Albedo", true}});
  ExpectValues(Read(albedo, 0), {-0.2, -0.19, 0, hole}, 1e-6);
  // Temperatures keep their unit, and are never converted to integers.
  BandProperties withUnit = packing;
  withUnit.push_back({c_name_ValueUnit, {{}, u"K"}});
  const auto output = Apply(function, {{u"Raster", ValueOf(Image(rstU16, withUnit))}});
  ExpectValues(Read(output, 1), {150, 149.5, 151.55, 149.01}, 1e-4);
  EXPECT_EQ(To<String>(output->BandProperty(c_name_ValueUnit, 1)), u"K");
}

// The gain -1 means that of the image.
TEST(Reflectance, CompletesItsArgumentsForOneImage) {
  const auto arguments = CreateArguments(
      function, {{u"Raster", ValueOf(Image(rstU16, gains, sun))}, {u"ReflectanceGainValues", u"0.5 -1"}});
  const auto apply = CreateFunction(function);
  // Bind writes the completed values back into `arguments`, so they can be read only after it.
  const auto expect = [&](const std::vector<double>& expectedGains, double expectedElevation) {
    ASSERT_EQ(apply->Bind(arguments), S_OK);
    Variant values, elevation;
    arguments->GetValue(u"ReflectanceGainValues", &values);
    arguments->GetValue(c_name_SunElevation, &elevation);
    EXPECT_EQ(NumbersOf(values), expectedGains);
    EXPECT_EQ(To<double>(elevation), expectedElevation);
  };
  // The second Bind finds the values that the first one filled in, and must arrive at the same
  // result.
  for (int bind = 0; bind < 2; ++bind) expect({0.5, 0.001}, 30);

  // Another image has its own sun elevation and gains, but values that the host has set apply to both.
  const BandProperties others{{c_name_ReflectanceGain, {7.0, 0.004}}, {c_name_ReflectanceBias, {0.0, 0.0}}};
  const auto other = Image(rstU16, others, {{c_name_SunElevation, 45.0}});
  arguments->PutValue(u"Raster", ValueOf(other));
  // 0.5 was given, so the 7.0 of this image has no effect. The second gain and the elevation had
  // been completed from the previous image, and must be replaced by 0.004 and 45.
  expect({0.5, 0.004}, 45);
  arguments->PutValue(c_name_SunElevation, Variant(60.0));
  arguments->PutValue(u"Raster", ValueOf(Image(rstU16, gains, sun)));
  // The elevation of this image is 30, but the 60 put by the host stays.
  expect({0.5, 0.001}, 60);

  // Packed reflectances are converted to floats, also after an image whose pixel type was kept.
  const auto packed = Image(rstU16, /*ofBands=*/{}, {{c_name_SensorName, u"Sentinel-2A"}});
  arguments->PutValue(u"Raster", ValueOf(packed));
  ASSERT_EQ(apply->Bind(arguments), S_OK);
  rstPixelType type = rstUnknown;
  ComPtr<IRasterInfo3> info;
  ASSERT_EQ(apply->get_RasterInfo(&info), S_OK);
  info->get_PixelType(&type);
  EXPECT_EQ(type, rstF32);
}

TEST(Reflectance, TakesARasterInPlaceOfArguments) {
  const auto image = Image(rstU16, gains, sun);
  EXPECT_EQ(CreateFunction(function)->Bind(image->Identity()), S_OK);
}

TEST(Reflectance, ConvertsTheHistogramToReflectances) {
  // Four bins from 0 to 200 are 50 wide. The first centre, 25, has the reflectance (0.05 - 0.01) /
  // 0.5 = 0.08.
  const auto image = Image(rstU16, gains, sun);
  for (const std::int32_t band : {0, 1})
    image->view.Dataset()->PutHistogram(band, MakeHistogram({0, 200, {1, 0, 2, 0}}));
  const auto output = Apply(function, {{u"Raster", ValueOf(image)}, {u"Albedo", true}});
  BandHistogram histogram;
  BandStatistics statistics;
  ASSERT_EQ(output->view.Dataset()->Histogram(0)->get_Values(&histogram), S_OK);
  ASSERT_EQ(output->view.Dataset()->Statistics(0)->get_Values(&statistics), S_OK);
  // The bins' centres 25 to 175 have the reflectances 0.08 to 0.68, which become the ends of the new histogram. The
  // statistics are computed from the centres of its bins, 0.155 to 0.605, of which the last one is empty.
  EXPECT_NEAR(histogram.low, 0.08, 1e-12);
  EXPECT_NEAR(histogram.high, 0.68, 1e-12);
  // The new bins are (0.68 - 0.08) / 4 = 0.15 wide and keep the counts 1, 0, 2, 0. The mean is
  // therefore (0.155 + 2 * 0.455) / 3 = 0.355.
  EXPECT_NEAR(statistics.minimum, 0.155, 1e-12);
  EXPECT_NEAR(statistics.maximum, 0.455, 1e-12);
  EXPECT_NEAR(statistics.mean, 0.355, 1e-12);
}

// Without a histogram, hosts get the possible range of reflectances, but a stretch uses the range of the image.
TEST(Reflectance, AStretchIgnoresThePossibleRange) {
  const auto albedo = Apply(function, {{u"Raster", ValueOf(Image(rstU16, gains, sun))}, {u"Albedo", true}});
  BandStatistics statistics;
  ASSERT_EQ(albedo->view.Dataset()->Statistics(0)->get_Values(&statistics), S_OK);
  EXPECT_EQ(statistics.minimum, -0.1);
  EXPECT_EQ(statistics.maximum, 1);
  const auto stretched =
      Apply("StretchFunction", {{u"Raster", ValueOf(albedo)}, {u"StretchType", 5}});  // minimum-maximum
  // The image ranges from -0.02 to 0.78, so 0.02 becomes 0.04 / 0.8 * 255 = 12.75. With the range
  // from -0.1 to 1, the darkest pixel would be about 18.5 instead of 0.
  ExpectValues(Read(stretched), {0, 12.75, 255, hole}, 1e-4);
}

// Large blocks use a lookup table.
TEST(Reflectance, LargeAndSmallBlocksHaveTheSamePixels) {
  constexpr std::int32_t side = 513;
  // The signed type has values from -100 to 100, so a lookup must also work for negative pixels.
  for (const rstPixelType type : {rstS8, rstU16}) {
    const double lowest = type == rstS8 ? -100 : 0;
    Values values;
    for (std::int32_t i = 0; i < side * side; ++i)
      values.push_back(i % 7 == 0 ? std::optional<double>() : lowest + i % 201);
    const auto image = Described(MakeRaster({.columns = side, .rows = side, .type = type, .bands = {values}}),
                                 {{c_name_ReflectanceGain, {0.002}}, {c_name_ReflectanceBias, {0.01}}}, sun);
    const auto output = Apply(function, {{u"Raster", ValueOf(image)}, {u"Albedo", true}});
    const Values whole = Read(output);
    // This comparison has no tolerance: both ways of reading must give identical floats and the
    // same holes.
    EXPECT_EQ(whole, Read(output, 0, /*blockSize=*/200));
    // Pixel 0 is a hole, so pixel 1 is checked. For rstS8 it is (-99 * 0.002 + 0.01) * 2 = -0.376.
    EXPECT_NEAR(*whole[1], ((lowest + 1) * 0.002 + 0.01) * 2, 1e-6);
  }
}

TEST(Reflectance, SaysWhatTheImageLacks) {
  const BandProperties radiance{{c_name_RadianceGain, {0.5, 2.0}}};
  Named withDistance = sun;
  withDistance.emplace_back(c_name_SunDistance, 1.0);
  // Each image lacks one thing that the calculation needs. A sun below the horizon counts as a
  // missing elevation. An image with neither kind of gain is reported as lacking the radiance
  // gain.
  const struct {
    ComPtr<Raster> image;
    HRESULT result;
  } cases[] = {
      {Image(rstU16, gains), E_SUN_ELEVATION},
      {Image(rstU16, gains, {{c_name_SunElevation, -5.0}}), E_SUN_ELEVATION},
      {Image(rstU16, radiance, sun), E_SUN_DISTANCE},
      {Image(rstU16, /*ofBands=*/{}, withDistance), E_RADIANCE_GAIN},
      {Image(rstU16, radiance, withDistance), E_SOLAR_IRRADIANCE},
  };
  for (const auto& each : cases) {
    ComPtr<BasicRasterDataset> output;
    EXPECT_EQ(Bind(function, {{u"Raster", ValueOf(each.image)}}, output), each.result);
  }
}

}  // namespace
}  // namespace tovi::test
