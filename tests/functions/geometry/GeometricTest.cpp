#include "functions/geometry/GeometricFunctionArguments.h"
#include "platform/names/Names.h"
#include "platform/runtime/Settings.h"
#include "platform/toolkit/arguments/FunctionInterfaces.h"
#include "platform/toolkit/arguments/GeodataXformFunction.h"
#include "tests/Cameras.h"
#include "tests/Folders.h"
#include "tests/functions/geometry/Grids.h"

namespace tovi::test {
namespace {

// Makes eight pixels in image coordinates, whose values are their columns.
ComPtr<Raster> Columns() { return MakeRaster({8, 1, rstF64, {{0, 1, 2, 3, 4, 5, 6, 7}}, /*left=*/-0.5, /*top=*/0.5}); }

ComPtr<Raster> Photograph() {
  return Apply("GeometricFunction",
               {{u"Raster", ValueOf(Columns())}, {u"GeodataXform", MakeRationalTransform(TiltedCamera())}});
}

Variant FlatDem(double height) {
  return ValueOf(MakeRaster({1, 1, rstF32, {{height}}, /*left=*/1.5, /*top=*/49.5, /*cellSize=*/1, "EPSG:4326"}));
}

// Four cells from 2° east on. Ground at height h shows the pixels from column h / 100 on.
const Named& Window() {
  static const Named window{
      {u"Extent", MakeEnvelope({1.9995, 48.9995, 2.0035, 49.0005})}, {u"XCellsize", 0.001}, {u"YCellsize", 0.001}};
  return window;
}

TEST(GeometricTest, TerrainDecidesWhichPixelsAreSeen) {
  const std::pair<Named, double> cases[] = {
      {{}, 0},
      {{{u"ConstantZ", 200.0}}, 2},
      {{{u"ConstantZ", UndefinedElevation}}, 0},
      {{{u"DEM", FlatDem(300)}, {u"ConstantZ", 200.0}}, 3},
      {{{u"DEM", FlatDem(100)}, {u"ZFactor", 2.0}, {u"ZOffset", 50.0}}, 2.5},
      {{{u"DEM", FlatDem(300)}, {u"MaximumZ", 100.0}}, 1},
      {{{u"DEM", FlatDem(300)}, {u"MaximumZ", -9999.0}, {u"MinimumZ", 350.0}}, 3.5},  // -9999: no limit
      {{{u"DEM", FlatDem(300)}, {u"UseDEM", false}}, 0},
      {{{u"DEM", FlatDem(300)}, {u"UseDEM", u"text"}}, 3},       // only false leaves the DEM out
      {{{u"DEM", FlatDem(300)}, {u"UseDEM", FlatDem(100)}}, 1},  // a raster in UseDEM replaces DEM
      {{{u"DEM", FlatDem(300)}, {u"Tolerance", 0.5}}, 3},
      {{{u"ConstantZ", 0.0}, {u"CorrectGeoid", true}}, 0.44643},  // the geoid is 44.6 m above the ellipsoid
  };
  const auto photograph = Photograph();
  for (const auto& [values, first] : cases) {
    SCOPED_TRACE(first);
    const auto output = Apply("GeometricFunction", Named{{u"Raster", ValueOf(photograph)}} + Window() + values);
    ExpectValues(Read(output), {first, first + 1, first + 2, first + 3}, 1e-3);
  }
  EXPECT_FALSE(ElevationRasterOf(photograph->view.transform)) << "the input's transform is not changed";
}

// Ground at 300 m with a lake that the DEM lacks, a step up to 800 m, and no data beyond the DEM's edge. The DEM has
// the cells of the output. The camera was made for ground at 500 m; the geoid is 44.6 m above the ellipsoid.
TEST(GeometricTest, GroundOutsideTheDemHasTheHeightOfTheSensorModel) {
  constexpr std::int32_t lake = 20, shore = 40, step = 50, edge = 70, columns = 100;
  Values heights, pixels;
  for (std::int32_t i = 0; i < edge; ++i) heights.push_back(i < step ? 300 : 800);
  for (std::int32_t i = lake; i < shore; ++i) heights[static_cast<std::size_t>(i)] = hole;
  for (std::int32_t i = 0; i < columns + 10; ++i) pixels.push_back(i);
  const auto image = MakeRaster({columns + 10, 1, rstF64, {pixels}, /*left=*/-0.5, /*top=*/0.5});
  const Variant dem =
      ValueOf(MakeRaster({edge, 1, rstF32, {heights}, /*left=*/2, /*top=*/49.0005, /*cellSize=*/0.001, "EPSG:4326"}));
  const Named window{
      {u"Extent", MakeEnvelope({2, 48.9995, 2.1, 49.0005})}, {u"XCellsize", 0.001}, {u"YCellsize", 0.001}};
  const struct {
    Named values;
    double low, high, unknown;  // heights of the ground above the ellipsoid
  } cases[] = {
      {{}, 500, 500, 500},
      {{{u"CorrectGeoid", true}}, 500, 500, 500},
      {{{u"DEM", dem}}, 300, 800, 500},
      {{{u"DEM", dem}, {u"ZFactor", 0.5}, {u"ZOffset", 20.0}}, 170, 420, 500},
      {{{u"DEM", dem}, {u"CorrectGeoid", true}}, 344.6, 844.6, 500},
      {{{u"DEM", dem}, {u"ConstantZ", 100.0}}, 300, 800, 100},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    Values expected;
    for (std::int32_t i = 0; i < columns; ++i) {
      const bool isKnown = i < edge && (i < lake || i >= shore);
      expected.push_back(i + 0.5 + (!isKnown ? c.unknown : i < step ? c.low : c.high) / 100);
    }
    const Named photograph{{u"Raster", ValueOf(image)}, {u"GeodataXform", MakeRationalTransform(TiltedCamera(500))}};
    ExpectValues(Read(Apply("GeometricFunction", photograph + window + c.values)), expected, 2e-3);
  }
}

// Voids are filled if they are at most 8 cells wide or high.
TEST(GeometricTest, VoidsOfTheDemAreFilledCompletelyOrNotAtAll) {
  constexpr std::int32_t side = 40, first = 5;
  Values pixels;
  for (std::int32_t i = 0; i < side * (side + 10); ++i) pixels.push_back(i % (side + 10));
  const auto image = MakeRaster({side + 10, side, rstF64, {pixels}, /*left=*/-0.5, /*top=*/0.5});
  const struct {
    std::int32_t width, height;
    double inside;  // height in the gap; 500 m is the usual height of the camera's ground
  } cases[] = {{8, 30, 300}, {30, 8, 300}, {9, 30, 500}, {12, 12, 500}, {30, 30, 500}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    Values heights, expected;
    for (std::int32_t i = 0; i < side * side; ++i) {
      const std::int32_t x = i % side - first, y = i / side - first;
      const bool isVoid = x >= 0 && x < c.width && y >= 0 && y < c.height;
      heights.push_back(300);
      if (isVoid) heights.back() = hole;
      expected.push_back(i % side + 0.5 + (isVoid ? c.inside : 300) / 100);
    }
    const auto output = Apply(
        "GeometricFunction",
        {{u"Raster", ValueOf(image)},
         {u"GeodataXform", MakeRationalTransform(TiltedCamera(500))},
         {u"DEM", ValueOf(MakeRaster(
                      {side, side, rstF32, {heights}, /*left=*/2, /*top=*/49.0005, /*cellSize=*/0.001, "EPSG:4326"}))},
         {u"Extent", MakeEnvelope({2, 48.9605, 2.04, 49.0005})},
         {u"XCellsize", 0.001},
         {u"YCellsize", 0.001}});
    ExpectValues(Read(output), expected, 2e-3);
  }
}

// Two equal images of cameras that were made for ground at 500 m and at 1000 m.
TEST(GeometricTest, CombinedImagesAreProjectedToTheSameGround) {
  constexpr std::int32_t difference = 2;  // operation of ArithmeticFunction
  const auto photograph = [](double usualHeight, const Named& values) {
    const Named camera{{u"GeodataXform", MakeRationalTransform(TiltedCamera(usualHeight))}};
    return Apply("GeometricFunction", Named{{u"Raster", ValueOf(Columns())}} + camera + values);
  };
  const Named low{{u"ConstantZ", 200.0}}, hill{{u"DEM", FlatDem(300)}};
  const struct {
    Named first, second;
    double height;
  } cases[] = {{{}, {}, 500}, {low, {}, 200}, {{}, low, 200}, {hill, {}, 300}, {{}, hill, 300}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const auto pixelDifference = Apply("ArithmeticFunction", {{u"Raster", ValueOf(photograph(500, c.first))},
                                                              {u"Raster2", ValueOf(photograph(1000, c.second))},
                                                              {u"Operation", difference}});
    EXPECT_NEAR(pixelDifference->view.grid.extent.xmin, 1.9995 - c.height / 1e5, 1e-7);
    ExpectValues(Read(pixelDifference), Values(8, 0), 1e-3);
  }
  const auto apart = Apply("ArithmeticFunction", {{u"Raster", ValueOf(photograph(500, low))},
                                                  {u"Raster2", ValueOf(photograph(1000, {{u"ConstantZ", 400.0}}))},
                                                  {u"Operation", difference}});
  ExpectValues(Read(apart), {-2, -2, -2, -2, -2, -2, hole, hole}, 1e-3);
  for (const char* name : {"CompositeBandFunction", "MergeRastersFunction", "MosaicRastersFunction"}) {
    SCOPED_TRACE(name);
    const std::vector<ComPtr<Raster>> pictures{photograph(500, {}), photograph(1000, {})};
    const Named values{{u"Rasters", NamedArgument(u"", pictures).value}};
    const auto together = Apply(name, values);
    EXPECT_NEAR(together->view.grid.extent.xmin, 1.9945, 1e-7);
    for (std::int32_t band = 0; band < together->BandCount(); ++band)
      ExpectValues(Read(together, band), {0, 1, 2, 3, 4, 5, 6, 7}, 1e-3);
  }
}

// Each column of the image covers 0.001°, and the first one begins 0.0005° west of 2°.
TEST(GeometricTest, FootprintsOfImagesLieOnTheMap) {
  for (const char* name : {"IdentityFunction", "ContrastBrightnessFunction"}) {
    const auto function = CreateFunction(name).Query<IRasterFunction2>();
    ASSERT_EQ(function.Query<IRasterFunction>()->Bind(CreateArguments(name, {{u"Raster", ValueOf(Photograph())}})),
              S_OK);
    ComPtr<IGeometry> footprint;
    ComPtr<IEnvelope> bounds;
    ASSERT_EQ(function->ComputeFootprint(/*pointsOfSide=*/2, &footprint), S_OK);
    ASSERT_EQ(footprint->get_Envelope(&bounds), S_OK);
    EXPECT_TRUE(IsGeographic(ReferenceOf(footprint))) << name;
    EXPECT_NEAR(CoordsOf(bounds).xmin, 1.9995, 1e-7) << name;
    EXPECT_NEAR(CoordsOf(bounds).xmax, 2.0075, 1e-7) << name;
  }
}

TEST(GeometricTest, TheHostsSettingOverrulesTheDem) {
  ScopedRasterEnvironmentSetting setting;
  setting.put(u"_DEM", Variant(false));
  const Named values{{u"Raster", ValueOf(Photograph())}, {u"DEM", FlatDem(300)}, {u"UseDEM", true}};
  ExpectValues(Read(Apply("GeometricFunction", values + Window())), {0, 1, 2, 3}, 1e-6);
}

TEST(GeometricTest, RefusesADemThatDoesNotOpen) {
  ExpectRefusal("GeometricFunction", Named{{u"Raster", ValueOf(Photograph())}, {u"DEM", u"/no/such.tif"}} + Window(),
                E_DEM, u"DEM");
}

TEST(GeometricTest, WarnsOfMissingHeights) {
  const Named plain{{u"Raster", ValueOf(Columns())}}, photograph{{u"Raster", ValueOf(Photograph())}};
  const Named level{{u"DEM", FlatDem(300)}}, aboveEllipsoid{{u"CorrectGeoid", false}},
      aboveSea{{u"CorrectGeoid", true}};
  const auto stated = [](const char* reference) {
    return Named{
        {u"DEM", ValueOf(MakeRaster({1, 1, rstF32, {{300}}, /*left=*/1.5, /*top=*/49.5, /*cellSize=*/1, reference}))}};
  };
  const auto reachingTo = [](double east) {
    return Named{
        {u"DEM", ValueOf(MakeRaster(
                     {1, 1, rstF32, {{300}}, /*left=*/1.5, /*top=*/49.5, /*cellSize=*/east - 1.5, "EPSG:4326"}))}};
  };
  const Variant elsewhere =
      ValueOf(MakeRaster({1, 1, rstF32, {{300}}, /*left=*/11.5, /*top=*/49.5, /*cellSize=*/1, "EPSG:4326"}));
  const std::pair<Named, const char16_t*> cases[] = {
      {plain + level, u"DEM does nothing"},
      {plain + level + Named{{u"UseDEM", false}}, u"neither control points nor a sensor model"},
      {photograph, u"Without a DEM"},
      {photograph + Named{{u"ConstantZ", 300.0}}, nullptr},
      {photograph + level, u"does not say where 0 lies"},
      {photograph + level + aboveEllipsoid, nullptr},
      {photograph + stated("EPSG:4326+5773"), nullptr},
      {photograph + stated("EPSG:4326+5773") + aboveSea, nullptr},
      {photograph + stated("EPSG:4326+5773") + aboveEllipsoid, nullptr},
      {photograph + stated("EPSG:4979") + aboveSea, nullptr},
      {photograph + Named{{u"DEM", elsewhere}} + aboveEllipsoid, u"does not cover the image"},
      {photograph + reachingTo(2.002) + aboveEllipsoid, u"does not cover the image"},
      {photograph + reachingTo(2.005) + aboveEllipsoid, nullptr},  // covers the whole window, but not the whole image
  };
  for (const auto& [values, warning] : cases) {
    SCOPED_TRACE(&values - &cases[0].first);
    const auto function = CreateFunction("GeometricFunction").Query<BasicFunction>();
    ASSERT_EQ(function->Bind(CreateArguments("GeometricFunction", values + Window())), S_OK);
    ASSERT_EQ(function->Warnings().size(), warning ? 1 : 0);
    if (warning) EXPECT_NE(function->Warnings().front().find(warning), String::npos);
  }
}

TEST(GeometricTest, RefusesASensorModelForAnImageOnTheMap) {
  const auto georeferenced =
      MakeRaster({8, 1, rstF64, {Values(8, 1)}, /*left=*/2, /*top=*/49, /*cellSize=*/0.001, "EPSG:4326"});
  ExpectRefusal("GeometricFunction",
                {{u"Raster", ValueOf(georeferenced)}, {u"GeodataXform", MakeRationalTransform(TiltedCamera())}},
                E_INVALIDARG, u"lies on the map already");
}

TEST(GeometricTest, TransformsReplaceOrFollowTheRastersOwn) {
  const auto utm = MakeSpatialReference("EPSG:32633");
  const auto own = MakeRectangleTransform({-0.5, -0.5, 7.5, 0.5}, {0, 0, 80, 10}, utm);
  const auto georeferenced = Apply("GeometricFunction", {{u"Raster", ValueOf(Columns())}, {u"GeodataXform", own}});
  const auto shift = MakeRectangleTransform({0, 0, 1, 1}, {100, 0, 101, 1}, nullptr);
  const Named append{{u"AppendGeodataXform", true}};
  const struct {
    Named values;
    WKSEnvelope extent;
    std::int32_t code;
  } cases[] = {
      {{}, {0, 0, 80, 10}, 32633},
      {{{u"GeodataXform", shift}}, {99.5, -0.5, 107.5, 0.5}, 0},
      {append + Named{{u"GeodataXform", shift}}, {100, 0, 180, 10}, 32633},
      {{{u"GeodataXform", MakeIdentityTransform(MakeSpatialReference("EPSG:3857"))}}, {-0.5, -0.5, 7.5, 0.5}, 3857},
      // An appended identity transform changes only the reference, here to the same zone with another false northing.
      {append + Named{{u"GeodataXform", MakeIdentityTransform(MakeSpatialReference("EPSG:32733"))}},
       {0, 1e7, 80, 1e7 + 10},
       32733},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const auto output = Apply("GeometricFunction", Named{{u"Raster", ValueOf(georeferenced)}} + c.values);
    ExpectGrid(output->view.grid, c.extent, 8, 1, 1e-4);
    ExpectValues(Read(output), Read(Columns()), 1e-4);
    EXPECT_EQ(CodeOf(output), c.code);
  }
  EXPECT_FALSE(MapReferenceOf(shift)) << "the object that was passed is not changed";
}

TEST(GeometricTest, CellSizesKeepTheUpperLeftCorner) {
  const struct {
    double width, xCell, yCell;
    Grid grid;
  } cases[] = {
      {1005, 10, 10, {{0, 0, 1010, 10}, 101, 1, nullptr}},
      {1003, 10, 4, {{0, -2, 1000, 10}, 100, 3, nullptr}},
      {800, 0, 5, {{0, 0, 800, 10}, 8, 1, nullptr}},  // both sizes are the input's
  };
  for (const auto& c : cases) {
    const auto transform = MakeRectangleTransform({-0.5, -0.5, 7.5, 0.5}, {0, 0, c.width, 10}, nullptr);
    const auto output = Apply("GeometricFunction", {{u"Raster", ValueOf(Columns())},
                                                    {u"GeodataXform", transform},
                                                    {u"XCellsize", c.xCell},
                                                    {u"YCellsize", c.yCell}});
    ExpectGrid(output->view.grid, c.grid.extent, c.grid.columns, c.grid.rows);
  }
}

// The whole image consists of 8 cells of 100 × 10.
TEST(GeometricTest, PartsKeepTheCellsOfTheImage) {
  const auto transform = MakeRectangleTransform({-0.5, -0.5, 7.5, 0.5}, {0, 0, 800, 10}, nullptr);
  const auto part = Apply(
      "GeometricFunction",
      {{u"Raster", ValueOf(Columns())}, {u"GeodataXform", transform}, {u"Extent", MakeEnvelope({200, 0, 500, 10})}});
  ExpectGrid(part->view.grid, {200, 0, 500, 10}, 3, 1);
  ExpectValues(Read(part), {2, 3, 4}, 1e-6);
}

// "asxy" returns the image coordinates instead of the pixels. Native x = map x / (1 - map x / 4), so locations from 4
// on are beyond the horizon.
TEST(GeometricTest, CoordinatesAreThoseOfPixelCentres) {
  const auto oblique =
      MakeProjectiveTransform({{{0, 0}, {4, 0}, {0, 2}, {4, 2}}, {{0, 0}, {2, 0}, {0, 2}, {2, 1}}, nullptr});
  const auto output = Apply("GeometricFunction", {{u"Raster", ValueOf(Columns())},
                                                  {u"GeodataXform", oblique},
                                                  {u"Extent", MakeEnvelope({0, 0, 6, 2})},
                                                  {u"XCellsize", 2.0},
                                                  {u"YCellsize", 2.0},
                                                  {u"asxy", true}});
  ExpectConsistentReads(output);
  EXPECT_EQ(output->view.pixelType, rstF64);
  ExpectValues(Read(output, 0), {4.0 / 3, 12, hole}, 1e-9);
  ExpectValues(Read(output, 1), {4.0 / 3, 4, hole}, 1e-9);
}

TEST(GeometricTest, ReadsConsistentlyOverRoughGround) {
  const auto image = MakeRandomRasterWithHoles(2);
  const WKSEnvelope box = image->view.grid.extent;
  const auto camera = ChainTransforms(MakeRectangleTransform(box, {-0.5, -16.5, 22.5, 0.5}, nullptr),
                                      MakeRationalTransform(TiltedCamera()));
  const auto dem =
      MakeRaster({2, 2, rstF32, {{0, 300, 500, hole}}, /*left=*/1.99, /*top=*/49.01, /*cellSize=*/0.02, "EPSG:4326"});
  const Named values{{u"Raster", ValueOf(image)}, {u"GeodataXform", camera}, {u"DEM", ValueOf(dem)}};
  ExpectConsistentReads(Apply("GeometricFunction", values));
  ExpectConsistentReads(
      Apply("GeometricFunction", values + Named{{u"XCellsize", 0.0}, {u"YCellsize", 0.0}, {u"Tolerance", 0.2}}));
}

// A function that computes on any grid does not know of a transform that is applied to its output.
TEST(GeometricTest, MovesTheResultOfAnyFunction) {
  const auto output =
      Apply("ArithmeticFunction", {{u"Raster", ValueOf(Columns())}, {u"Raster2", 0}, {u"Operation", u"Sum"}});
  const auto shift = MakeRectangleTransform({0, 0, 1, 1}, {100, 0, 101, 1}, nullptr);
  ExpectValues(Read(Apply("GeometricFunction", {{u"Raster", ValueOf(output)}, {u"GeodataXform", shift}})),
               Read(Columns()));
}

TEST(GeometricTest, HostsSeeTheTransformAndWhetherTheFunctionResamples) {
  const auto function = CreateFunction("GeometricFunction");
  const auto arguments = CreateArguments("GeometricFunction", {{u"Raster", ValueOf(Photograph())}});
  const auto outputTransform = [&] {
    ComPtr<IRasterInfo3> info;
    ComPtr<IGeodataXform> transform;
    EXPECT_EQ(function->Bind(arguments), S_OK);
    function->get_RasterInfo(&info);
    info->get_GeodataXform(&transform);
    return transform;
  };
  EXPECT_FALSE(function.Query<ILeafRasterFunction>());
  EXPECT_TRUE(ElevationSettingsOf(outputTransform()));
  EXPECT_TRUE(function.Query<ILeafRasterFunction>());
  double z = -1;
  EXPECT_EQ(arguments.Query<IGeometricFunctionArguments3>()->get_ConstantZ(&z), S_OK);
  EXPECT_EQ(z, 0) << "the transform's own height is written back";

  function.Query<IGeometricFunction>()->put_Resampling(VARIANT_TRUE);
  EXPECT_FALSE(MovesPixels(outputTransform()));
  ComPtr<IGeodataXform> transform;
  ComPtr<IEnvelope> native;
  function.Query<IGeodataXformFunction>()->get_GeodataXform(&transform);
  function.Query<IGeodataXformFunction>()->get_NativeExtent(&native);
  EXPECT_TRUE(ElevationSettingsOf(transform));
  EXPECT_EQ(CoordsOf(native).xmax, 7.5);
}

TEST(GeometricTest, ReadsJsonAndRefusesInvalidTransforms) {
  const auto newArguments = [] { return CreateArguments("GeometricFunction", {{u"Raster", ValueOf(Columns())}}); };
  const auto read = [](const ComPtr<IRasterFunctionArguments>& arguments, const char16_t* points) {
    const auto json =
        ParseJSONObject(FormatString(uR"({"XCellsize": 20, "YCellsize": 10,
        "GeodataTransforms": [{"type": "PolynomialTransform", "order": 1, "nativePoints": [%s],
                               "mapPoints": [0, 0, 10, 0, 0, 10]}]})",
                                     points));
    return arguments.Query<IRasterFunctionArguments2>()->FromJSON(json, /*mapper=*/nullptr);
  };
  const auto function = CreateFunction("GeometricFunction");
  const auto arguments = newArguments();
  ASSERT_EQ(read(arguments, u"0, 0, 1, 0, 0, 1"), S_OK) << ToUtf8(ErrorText());
  ASSERT_EQ(function->Bind(arguments), S_OK) << ToUtf8(ErrorText());
  ComPtr<IRasterInfo3> info;
  std::int32_t columns = 0;
  function->get_RasterInfo(&info);
  info->get_Width(&columns);
  EXPECT_EQ(columns, 4);
  EXPECT_EQ(read(newArguments(), u"0, 0, 1, 1, 2, 2"), E_INVALIDARG);
  EXPECT_NE(ErrorText().find(u"GeodataXform"), String::npos);
}

using GeometricFiles = FolderTest;

// The transform that is saved with the chain has no elevation raster, so it uses that of the function.
TEST_F(GeometricFiles, AStoredTransformKeepsTheTerrain) {
  const String image = Store(u"image.tif", {8, 1, rstF32, {{0, 1, 2, 3, 4, 5, 6, 7}}, /*left=*/-0.5, /*top=*/0.5});
  const String dem =
      Store(u"dem.tif", {1, 1, rstF32, {{300}}, /*left=*/1.5, /*top=*/49.5, /*cellSize=*/1, "EPSG:4326"});
  const auto camera = MakeRationalTransform(TiltedCamera());
  const auto chain = SaveChain(
      Chain("GeometricFunction", {{u"Raster", image}, {u"GeodataXform", camera}, {u"DEM", dem}}), u"chain.zfr");
  EXPECT_NEAR(chain->About().extent.xmin, 1.9965, 1e-7);
  camera.Query<IElevationSettings>()->put_ZOffset(100);
  ASSERT_EQ(chain.Query<IGeoDatasetSchemaEdit2>()->AlterGeodataXform(camera), S_OK);
  EXPECT_NEAR(Open(u"chain.zfr")->About().extent.xmin, 1.9955, 1e-7);
}

}  // namespace
}  // namespace tovi::test
