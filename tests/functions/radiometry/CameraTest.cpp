// Physical quantities from images of drones and handheld cameras.
#include <fstream>

#include "platform/host/documents/PropertySet.h"
#include "tests/Folders.h"

namespace tovi::test {
namespace camera {

constexpr const char* function = "RadiometricFunction";

// Values of OutputRadiometricQuantityType and OutputTemperatureUnits.
constexpr std::int32_t digitalNumber = 0, radiance = 1, reflectance = 2, temperature = 4, inFahrenheit = 201;

Variant Properties(const Named& values) {
  const ComPtr<IPropertySet> set = MakePropertySet();
  for (const auto& [name, value] : values) set->SetProperty(name, value);
  return Variant(set);
}

ComPtr<Raster> Apply(const Picture& picture, const Named& properties, Named more = {}) {
  Picture unplaced = picture;  // pixel centres have integer coordinates, like in an image without georeferencing
  unplaced.left = -0.5;
  unplaced.top = 0.5;
  more.insert(more.end(),
              {{u"Raster", ValueOf(MakeRaster(unplaced))}, {u"RadiometricProperties", Properties(properties)}});
  return test::Apply(function, more);
}

const Picture counts{.columns = 3, .rows = 2, .type = rstU16, .bands = {{5000, 6000, 70, hole, 9000, 65000}}};

const Named redEdge{{u"Model", u"rededge"},         {u"BitsPerSample", 16},
                    {u"BlackLevel", u"4990, 5010"}, {u"ISOSpeed", 200},
                    {u"ExposureTime", 0.001},       {u"RadiometricCalibration", u"0.0002 1e-7 2e-5"},
                    {u"VignettingCenter", u"1 1"},  {u"VignettingPolynomial", u"0.1, -0.01"}};

// The radiance of a count p in row y is a1 / (gain * time * 65535) / V / (1 + a2 y / time - a3 y) * (p - black), with
// a1 to a3 from RadiometricCalibration. The vignetting is V = 1 + 0.1 r - 0.01 r^2 at the distance r from pixel (1, 1).
TEST(Radiometric, GivesRadianceOfMultispectralCameras) {
  const auto output = Apply(counts, redEdge, {{u"OutputRadiometricQuantityType", radiance}});
  const auto expected = [](double count, double distance, double row) {
    const double lens = 1 + 0.1 * distance - 0.01 * distance * distance;
    return 0.0002 / (2 * 0.001 * 65535) / lens / (1 + 1e-7 * row / 0.001 - 2e-5 * row) * (count - 5000);
  };
  ExpectValues(Read(output), {0, expected(6000, 1, 0), 0, hole, expected(9000, 0, 1), expected(65000, 1, 1)}, 1e-8);
  ExpectConsistentReads(output);

  // The measured irradiance, or a panel of known reflectance, converts radiance to reflectance.
  Named lit = redEdge;
  lit.emplace_back(u"DLSSpectralIrradiance", 0.5);
  const Named toReflectance{{u"OutputRadiometricQuantityType", reflectance}};
  EXPECT_NEAR(*Read(Apply(counts, lit, toReflectance))[4], expected(9000, 0, 1) * 3.14159265358979 / 0.5, 1e-8);
  lit.emplace_back(u"PanelReflectanceFactor", 5.0);
  EXPECT_NEAR(*Read(Apply(counts, lit, toReflectance))[4], expected(9000, 0, 1) * 5, 1e-8);
}

// Vignetting depends on the location on the sensor.
TEST(Radiometric, NeedsTheImagesOwnPixelsForRadiance) {
  Picture placed = counts;
  const auto bind = [&](std::int32_t quantity, bool enableFallback = false) {
    ComPtr<BasicRasterDataset> output;
    return Bind(function,
                {{u"Raster", ValueOf(MakeRaster(placed))},
                 {u"RadiometricProperties", Properties(redEdge)},
                 {u"OutputRadiometricQuantityType", quantity},
                 {u"EnableFallback", enableFallback}},
                output);
  };
  EXPECT_EQ(bind(radiance), S_OK);
  placed.reference = "EPSG:4326";
  EXPECT_EQ(bind(radiance), E_INVALIDARG);
  EXPECT_NE(ErrorText().find(u"lies on the map already"), String::npos) << ToUtf8(ErrorText());
  EXPECT_EQ(bind(digitalNumber), S_OK) << "values are not changed, whatever the georeferencing";
  EXPECT_EQ(bind(radiance, /*enableFallback=*/true), S_OK);
  placed.reference = nullptr;  // as with a world file
  placed.left = 4e5;
  placed.top = 5e6;
  EXPECT_EQ(bind(radiance), E_INVALIDARG);
}

TEST(Radiometric, GivesTemperatures) {
  const Named thermal{{u"OutputRadiometricQuantityType", temperature}};
  const Named fahrenheit{{u"OutputRadiometricQuantityType", temperature}, {u"OutputTemperatureUnits", inFahrenheit}};
  const Picture values{.columns = 2, .rows = 1, .type = rstU16, .bands = {{4000, 29315}}};
  // count / 40 - 100
  ExpectValues(Read(Apply(values, {{u"Model", u"WIRIS"}}, thermal)), {0, 632.875}, 1e-4);
  ExpectValues(Read(Apply(values, {{u"Model", u"WIRIS"}}, fahrenheit)), {32, 1171.175}, 1e-3);
  const Named altum{{u"Model", u"Altum"}, {u"XMP:Camera:BandName", u"lwir"}};
  ExpectValues(Read(Apply(values, altum, thermal)), {-233.15, 20}, 1e-4);  // from hundredths of a kelvin
  ExpectValues(Read(Apply(values, altum)), {4000, 29315});

  // A body at 30 degrees in surroundings at 20, of which it reflects a twentieth: S = 0.95 S(30) + 0.05 S(20).
  const double r1 = 17000, b = 1430, o = -6000, r2 = 0.0125;
  const auto countAt = [&](double celsius) { return r1 / (r2 * (std::exp(b / (celsius + 273.15)) - 1)) - o; };
  const double seen = 0.95 * countAt(30) + 0.05 * countAt(20);
  const Named planck{
      {u"Model", u"RJPEG"}, {u"PlanckR1", r1}, {u"PlanckB", u"1430 K"}, {u"PlanckF", 1},
      {u"PlanckO", o},      {u"PlanckR2", r2}, {u"Emissivity", 0.95},   {u"ReflectedApparentTemperature", u"20.0 C"}};
  ExpectValues(Read(Apply({.columns = 1, .rows = 1, .bands = {{seen}}}, planck, thermal)), {30}, 1e-4);
}

TEST(Radiometric, SaysWhatIsMissing) {
  const struct {
    const char16_t* missing;
    Named more;
    HRESULT result;
    const char16_t* message;
  } cases[] = {
      {u"ISOSpeed", {}, E_FAIL, u"Required radiometric property is missing or invalid: ISOSpeed."},
      {u"BlackLevel", {{u"BlackLevel", 5}}, E_INVALIDARG, u"missing or invalid: BlackLevel."},
      {u"",
       {{u"OutputRadiometricQuantityType", temperature}},
       E_RADIOMETRIC_QUANTITY,
       u"OutputRadiometricQuantityType"},
      {u"", {{u"OutputTemperatureUnits", /*no unit*/ 203}}, E_RADIOMETRIC_QUANTITY, u"OutputTemperatureUnits"},
  };
  for (const auto& each : cases) {
    Named properties = redEdge;
    std::erase_if(properties, [&](const auto& value) { return View(value.first) == each.missing; });
    Named arguments{{u"Raster", ValueOf(MakeRaster(counts))}};
    for (const auto& value : each.more)
      (View(value.first).starts_with(u"Output") ? arguments : properties).push_back(value);
    arguments.emplace_back(u"RadiometricProperties", Properties(properties));
    ComPtr<BasicRasterDataset> output;
    EXPECT_EQ(Bind(function, arguments, output), each.result) << ToUtf8(each.message);
    EXPECT_NE(ErrorText().find(each.message), String::npos) << ToUtf8(ErrorText());
    if (!View(each.missing).empty()) {  // the fallback returns the counts unchanged
      arguments.emplace_back(u"EnableFallback", true);
      ExpectValues(Read(test::Apply(function, arguments)), counts.bands[0]);
    }
  }
}

class ThermalImages : public FolderTest {};

// The camera maker's library, which tests/library/Dirp.cpp replaces, gets the whole file. The thermal image in the file
// may be smaller than the photo.
TEST_F(ThermalImages, AreReadByTheirMakersLibrary) {
  const String path =
      Store(u"DJI_0001.tif", {.columns = 4, .rows = 2, .type = rstU8, .bands = {Values(8, 1)}, .left = 0, .top = 2});
  std::ofstream(ToNative(path), std::ios::app | std::ios::binary)
      << "thermal:2 1 250";  // 2 × 1 pixels with counts from 250 on
  const Named dirp{{u"Model", u"DIRP"}, {u"FilePath", path}};
  const Picture picture{.columns = 4, .rows = 2, .type = rstU8, .bands = {Values(8, 1), Values(8, 1), Values(8, 1)}};
  const auto celsius = Apply(picture, dirp, {{u"OutputRadiometricQuantityType", temperature}});
  ASSERT_EQ(celsius->BandCount(), 1);
  ExpectValues(Read(celsius), {25, 25, 25.1, 25.1, 25, 25, 25.1, 25.1}, 1e-5);
  ExpectValues(Read(Apply(picture, dirp)), {250, 250, 251, 251, 250, 250, 251, 251});

  const auto broken = Apply(picture, {{u"Model", u"DIRP"}, {u"FilePath", PathOf(u"nowhere.jpg")}},
                            {{u"OutputRadiometricQuantityType", temperature}});
  const auto block = PixelBlock::Create(4, 2, 1, rstF32);
  EXPECT_EQ(broken->Read(0, 0, *block), E_FAIL);
  EXPECT_NE(ErrorText().find(u"Failed to open the file: "), String::npos);
}

}  // namespace camera
}  // namespace tovi::test
