/*
 * Tests the masking of radar images by an elevation model, which removes the sea, and by polygons,
 * which keep or remove what they cover. Geocoded images are small enough to be drawn as text and
 * compared as a whole. For images in the geometry of the radar, MiddleOnGround finds a place that
 * the image shows, the test lays an area or a coast there, and ExpectedPixel tells in which column
 * and line its edges must appear. Pixels within about one pixel of such an edge are mostly left
 * out of the comparison.
 */
#include "platform/host/geometry/Projecting.h"
#include "platform/host/geometry/Shape.h"
#include "platform/host/products/SARTexts.h"
#include "platform/host/tables/MemoryTable.h"
#include "platform/radar/RadarUtil.h"
#include "platform/radar/SARUtilCoordSys.h"
#include "platform/radar/SensorModelXform.h"
#include "tests/RadarProducts.h"
#include "tests/functions/radar/Products.h"

namespace tovi::test {
namespace {

constexpr const char* masking = "SARMaskingFunction";
constexpr const char* world = "EPSG:4326";

// Makes a feature class with a rectangle for each box, in longitudes and latitudes.
Variant Areas(const std::vector<WKSEnvelope>& boxes) {
  // Rows are numbered from 1 on. Their values follow the order of the fields below: an empty ID,
  // then the polygon.
  RowMap rows;
  for (const WKSEnvelope& box : boxes)
    rows.emplace(rows.size() + 1,
                 std::make_shared<const RowValues>(RowValues{{}, MakePolygon(box, MakeSpatialReference(world))}));
  const auto fields = MakeFields({{.name = u"ID", .type = toviFieldOID},
                                  {.name = u"Shape",
                                   .type = toviFieldGeometry,
                                   .geometryType = toviGeometryPolygon,
                                   .reference = MakeSpatialReference(world)}});
  return Variant(MakeMemoryTable(fields, u"Areas", std::move(rows))->Identity());
}

// Draws "." for each pixel that is kept and "#" for each masked one, with a space between rows.
std::string Draw(const ComPtr<Raster>& raster) {
  std::string picture;
  for (const auto& value : Read(raster)) {
    // With 8 columns a row and its space take 9 characters, so a space is due at the lengths 8, 17
    // and 26. It is added just before a further pixel, so the text does not end with one.
    if (picture.size() % static_cast<std::size_t>(raster->view.grid.columns + 1) ==
        static_cast<std::size_t>(raster->view.grid.columns))
      picture += ' ';
    picture += value ? '.' : '#';
  }
  return picture;
}

// Covers the longitudes 3 to 3.04 and the latitudes 0.98 to 1, from the upper left corner at (3,
// 1).
ComPtr<Raster> GeocodedImage() {
  return MakeProduct(MakeRaster({8, 4, rstF32, {Values(32, 7)}, 3, 1, 0.005, world}),
                     {{u"SAR_Product_ProductType", u"Geo"}});
}

TEST(SARMaskingTest, GeocodedImagesAreMaskedByCellsOfTheElevation) {
  // A cell of sea, two of land, and one without data, each two pixels wide. The missing cell also masks the adjacent
  // half of its neighbour.
  const auto elevation = MakeRaster({4, 2, rstS16, {{0, 5, -5, hole, 0, 5, -5, hole}}, 3, 1, 0.01, world});
  // The height of -5 counts as land, so only the 0 is sea. Pixels 2 to 4 remain: pixel 5 lies in
  // the half of its cell next to the missing one.
  const auto masked =
      Apply(masking, {{u"Raster", ValueOf(GeocodedImage())}, {u"DEM", ValueOf(elevation)}, {u"CorrectGeoid", true}});
  ExpectConsistentReads(masked);
  EXPECT_EQ(Draw(masked), "##...### ##...### ##...### ##...###");

  bool isRecorded = false;
  ComPtr<IPropertySet> step;
  Variant geoid;
  EXPECT_EQ(RadarUtil::IsFunctionInHistory(*masked->view.Dataset(), u"SARMasking", isRecorded, step), S_OK);
  // Stops the test here if there is no step, because the next line uses the pointer.
  ASSERT_TRUE(isRecorded && step);
  step->GetProperty(u"geoid", &geoid);
  // VARIANT_TRUE is -1, so a comparison with 1 would fail.
  EXPECT_EQ(To<std::int32_t>(geoid), VARIANT_TRUE);
}

// 5 × 3 pixels are not a multiple of cells of two pixels.
TEST(SARMaskingTest, AnElevationOfTheImagesOwnCellsReachesItsEdges) {
  const auto draw = [](const Values& heights) {
    const auto image = MakeProduct(MakeRaster({5, 3, rstF32, {Values(15, 7)}, 3, 1, 0.005, world}),
                                   {{u"SAR_Product_ProductType", u"GCOV"}});
    const auto elevation = MakeRaster({5, 3, rstF32, {heights}, 3, 1, 0.005, world});
    const auto masked =
        Apply(masking, {{u"Raster", ValueOf(image)}, {u"DEM", ValueOf(elevation)}, {u"CorrectGeoid", true}});
    ExpectConsistentReads(masked);
    return Draw(masked);
  };
  // Land everywhere reveals edges that are masked by mistake, and sea everywhere reveals edges
  // that are left out.
  EXPECT_EQ(draw(Values(15, 9)), "..... ..... .....");
  EXPECT_EQ(draw(Values(15, 0)), "##### ##### #####");
}

TEST(SARMaskingTest, AreasKeepOrDropWhatTheyCover) {
  // The first box covers columns 2 and 3 of rows 1 and 2, the second columns 3 to 5 of row 2. They
  // overlap in column 3 of row 2, which must count as covered. The third box lies far outside the
  // image and must not matter.
  const Variant areas = Areas({{3.01, 0.985, 3.02, 0.995}, {3.015, 0.985, 3.03, 0.99}, {50, 50, 51, 51}});
  const auto draw = [&](std::int32_t type) {
    const auto masked = Apply(
        masking, {{u"Raster", ValueOf(GeocodedImage())}, {u"PolygonFeatureClass", areas}, {u"ClippingType", type}});
    ExpectConsistentReads(masked);
    return Draw(masked);
  };
  constexpr std::int32_t masksOutside = 1, masksInside = 2;
  EXPECT_EQ(draw(masksOutside), "######## ##..#### ##....## ########");
  EXPECT_EQ(draw(masksInside), "........ ..##.... ..####.. ........");
}

// ---- images in the geometry of the radar

// Returns the column and line in which the satellite of the test's product sees a location. Columns begin at a distance
// of 800 km and are 10 m apart; lines are 2 ms apart.
WKSPoint ExpectedPixel(double longitude, double latitude, double height) {
  const SARGeometry::LineOfSight sight = CircularSight(ToEarthFixed(longitude, latitude, height));
  return {(sight.range - 8e5) / 10, sight.time / 0.002};
}

// Returns the longitude and latitude of the image's centre at height 0.
WKSPoint MiddleOnGround(const ComPtr<Raster>& image) {
  const Grid& grid = image->view.Dataset()->About().native;
  const auto transform = RadarUtil::GetSARXform2(image->view.Dataset(), SARSysCnst::SAR_SENSOR_MODEL_RGZERO,
                                                 /*elevation=*/nullptr, /*correctsGeoid=*/false, /*constantZ=*/0);
  // Rows count downwards from 0 in native coordinates, hence the minus: 100 rows have their middle
  // at -50.
  WKSPoint middle{grid.columns / 2.0, -grid.rows / 2.0};
  EXPECT_EQ(transform->TransformPoints(toviNativeToMap, 1, &middle), S_OK);
  return middle;
}

TEST(SARMaskingTest, AreasOnTheGroundAreFoundInTheImage) {
  const auto image = OpenRadarProduct(CircularProduct(), 200, 100);
  const WKSPoint middle = MiddleOnGround(image);
  const WKSEnvelope box{middle.x - 0.005, middle.y - 0.002, middle.x + 0.007, middle.y + 0.003};
  // The areas are passed as Table here, a second name for the argument PolygonFeatureClass.
  const auto masked = Apply(masking, {{u"Raster", ValueOf(image)}, {u"Table", Areas({box})}});
  ExpectConsistentReads(masked);
  const Values values = Read(masked);
  ASSERT_EQ(values.size(), 200U * 100U);

  // The box is nearly upright in the image: its sides deviate by less than one pixel in a hundred.
  const WKSPoint lowerLeft = ExpectedPixel(box.xmin, box.ymin, 0), upperRight = ExpectedPixel(box.xmax, box.ymax, 0);
  int wrong = 0, inside = 0;
  for (int row = 0; row < 100; ++row)
    for (int column = 0; column < 200; ++column) {
      // Distance to the nearer side, positive between the two. Columns grow to the east and lines
      // to the north in this product, so the lower left corner has the smaller numbers. The
      // smaller of x and y is positive exactly inside the box.
      const double x = std::min(column - lowerLeft.x, upperRight.x - column);
      const double y = std::min(row - lowerLeft.y, upperRight.y - row);
      const bool stays = values[static_cast<std::size_t>(row * 200 + column)].has_value();
      inside += stays;
      if (std::abs(std::min(x, y)) > 1) wrong += stays != (std::min(x, y) > 0);
    }
  EXPECT_EQ(wrong, 0);
  // If the box missed the image, nothing would be kept and no pixel would be wrong either.
  EXPECT_GT(inside, 1000);
}

TEST(SARMaskingTest, WarnsIfAreasAreProjectedToLevelGround) {
  const Variant areas = Areas({{3, 0, 4, 1}}), level = ValueOf(MakeRaster({1, 1, rstF32, {{300}}, 3, 1, 1, world}));
  const auto radar = OpenRadarProduct(CircularProduct(), 200, 100);
  // Only the first case warns. The second has an elevation model to project with, and a geocoded
  // image needs no projection.
  const std::tuple<ComPtr<Raster>, Named, std::size_t> cases[] = {
      {radar, {}, 1}, {radar, {{u"DEM", level}, {u"CorrectGeoid", false}}, 0}, {GeocodedImage(), {}, 0}};
  for (const auto& [image, values, warnings] : cases) {
    const auto function = CreateFunction(masking).Query<BasicFunction>();
    EXPECT_EQ(function->Bind(CreateArguments(
                  masking, Named{{u"Raster", ValueOf(image)}, {u"PolygonFeatureClass", areas}} + values)),
              S_OK);
    EXPECT_EQ(function->Warnings().size(), warnings);
  }
}

TEST(SARMaskingTest, GroundThatTwoBurstsSeeIsMaskedInBoth) {
  auto keys = CircularProduct();
  keys["Burst_Rows"] = "50";
  keys["Bursts"] = R"([{"azimuthTime": "2020-01-01T00:01:00"}, {"azimuthTime": "2020-01-01T00:01:00.080"}])";
  const auto image = OpenRadarProduct(keys, 200, 100);
  const WKSPoint middle = MiddleOnGround(image);
  // Inverts ExpectedPixel along the orbit: lines become seconds, then the angle the satellite has
  // turned, then degrees of latitude.
  const auto latitudeOf = [&](double line) {
    return middle.y + (line - ExpectedPixel(middle.x, middle.y, 0).y) * 0.002 * orbitTurn * 180 / M_PI;
  };
  // The box is far wider than the image, so only its southern and northern sides matter. They lie
  // halfway between lines, which leaves no doubt about the lines next to them.
  const WKSEnvelope box{middle.x - 1, latitudeOf(20.5), middle.x + 1, latitudeOf(45.5)};
  const auto masked = Apply(masking, {{u"Raster", ValueOf(image)}, {u"PolygonFeatureClass", Areas({box})}});
  ExpectConsistentReads(masked);
  const Values values = Read(masked);
  for (int row = 0; row < 100; ++row) {
    const int line = row < 50 ? row : row - 10;  // the second burst begins 40 lines after the first
    EXPECT_EQ(values[static_cast<std::size_t>(row * 200 + 100)].has_value(), line > 20 && line <= 45) << row;
  }

  const auto coarse = masked->Copy();
  coarse->view.grid.columns = 50;
  coarse->view.grid.rows = 25;
  const Values fewer = Read(coarse);
  for (int row = 0; row < 25; ++row) {
    const int line = row * 4 + 2 - (row * 4 + 2 < 50 ? 0 : 10);  // of the pixel in the middle
    if (std::abs(line - 20.5) > 1 && std::abs(line - 45.5) > 1)
      EXPECT_EQ(fewer[static_cast<std::size_t>(row * 50 + 25)].has_value(), line > 20 && line <= 45) << row;
  }

  keys["ProductType"] = "SICD";  // not supported with bursts
  const auto refused =
      Apply(masking, {{u"Raster", ValueOf(OpenRadarProduct(keys, 200, 100))}, {u"PolygonFeatureClass", Areas({box})}});
  // Binding succeeds, and only reading reports the unsupported combination.
  EXPECT_EQ(refused->Read(0, 0, *PixelBlock::Create(8, 4, 1, rstF32)), E_NOTIMPL);
}

// Returns the height of the geoid above the ellipsoid.
double Undulation(const WKSPoint& place) {
  // A point on the ellipsoid has the height 0. Its height above the geoid is the negative
  // undulation: where the geoid lies 20 m higher, the call gives -20 and the function returns 20.
  double height = 0;
  EXPECT_TRUE(SARUtilCoordSys::GetOrthometricHeights(&place.y, &place.x, &height, 1, &height));
  return -height;
}

TEST(SARMaskingTest, TheCoastOfAnElevationModelIsFoundInTheImage) {
  auto keys = CircularProduct();
  keys["TerrainHeights"] = R"([{"azimuthTime": "2020-01-01T00:01:00", "value": 1000}])";  // inland
  const auto image = OpenRadarProduct(keys, 200, 100);
  const WKSPoint middle = MiddleOnGround(image);
  // Land is 2 m above the sea in the models below, so the coast is expected at half of that, plus
  // the undulation because ExpectedPixel is given heights above the ellipsoid. The product's own
  // terrain height of 1000 must not shift it.
  const double coast = ExpectedPixel(middle.x, middle.y, 1 + Undulation(middle)).x;

  // The sea ends in the middle of the model, which may have no data for the sea.
  struct Model {
    const char* reference;
    double cell;
    bool isAboveSea;  // heights are above sea level, else above the ellipsoid
    bool hasSea;
  };
  for (const Model& model :
       {Model{world, 0.001, true, true}, Model{world, 0.001, true, false}, Model{world, 0.001, false, true},
        Model{"EPSG:32631", 100, true, true}, Model{"EPSG:32631", 100, false, true}}) {
    SCOPED_TRACE(testing::Message() << model.reference << ' ' << model.isAboveSea << model.hasSea);
    const ComPtr<ISpatialReference> reference = MakeSpatialReference(model.reference);
    WKSPoint corner[] = {middle};
    ASSERT_EQ(Project(corner, MakeSpatialReference(world), reference), S_OK);
    // Moves from the centre to the upper left corner, so that the coast between columns 49 and 50
    // passes through the middle of the image.
    corner[0] = {corner[0].x - 50 * model.cell, corner[0].y + 50 * model.cell};
    Values heights;
    for (int i = 0; i < 100 * 100; ++i) {
      WKSPoint place[] = {{corner[0].x + (i % 100 + 0.5) * model.cell, corner[0].y - (i / 100 + 0.5) * model.cell}};
      // The undulation needs longitude and latitude, so the cell's centre is projected back from
      // the model's own system.
      if (!model.isAboveSea) ASSERT_EQ(Project(place, reference, MakeSpatialReference(world)), S_OK);
      // Sea level is 0 in heights above the sea, but equals the undulation in heights above the
      // ellipsoid.
      const double level = model.isAboveSea ? 0 : Undulation(place[0]);
      heights.push_back(i % 100 >= 50 ? level + 2 : model.hasSea ? std::optional<double>(level) : hole);
    }
    const auto elevation =
        MakeRaster({100, 100, rstF64, {heights}, corner[0].x, corner[0].y, model.cell, model.reference});
    // CorrectGeoid has to match the heights: true if they are above sea level, false if they are
    // above the ellipsoid.
    const auto masked = Apply(
        masking, {{u"Raster", ValueOf(image)}, {u"DEM", ValueOf(elevation)}, {u"CorrectGeoid", model.isAboveSea}});
    ExpectConsistentReads(masked);
    const Values values = Read(masked);
    // Checks the middle row, where the coast was computed. Land lies on the side of the higher
    // columns.
    for (int column = 0; column < 200; ++column)
      if (std::abs(column - coast) > 1)
        EXPECT_EQ(values[static_cast<std::size_t>(50 * 200 + column)].has_value(), column > coast) << column;
  }
}

TEST(SARMaskingTest, RefusesUnsuitableImagesAreasAndElevations) {
  const auto image = ValueOf(GeocodedImage());
  const auto plain = ValueOf(MakeRaster({1, 1, rstU8, {{1}}}));
  ExpectRefusal(masking, {{u"Raster", plain}}, E_FAIL, u"radar product");
  ExpectRefusal(masking, {{u"Raster", image}, {u"PolygonFeatureClass", 5}}, E_FEATURE_SOURCE, u"PolygonFeatureClass");

  // These arguments can be bound, but reading fails with a message that names DEM.
  const auto readFails = [&](const Named& values, HRESULT code) {
    const auto masked = Apply(masking, Named{{u"Raster", image}} + values);
    const auto block = PixelBlock::Create(8, 4, 1, rstF32);
    EXPECT_EQ(masked->Read(0, 0, *block), code);
    EXPECT_NE(ErrorText().find(u"DEM"), String::npos) << ToUtf8(ErrorText());
  };
  // With neither areas nor an elevation model there is nothing to mask by.
  readFails({}, E_FAIL);
  readFails({{u"DEM", ValueOf(MakeRaster({1, 1, rstU16, {{1}}, 3, 1, 1, world}))}}, E_NOTIMPL);
  // This model begins at longitude 30, far from the image at 3.
  readFails({{u"DEM", ValueOf(MakeRaster({1, 1, rstF32, {{1}}, 30, 1, 1, world}))}}, E_FAIL);
}

}  // namespace
}  // namespace tovi::test
