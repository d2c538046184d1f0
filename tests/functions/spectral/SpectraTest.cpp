// Sources of reference spectra, and functions that use them. render/unmixing.py compares with scipy.
#include <numbers>

#include "platform/host/documents/Json.h"
#include "platform/host/geometry/Shape.h"
#include "platform/host/tables/MemoryTable.h"
#include "platform/names/Names.h"
#include "tests/Cubes.h"
#include "tests/functions/bands/Bands.h"

namespace tovi::test {
namespace {

constexpr const char* unmixing = "SpectralUnmixingFunction";
constexpr const char* mapper = "SpectralAngleMapperFunction";

String NameOfBand(const ComPtr<Raster>& raster, std::int32_t band) {
  return To<String>(raster->BandProperty(c_name_BandName, band));
}

// Two materials, each of which has a single bright band. The 99 is ignored, because it is beyond NumberOfBands.
constexpr const char16_t* soilAndWater =
    uR"({"ToviEndmemberDefinitionFile": 1, "NumberOfEndmembers": 2,
  "NumberOfBands": 2, "Endmembers": [{"Name": "Soil", "SpectralProfile": [10, 0, 99]}, {"ID": 12,
  "SpectralProfile": [0, 10]}]})";

// Read by columns, the pixels are (3, 7), (20, 0), (hole, 5) and (0, 0). Both profiles have a
// single 10 in a band of their own, so without constraints a fraction is the pixel's value divided
// by 10.
const Picture mixtures{.columns = 4, .rows = 1, .bands = {{3, 20, hole, 0}, {7, 0, 5, 0}}};

TEST(SpectralUnmixing, GivesAFractionForEachMaterial) {
  const struct {
    bool isNonNegative, sumsToOne;
    // One list for each material, with a value for each pixel of mixtures. The pixel (20, 0) gives
    // 2 and 0. If the sum has to be 1, the excess of 1 is shared equally, which gives 1.5 and
    // -0.5, and if negative fractions are excluded as well, 1 and 0 remain. The black pixel has
    // fractions of 0 without the sum, and 0.5 each with it. A hole in one band makes both
    // fractions holes.
    std::vector<Values> fractions;
  } cases[] = {
      {false, false, {{0.3, 2, hole, 0}, {0.7, 0, hole, 0}}},
      {true, false, {{0.3, 2, hole, 0}, {0.7, 0, hole, 0}}},
      {false, true, {{0.3, 1.5, hole, 0.5}, {0.7, -0.5, hole, 0.5}}},
      {true, true, {{0.3, 1, hole, 0.5}, {0.7, 0, hole, 0.5}}},
  };
  for (const auto& each : cases) {
    const auto output = Apply(unmixing, {{u"Raster", ValueOf(MakeRaster(mixtures))},
                                         {u"SpectralProfileDefinition", soilAndWater},
                                         {u"NonNegative", each.isNonNegative},
                                         {u"SumToOne", each.sumsToOne}});
    // The loop below reads band 1, so the test has to stop here if there are fewer bands.
    ASSERT_EQ(output->BandCount(), 2);
    EXPECT_EQ(output->view.pixelType, rstF64);
    EXPECT_EQ(NameOfBand(output, 0), u"Soil");
    // The second material has no Name in the definition, so its band is named after its ID, 12.
    EXPECT_EQ(NameOfBand(output, 1), u"ID_12");
    for (std::int32_t band = 0; band < 2; ++band)
      ExpectValues(Read(output, band), each.fractions[static_cast<std::size_t>(band)], 1e-12);
  }
}

// Makes a polygon over one cell of the first row for each class, 1, 2 and so on.
ComPtr<ITable> MakePolygons(const std::vector<double>& lefts) {
  RowMap rows;
  for (const double left : lefts) {
    // The class is computed before the row is added, so the first polygon gets 1. The same number
    // is the row's key in the map, and its ID column is left empty.
    const auto classValue = static_cast<std::int32_t>(rows.size()) + 1;
    // The corners are left, bottom, right and top. The first row of a raster made without a
    // position lies between 0 and -1, with cells one unit wide, so a left of 1 covers the second
    // pixel.
    const ComPtr<IGeometry> shape = MakePolygon({left, -1, left + 1, 0}, /*reference=*/nullptr);
    rows.emplace(classValue, std::make_shared<const RowValues>(RowValues{{}, classValue, Variant(shape)}));
  }
  return MakeMemoryTable(
             MakeFields({{.name = u"ID", .type = toviFieldOID},
                         {.name = u"Classvalue", .type = toviFieldInteger},
                         {.name = u"Shape", .type = toviFieldGeometry, .geometryType = toviGeometryPolygon}}),
             u"Areas", std::move(rows))
      .Query<ITable>();
}

// The first pixel is soil and the second one water. They look different on the second day. The third pixel is a
// mixture. On the third day, a cloud covers the water.
TEST(SpectralUnmixing, LearnsFromPolygonsOnEachSlice) {
  // Class 1 lies on the first pixel and class 2 on the second one, on all three days. The means
  // are taken anew from each slice: soil is (10, 0) on the first day, but (0, 20) on the second.
  const ComPtr<ITable> polygons = MakePolygons({0, 1});
  const auto cube = MakeCube({MakeRaster({.columns = 3, .rows = 1, .bands = {{10, 0, 5}, {0, 10, 5}}}),
                              MakeRaster({.columns = 3, .rows = 1, .bands = {{0, 20, 15}, {20, 0, 5}}}),
                              MakeRaster({.columns = 3, .rows = 1, .bands = {{10, hole, 5}, {0, hole, 5}}})});
  const Named arguments{{u"Raster", ValueOf(cube)}, {u"TrainingFeature", Variant(polygons)}};
  const auto fractions = Apply(unmixing, arguments);
  ExpectValues(Read(At(fractions, u"StdTime", 1)), {1, 0, 0.5}, 1e-12);
  // The third pixel, (15, 5), is a quarter of the soil (0, 20) and three quarters of the water
  // (20, 0). With the means of the first day, its fraction of soil would be 1.5.
  ExpectValues(Read(At(fractions, u"StdTime", 2)), {1, 0, 0.25}, 1e-12);
  // Without a mean for water nothing can be estimated in this slice, so even the pixel of pure
  // soil becomes a hole. The other slices are not affected.
  ExpectValues(Read(At(fractions, u"StdTime", 3)), {hole, hole, hole});
  // The angle between (15, 5) and the soil (0, 20) has the tangent 15 / 5, hence atan(3). The
  // second pixel is at a right angle to soil.
  ExpectValues(Read(At(Apply(mapper, arguments), u"StdTime", 2)), {0, std::numbers::pi / 2, std::atan(3)}, 1e-12);
}

// Unlike a slice of a cube, which becomes holes, a single image without pixels for a class is
// refused when the function is bound.
TEST(SpectralUnmixing, RefusesAClassThatTheImageDoesNotShow) {
  const Variant image = ValueOf(MakeRaster({.columns = 3, .rows = 1, .bands = {{10, 0, hole}, {0, 10, 5}}}));
  // Cell 2 exists, but has a hole in the first band, and a pixel needs all its bands to count for
  // a mean.
  for (const double elsewhere : {2.0, 50.0})  // on the missing pixel, and outside the image
    for (const char* function : {unmixing, mapper}) {
      ComPtr<BasicRasterDataset> refused;
      // The error text outlasts a call. Without this, the text of the round before could satisfy
      // the check for the class's name.
      ClearErrors();
      EXPECT_EQ(
          Bind(function, {{u"Raster", image}, {u"TrainingFeature", Variant(MakePolygons({0, elsewhere}))}}, refused),
          E_TRAINING_MEANS);
      EXPECT_NE(ErrorText().find(u"class \"2\""), String::npos) << ToUtf8(ErrorText());
    }
}

TEST(SpectralUnmixing, WorksWithOneMaterial) {
  // This definition has neither a Name nor an ID for its material, and neither is required.
  const char16_t* soil =
      uR"({"ToviEndmemberDefinitionFile": 1, "NumberOfEndmembers": 1, "NumberOfBands": 2,
      "Endmembers": [{"SpectralProfile": [2, 1]}]})";
  for (const bool isNonNegative : {false, true})
    for (const bool sumsToOne : {false, true}) {
      // The pixels (4, 2) and (-4, -2) are exact multiples of the profile (2, 1), by 2 and -2. The
      // second one becomes 0 if fractions may not be negative.
      const Named arguments{{u"Raster", ValueOf(MakeRaster({.columns = 2, .rows = 1, .bands = {{4, -4}, {2, -2}}}))},
                            {u"SpectralProfileFile", soil},
                            {u"NonNegative", isNonNegative},
                            {u"SumToOne", sumsToOne}};
      ComPtr<BasicRasterDataset> refused;
      // A single fraction that has to make up the whole sum is 1 for any pixel, so this
      // combination is refused for both values of NonNegative.
      if (sumsToOne) EXPECT_EQ(Bind(unmixing, arguments, refused), E_INVALIDARG);  // there is nothing to estimate
      else ExpectValues(Read(Apply(unmixing, arguments)), {2, isNonNegative ? 0 : -2}, 1e-12);
    }
}

// The constraints must not turn an infinite value into a plausible fraction such as 0 or 1. One
// infinite band, of either sign, makes the fractions of both materials holes, while the pixel (3,
// 7) between them keeps 0.3 and 0.7.
TEST(SpectralUnmixing, GivesNoFractionsOfInfinitePixels) {
  const double infinite = std::numeric_limits<double>::infinity();
  const auto image = MakeRaster({.columns = 3, .rows = 1, .bands = {{infinite, 3, 1}, {1, 7, -infinite}}});
  for (const bool isNonNegative : {false, true})
    for (const bool sumsToOne : {false, true}) {
      const auto output = Apply(unmixing, {{u"Raster", ValueOf(image)},
                                           {u"SpectralProfileFile", soilAndWater},
                                           {u"NonNegative", isNonNegative},
                                           {u"SumToOne", sumsToOne}});
      for (const std::int32_t band : {0, 1})
        ExpectValues(Read(output, band), {hole, band == 0 ? 0.3 : 0.7, hole}, 1e-12);
    }
}

TEST(SpectralUnmixing, ReadsConsistently) {
  // One flag sets both constraints, so the reads are compared without constraints and with both of
  // them.
  for (const bool isNonNegative : {false, true})
    ExpectConsistentReads(Apply(unmixing, {{u"Raster", ValueOf(MakeRandomRasterWithHoles(2))},
                                           {u"SpectralProfileFile", soilAndWater},
                                           {u"NonNegative", isNonNegative},
                                           {u"SumToOne", isNonNegative}}));
}

TEST(SpectralUnmixing, SaysWhatIsWrongWithADefinition) {
  // The cases also fix the order of the checks. The definition for 3 bands lacks a list of
  // endmembers too, but fails for its bands, because mixtures has 2. An empty list that agrees
  // with its count of 0 means that there are no endmembers, whereas a list shorter than its count,
  // or a missing one, is a wrong list. A profile with fewer values than bands passes these checks
  // and fails with E_FAIL.
  const struct {
    const char16_t* definition;
    HRESULT result;
  } cases[] = {
      {u"", E_NO_ENDMEMBERS},
      {u"/nowhere.json", E_NO_ENDMEMBERS},
      {u"{}", E_ENDMEMBER_KIND},
      {uR"({"FileType": "Photograph"})", E_ENDMEMBER_KIND},
      {uR"({"ToviEndmemberDefinitionFile": 1, "NumberOfBands": 2})", E_ENDMEMBERS},
      {uR"({"ToviEndmemberDefinitionFile": 1, "NumberOfBands": 3, "NumberOfEndmembers": 0})", E_ENDMEMBER_BANDS},
      {uR"({"ToviEndmemberDefinitionFile": 1, "NumberOfBands": 2, "NumberOfEndmembers": 0, "Endmembers": []})",
       E_NO_ENDMEMBERS},
      {uR"({"ToviEndmemberDefinitionFile": 1, "NumberOfBands": 2, "NumberOfEndmembers": 2, "Endmembers": [{}]})",
       E_ENDMEMBERS},
      {uR"({"ToviEndmemberDefinitionFile": 1, "NumberOfBands": 2, "NumberOfEndmembers": 1,
            "Endmembers": [{"SpectralProfile": [1]}]})",
       E_FAIL},
      {uR"({"ToviClassifierDefinitionFile": 1})", E_ENDMEMBER_CLASSES},
  };
  // Both functions take their spectra from the same arguments, so they must report the same code
  // for the same document.
  for (const auto& each : cases)
    for (const char* function : {unmixing, mapper}) {
      ComPtr<BasicRasterDataset> output;
      const Variant image = ValueOf(MakeRaster(mixtures));
      EXPECT_EQ(Bind(function, {{u"Raster", image}, {u"SpectralProfileFile", each.definition}}, output), each.result)
          << ToUtf8(each.definition);
    }
}

// The first pixel is soil, the second one water, and the third one half of each, except in the second band, which is
// noise.
TEST(BadBands, AreLeftOutOfSpectra) {
  // Only the second band is marked as bad; the empty entries leave the others unmarked. Without it
  // the pixels are (0.4, 0), (0, 0.4) and (0.2, 0.2). If the 900, 70 and 5 counted, they would
  // outweigh the other bands by far.
  const auto image =
      Described(MakeRaster({.columns = 3, .rows = 1, .bands = {{0.4, 0, 0.2}, {900, 70, 5}, {0, 0.4, 0.2}}}),
                {{c_name_IsBadBand, {{}, 1, {}}}, {c_name_Wavelength, {400.0, 500.0, 600.0}}});
  // Each source describes the same two materials. A definition may count all three bands, in which
  // case its values 8 and 3 for the bad band are dropped, or just the two good ones, which are
  // then matched in order. The library has to be the last source, because the loop below stops
  // there.
  const Named sources[] = {
      {{u"TrainingFeature", Variant(MakePolygons({0, 1}))}},
      {{u"SpectralProfileFile",
        uR"({"ToviEndmemberDefinitionFile": 1, "NumberOfEndmembers": 2, "NumberOfBands": 3,
        "Endmembers": [{"SpectralProfile": [0.4, 8, 0]}, {"SpectralProfile": [0, 3, 0.4]}]})"}},
      // without the bad band
      {{u"SpectralProfileFile",
        uR"({"ToviEndmemberDefinitionFile": 1, "NumberOfEndmembers": 2, "NumberOfBands": 2,
        "Endmembers": [{"SpectralProfile": [0.4, 0]}, {"SpectralProfile": [0, 0.4]}]})"}},
      {{u"SpectralProfileFile",
        uR"({"FileType": "TOVI Spectral Library", "Wavelengths": [400, 500, 600], "Spectra": [
        {"Name": "Soil", "Values": [0.4, 8, 0]}, {"Name": "Water", "Values": [0, 3, 0.4]}]})"}},
  };
  for (const Named& source : sources) {
    ExpectValues(Read(Apply(unmixing, With(image, source))), {1, 0, 0.5}, 1e-12);
    // The loop runs over references into the array, so the address tells which source this is. The
    // mapper refuses a library with E_ENDMEMBER_KIND.
    if (&source == std::end(sources) - 1) break;  // angles cannot be measured to libraries
    // The third pixel, (0.2, 0.2), lies halfway between the two axes, at 45 degrees to the soil.
    ExpectValues(Read(Apply(mapper, With(image, source))), {0, std::numbers::pi / 2, std::numbers::pi / 4}, 1e-12);
  }
  // If all bands are bad, no spectrum is left to compare. The error names the raster, not the
  // definition, which fits its two bands.
  const auto useless = Described(MakeRaster(mixtures), {{c_name_IsBadBand, {1, 1}}});
  ExpectRefusal(unmixing, With(useless, {{u"SpectralProfileFile", soilAndWater}}), E_INVALIDARG, "Raster");
}

// The library was measured at other wavelengths, and in percent.
TEST(SpectralUnmixing, ConvertsALibraryToTheBandsOfTheImage) {
  // The pixels are (51, 153) and (102, 51). Divided by 255, they are (0.2, 0.6) and (0.4, 0.2),
  // which are the leaf and the sand.
  const auto image = Described(MakeRaster({.columns = 2, .rows = 1, .type = rstU8, .bands = {{51, 102}, {153, 51}}}),
                               {{c_name_Wavelength, {500.0, 700.0}}});
  // The image's 500 nm is 0.5 um, halfway between the library's 0.4 and 0.6, so the leaf has (10 +
  // 30) / 2 = 20 there, and 0.2 after its ScaleFactor. At 700 nm it has (30 + 90) / 2 = 60, or
  // 0.6. The factor belongs to one spectrum: the sand has none and is taken as it is. The case of
  // the letters in FileType does not matter.
  const char16_t* library =
      uR"({"FileType": "envi spectral library", "WavelengthUnit": "um",
    "Wavelengths": [0.4, 0.6, 0.8], "Spectra": [
      {"Name": "Leaf", "ScaleFactor": 0.01, "Values": [10, 30, 90]}, {"Name": "Sand", "Values": [0.4, 0.4, 0]}]})";
  // At 500 and 700 nm the leaf has 0.2 and 0.6, the sand 0.4 and 0.2; a byte holds them times 255.
  const auto output = Apply(unmixing, {{u"Raster", ValueOf(image)}, {u"SpectralProfileFile", library}});
  ExpectValues(Read(output, 0), {1, 0}, 1e-12);
  ExpectValues(Read(output, 1), {0, 1}, 1e-12);

  ComPtr<BasicRasterDataset> refused;
  EXPECT_EQ(Bind(mapper, {{u"Raster", ValueOf(image)}, {u"SpectralProfileFile", library}}, refused), E_ENDMEMBER_KIND);
}

// The leaf has reflectances of 0.2 and 0.6, and the sand 0.4 and 0.2, whatever the brightest pixel of the image is.
TEST(SpectralUnmixing, ComparesALibraryWithReflectance) {
  // Without wavelengths, the values of a spectrum belong to the bands in their order.
  const char16_t* library =
      uR"({"FileType": "TOVI Spectral Library", "Spectra": [
      {"Name": "Leaf", "Values": [0.2, 0.6]}, {"Name": "Sand", "Values": [0.4, 0.2]}]})";
  // The second pixel, (0.3, 0.4), is the mean of leaf and sand, so each has a fraction of 0.5.
  const auto reflectance =
      Described(MakeRaster({.columns = 2, .rows = 1, .type = rstF32, .bands = {{0.2, 0.3}, {0.6, 0.4}}}), {});
  // A stored value becomes a reflectance by scale and offset: 3000 * 0.0001 - 0.1 = 0.2, and 7000
  // gives 0.6. The pixels are therefore those of the other image.
  const auto packed =
      Described(MakeRaster({.columns = 2, .rows = 1, .type = rstU16, .bands = {{3000, 4000}, {7000, 5000}}}),
                {{c_name_ValueScale, {1e-4, 1e-4}}, {c_name_ValueOffset, {-0.1, -0.1}}});
  for (const auto& image : {reflectance, packed}) {
    // With statistics the dataset knows its brightest pixel, 0.6 or 7000. The fractions would be
    // wrong if the pixels were scaled by it.
    ASSERT_EQ(Query<IRasterDatasetEdit3>(image->view.Dataset())->ComputeStatistics(/*level=*/0), S_OK);
    const auto output = Apply(unmixing, {{u"Raster", ValueOf(image)}, {u"SpectralProfileFile", library}});
    ExpectValues(Read(output, 0), {1, 0.5}, 1e-6);
    ExpectValues(Read(output, 1), {0, 0.5}, 1e-6);
  }
}

// In a brighter and tilted spectrum, the leaf's absorption at 500 nm is the same share of the continuum.
TEST(SpectralUnmixing, ComparesALibraryWithoutContinuum) {
  // The continuum of the first pixel runs from 0.2 to 0.4 and is 0.3 at 500 nm, where the pixel
  // has 0.15, a share of 0.5. That is the leaf's share, 5 of 10. The second pixel has a share of
  // 0.9, which is 0.2 * 0.5 + 0.8 * 1, since the sand is flat.
  const auto image = Described(MakeRaster({.columns = 2, .rows = 1, .bands = {{0.2, 1}, {0.15, 0.9}, {0.4, 1}}}),
                               {{c_name_Wavelength, {400.0, 500.0, 600.0}}});
  const char16_t* library =
      uR"({"FileType": "TOVI Spectral Library", "Wavelengths": [400, 500, 600], "Spectra": [
      {"Name": "Leaf", "ScaleFactor": 0.01, "Values": [10, 5, 10]}, {"Name": "Sand", "Values": [0.4, 0.4, 0.4]}]})";
  const auto output = Apply(unmixing, {{u"Raster", ValueOf(image)},
                                       {u"SpectralProfileFile", library},
                                       {u"ContinuumRemoval", true},
                                       {u"NonNegative", true},
                                       {u"SumToOne", true}});
  ExpectValues(Read(output, 0), {1, 0.2}, 1e-6);
  ExpectValues(Read(output, 1), {0, 0.8}, 1e-6);
}

TEST(SpectralAngleMapper, MeasuresAnglesInRadians) {
  const auto image = MakeRaster({.columns = 4, .rows = 1, .bands = {{3, 5, 0, 0.2}, {0, 5, 0, 0.6}}});
  const auto output = Apply(mapper, {{u"Raster", ValueOf(image)}, {u"SpectralProfileDefinition", soilAndWater}});
  constexpr double right = 1.5707963267948966;
  // An angle does not depend on brightness, so (3, 0) has an angle of 0 to the soil (10, 0). The
  // black pixel has no direction and becomes a hole, although unmixing gives it fractions. For
  // (0.2, 0.6) the angles are atan(3) to soil and atan(1/3) to water.
  ExpectValues(Read(output, 0), {0, right / 2, hole, 1.2490457723982544}, 1e-12);
  ExpectValues(Read(output, 1), {right, right / 2, hole, 0.3217505543966422}, 1e-12);
  ExpectConsistentReads(output);
}

TEST(SpectralConversion, MultipliesThePixelsByAMatrix) {
  const auto image =
      MakeRaster({.columns = 3, .rows = 1, .type = rstU8, .bands = {{1, 200, 9}, {2, 200, 9}, {9, 0, hole}}});
  // The nine numbers are three rows, one for each output band, with a factor for each input band.
  // The first pixel, (1, 2, 9), gives 1.5, 3 and 9 - 2 = 7, and the second one, (200, 200, 0),
  // gives 200, 400 and -200 before clamping.
  const Named arguments{
      {u"Raster", ValueOf(image)}, {u"ConversionMatrix", u"0.5 0.5 0 1 1 0 0 -1 1"}, {u"IsPseudoColorOutput", true}};
  const auto output = Apply("SpectralConversionFunction", arguments);
  ExpectConsistentReads(output);
  EXPECT_EQ(output->view.pixelType, rstU8);
  // The third pixel lacks its third band. It is a hole in this band too, even though that band's
  // factor is 0 here.
  ExpectValues(Read(output, 0), {2, 200, hole});  // halves are rounded up
  ExpectValues(Read(output, 1), {3, 255, hole});  // values are clamped
  ExpectValues(Read(output, 2), {7, 0, hole});
  EXPECT_EQ(NameOfBand(output, 2), u"PseudoBlue");
  EXPECT_EQ(To<double>(output->BandProperty(c_name_WavelengthMin, 1)), 510);

  ComPtr<BasicRasterDataset> refused;
  // Four numbers make a matrix of 2 x 2, which does not fit three bands.
  EXPECT_EQ(
      Bind("SpectralConversionFunction", {{u"Raster", ValueOf(image)}, {u"ConversionMatrix", u"1 0 0 1"}}, refused),
      E_INVALIDARG);
}

}  // namespace
}  // namespace tovi::test
