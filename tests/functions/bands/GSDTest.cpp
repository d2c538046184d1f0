// Ground sample distance. Expected distances on the ellipsoid were computed with pyproj's Geod.
#include "functions/bands/GSDFunctionArguments.h"
#include "tests/Cameras.h"
#include "tests/functions/bands/Bands.h"

namespace tovi::test {
namespace {

constexpr char gsd[] = "GSDFunction";

// Makes an image of ten by ten pixels of 0.001°, the first one at 2° east, 49° north.
ComPtr<Raster> Photograph() {
  const auto image = MakeRaster({.columns = 10, .rows = 10, .bands = {Values(100, 1)}, .left = -0.5, .top = 0.5});
  image->view.transform = MakeRationalTransform(TiltedCamera());
  image->view.grid = {{1.9995, 48.9905, 2.0095, 49.0005}, 10, 10, MakeSpatialReference("EPSG:4326")};
  return image;
}

TEST(GSDTest, MeasuresOnTheEllipsoidOrOnTheMap) {
  const auto output = Apply(gsd, With(Photograph()));
  ExpectConsistentReads(output);
  EXPECT_EQ(output->view.pixelType, rstF64);
  EXPECT_EQ(To<String>(output->BandProperty(c_name_BandName, 1)), u"dy");
  ExpectValues(SpectrumOf(output), {73.172526, 111.209738}, 1e-4);
  ExpectValues(SpectrumOf(Apply(gsd, With(Photograph(), {{u"Geodetic", false}}))), {0.001, 0.001}, 1e-9);

  // On its central meridian, UTM has a scale of 0.9996.
  const auto map = MakeRaster({1, 1, rstU8, {{1}}, /*left=*/499995, /*top=*/5000000, /*cellSize=*/10, "EPSG:32633"});
  ExpectValues(SpectrumOf(Apply(gsd, With(map))), {10 / 0.9996, 10 / 0.9996}, 1e-6);
  ExpectValues(SpectrumOf(Apply(gsd, With(NumberedBands(1)))), {hole, hole});  // not georeferenced
}

// Each pixel of a large raster has the same size as if it were measured alone, even if other pixels are not on the
// earth.
TEST(GSDTest, MeasuresEachPixelAsIfItWereAlone) {
  const struct {
    const char* reference;
    double left, top, cell;
  } cases[] = {{"EPSG:32633", 300000, 5000000, 1000}, {"EPSG:4326", 150, 91, 0.5}, {"ESRI:54009", 1.2e7, 8e6, 1e5}};
  for (const auto& [reference, left, top, cell] : cases) {
    const auto output = Apply(gsd, With(MakeRaster({64, 64, rstU8, {Values(4096, 1)}, left, top, cell, reference})));
    for (const int diagonal : {0, 3, 21, 40, 63}) {
      const auto alone =
          MakeRaster({1, 1, rstU8, {{1}}, left + diagonal * cell, top - diagonal * cell, cell, reference});
      const Values expected = SpectrumOf(Apply(gsd, With(alone)));
      for (const int band : {0, 1})
        ExpectValues({Read(output, band)[static_cast<std::size_t>(65 * diagonal)]},
                     {expected[static_cast<std::size_t>(band)]}, 2e-3);
    }
    // A window has exactly the same values.
    const auto window = output->Copy();
    const WKSPoint corner{left + 21 * cell, top - 5 * cell};
    window->view.grid = {
        {corner.x, corner.y - cell, corner.x + 40 * cell, corner.y}, 40, 1, output->view.grid.reference};
    const Values whole = Read(output), part = Read(window);
    EXPECT_TRUE(std::equal(part.begin(), part.end(), whole.begin() + 5 * 64 + 21)) << reference;
  }
}

// The ground rises by 50 m per 0.001° towards the east, and in the image, 100 m of height shift a point by one column.
// So a column covers 0.001° / 1.5.
TEST(GSDTest, TerrainShortensThePixelsThatFaceTheCamera) {
  Values heights;
  for (int i = 0; i < 900; ++i) heights.push_back(25 * (i % 30 - 10));
  const auto slope =
      MakeRaster({30, 30, rstF32, {heights}, /*left=*/1.9895, /*top=*/49.0105, /*cellSize=*/0.001, "EPSG:4326"});
  const auto image = Photograph();
  const auto output = Apply(gsd, With(image, {{u"DEM", ValueOf(slope)}, {u"ZFactor", 2.0}, {u"Geodetic", false}}));
  ExpectValues(SpectrumOf(output), {0.001 / 1.5, 0.001}, 2e-6);
  EXPECT_FALSE(ElevationRasterOf(image->view.transform));

  const auto high = Apply(gsd, With(image, {{u"ConstantZ", 150.0}, {u"ZOffset", 50.0}}));
  EXPECT_NEAR(high->view.grid.extent.xmin, 1.9975, 1e-9);  // 200 m shift the ground by two columns
  ExpectRefusal(gsd, With(image, {{u"DEM", u"/no/such.tif"}}), E_DEM, "DEM");
}

TEST(GSDTest, ComputesSinglePointsInTheUnitsOfTheirReference) {
  const auto function = CreateFunction(gsd);
  const auto arguments = CreateArguments(gsd, With(Photograph()));
  const auto point = MakePoint(222639, 6274861, MakeSpatialReference("EPSG:3857"));
  WKSPoint size;
  EXPECT_EQ(function.Query<IGSDFunction>()->ComputeGSD(point, VARIANT_FALSE, &size), E_PENDING);
  ASSERT_EQ(function->Bind(arguments), S_OK);
  ASSERT_EQ(function.Query<IGSDFunction>()->ComputeGSD(point, VARIANT_FALSE, &size), S_OK);
  // 111319.49 m per degree, and rows multiplied by 1 / cos 49°
  ExpectValues({size.x, size.y}, {111.3195, 169.6791}, 1e-3);

  const auto typed = arguments.Query<IGSDFunctionArguments>();
  VARIANT_BOOL isGeodetic = VARIANT_TRUE;
  typed->put_Geodetic(1);  // only VARIANT_TRUE, which is -1, means true
  typed->get_Geodetic(&isGeodetic);
  EXPECT_EQ(isGeodetic, VARIANT_FALSE);
}

TEST(GSDTest, RawBlocksHoldDistancesAndNotTheImage) {
  constexpr double left = 499995, top = 5000000, cell = 10;
  for (const auto& map : {MakeRaster({1, 1, rstU8, {{1}}, left, top, cell, "EPSG:32633"}),
                          MakeRaster({1, 1, rstF64, {{1}, {2}}, left, top, cell, "EPSG:32633"})}) {
    const auto block = PixelBlock::Create(1, 1, 2, rstF64);
    ASSERT_EQ(Query<IRawBlocks>(Apply(gsd, With(map))->view.Dataset())->ReadBlock(0, 0, /*level=*/0, block), S_OK);
    EXPECT_NEAR(block->Pixels<double>(0)[0], 10 / 0.9996, 1e-6);
  }
}

}  // namespace
}  // namespace tovi::test
