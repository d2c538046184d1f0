/*
 * Tests the transforms that georeference a radar image, starting from products whose keys describe
 * a circular orbit. Most tests change some keys or the source of heights, build a transform from
 * the opened dataset, and compare its pixels with those derived directly from the line of sight.
 * Heights can come from the point itself, an elevation raster, a constant or the product, and much
 * of the code checks which of them is used. The remaining tests cover the geoid, storing a
 * transform without its dataset, and input that is refused.
 */
#include "platform/radar/SensorModelXform.h"

#include "platform/host/geometry/Projecting.h"
#include "platform/host/products/SARTexts.h"
#include "platform/radar/SARUtilCoordSys.h"
#include "tests/RadarProducts.h"

namespace tovi::test {
namespace {

constexpr const char16_t* model = SARSysCnst::SAR_SENSOR_MODEL_RGZERO;

// Without an elevation raster, the ground lies at constantZ. NaN means that no height is given,
// and the product's own is looked up.
ComPtr<IGeodataXform> TransformOf(const ComPtr<Raster>& image, double constantZ = 0) {
  return RadarUtil::GetSARXform2(image->view.Dataset(), model, /*elevation=*/nullptr, /*correctsGeoid=*/false,
                                 constantZ);
}

template <class Point>
Point Transformed(IGeodataXform* transform, toviTransformDirection direction, Point point) {
  // Points without z go through the two-dimensional interface, so the transform has to supply the
  // height. Points with z go through IPointTransform3D, which can use their z and also return one.
  if constexpr (std::is_same_v<Point, WKSPoint>) EXPECT_EQ(transform->TransformPoints(direction, 1, &point), S_OK);
  else EXPECT_EQ(Query<IPointTransform3D>(transform)->TransformPoints3D(direction, 1, &point), S_OK);
  return point;
}

// Returns the pixel of a location, as the satellite of the test's product sees it in a continuous image. Column 0 is
// 800 km from the satellite, each further column 10 m more, and each row takes 0.002 s.
WKSPoint ExpectedPixel(double longitude, double latitude, double height) {
  const SARGeometry::LineOfSight sight = CircularSight(ToEarthFixed(longitude, latitude, height));
  // Rows count downwards, so y is negative: a range of 835 km at 9 s gives (3500, -4500).
  return {(sight.range - 8e5) / 10, -sight.time / 0.002};
}

void ExpectNear(WKSPoint actual, WKSPoint expected, double tolerance) {
  EXPECT_NEAR(actual.x, expected.x, tolerance);
  EXPECT_NEAR(actual.y, expected.y, tolerance);
}

TEST(SensorModelXformTest, GeoreferencesAnImageByTheKeysOfItsProduct) {
  const auto transform = TransformOf(OpenRadarProduct(CircularProduct()), 250);
  ASSERT_TRUE(transform);
  const WKSPoint pixel = ExpectedPixel(3.5, 0.6, 250);
  ExpectNear(Transformed(transform, toviMapToNative, WKSPoint{3.5, 0.6}), pixel, 1e-3);
  ExpectNear(Transformed(transform, toviNativeToMap, pixel), {3.5, 0.6}, 1e-7);

  // The z of a point takes precedence over the constant 250, so the pixel is that of a height of
  // 2000.
  const WKSPointZ high = Transformed(transform, toviMapToNative, WKSPointZ{3.5, 0.6, 2000});
  ExpectNear({high.x, high.y}, ExpectedPixel(3.5, 0.6, 2000), 1e-3);
  // An undefined z asks the transform for the height. The constant is used and comes back in the
  // point.
  const WKSPointZ onGround = Transformed(transform, toviNativeToMap, WKSPointZ{pixel.x, pixel.y, UndefinedElevation});
  ExpectNear({onGround.x, onGround.y}, {3.5, 0.6}, 1e-7);
  EXPECT_EQ(onGround.z, 250);

  // From here on the map side of the transform is in UTM metres, while pixels stay as they were.
  // The expected location is therefore projected separately, and the tolerance of 0.01 is in
  // metres.
  transform->put_SpatialReference(MakeSpatialReference("EPSG:32631"));
  WKSPoint inMetres[] = {{3.5, 0.6}};
  Project(inMetres, MakeSpatialReference("EPSG:4326"), MakeSpatialReference("EPSG:32631"));
  ExpectNear(Transformed(transform, toviNativeToMap, pixel), inMetres[0], 0.01);
  ExpectNear(Transformed(transform, toviMapToNative, inMetres[0]), pixel, 1e-3);
}

TEST(SensorModelXformTest, UsesTheHeightsOfAnElevationRaster) {
  // The ground rises by 4 m per cell of 0.01° towards the east, from 0 at 3°.
  Values heights;
  // The 2 m added make the height right at the cell centres, half a cell in. Longitude 3.5 lies
  // between the centres at 3.495 and 3.505, with heights 198 and 202, so interpolation gives 200.
  for (int i = 0; i < 200 * 100; ++i) heights.push_back(i % 200 * 4 + 2);
  const auto elevation =
      MakeRaster({200, 100, rstF32, {heights}, /*left=*/3, /*top=*/1, /*cellSize=*/0.01, "EPSG:4326"});
  const auto image = OpenRadarProduct(CircularProduct());
  const auto transform =
      RadarUtil::GetSARXform2(image->view.Dataset(), model, elevation, /*correctsGeoid=*/false, /*constantZ=*/0);
  ASSERT_TRUE(transform);
  const WKSPoint pixel = ExpectedPixel(3.5, 0.6, 200);
  ExpectNear(Transformed(transform, toviMapToNative, WKSPoint{3.5, 0.6}), pixel, 1e-3);
  // The z of 0 does not fix the height: the line of sight is followed to the raster's surface, and
  // the 200 m found there are returned.
  const WKSPointZ ground = Transformed(transform, toviNativeToMap, WKSPointZ{pixel.x, pixel.y, 0});
  ExpectNear({ground.x, ground.y}, {3.5, 0.6}, 1e-6);
  EXPECT_NEAR(ground.z, 200, 1e-2);

  const auto other = Create<IGeodataXform>(CLSID_RangeDopplerXform);
  ASSERT_EQ(other.Query<IRangeDopplerXform>()->InitializeFromProperties(image->view.Dataset()), S_OK);
  // Before it is paired, this transform assumes a height of 0. Pairing makes it use the heights of
  // the other transform, so the same location then falls on the pixel computed for 200 m.
  ExpectNear(Transformed(other, toviMapToNative, WKSPoint{3.5, 0.6}), ExpectedPixel(3.5, 0.6, 0), 1e-3);
  ASSERT_EQ(other.Query<IRangeDopplerXform>()->putref_PairedXform(transform), S_OK);
  ExpectNear(Transformed(other, toviMapToNative, WKSPoint{3.5, 0.6}), pixel, 1e-3);
}

// At the edge of an elevation raster, the ground may have a step. The iteration along a line of sight does not converge
// there, but the pixel must map back to itself.
TEST(SensorModelXformTest, PixelsOfACliffMapBackToThemselves) {
  // The single cell ends at longitude 4, where the ground drops from 1000 m to the constant 0.
  const auto elevation = MakeRaster({1, 1, rstF32, {{1000}}, /*left=*/3, /*top=*/1, /*cellSize=*/1, "EPSG:4326"});
  const auto transform = RadarUtil::GetSARXform2(OpenRadarProduct(CircularProduct())->view.Dataset(), model, elevation,
                                                 /*correctsGeoid=*/false, /*constantZ=*/0);
  const WKSPoint foot = ExpectedPixel(4, 0.6, 0), top = ExpectedPixel(4, 0.6, 1000);
  // Halfway between the ranges of the foot and the top, the line of sight meets the face of the
  // cliff, where neither height gives the right range.
  const WKSPointZ pixel{(foot.x + top.x) / 2, foot.y, 0};
  // The whole point is passed on, including the z found on the ground, so that the way back uses
  // the same height.
  const WKSPointZ back = Transformed(transform, toviMapToNative, Transformed(transform, toviNativeToMap, pixel));
  ExpectNear({back.x, back.y}, {pixel.x, pixel.y}, 1e-3);
}

// Two bursts of 5000 lines, or 10 s. The second one begins at 8 s, and is used from 9 s on. Its first line is line 4000
// of a continuous image, but line 5000 if the bursts are stacked.
TEST(SensorModelXformTest, RowsAreThoseOfStackedBurstsOrOfAContinuousImage) {
  auto keys = CircularProduct();
  keys["Burst_Rows"] = "5000";
  keys["Bursts"] = R"([{"azimuthTime": "2020-01-01T00:01:00"}, {"azimuthTime": "2020-01-01T00:01:08"}])";
  const auto image = OpenRadarProduct(keys);
  // GetSARXform2 gives rows as they are stored, with stacked bursts, while the transform created
  // directly ignores the bursts and counts lines by time alone.
  const auto stacked = TransformOf(image), continuous = Create<IGeodataXform>(CLSID_RangeDopplerXform);
  ASSERT_TRUE(stacked);
  ASSERT_EQ(continuous.Query<IRangeDopplerXform>()->InitializeFromProperties(image->view.Dataset()), S_OK);
  for (const double latitude : {0.1, 0.7}) {
    const WKSPoint pixel = ExpectedPixel(3.5, latitude, 0);
    const bool isInSecond = -pixel.y * 0.002 > 9;
    // Makes sure that the two latitudes fall into different bursts, so that both cases are tested.
    EXPECT_EQ(isInSecond, latitude > 0.5);
    ExpectNear(Transformed(continuous, toviMapToNative, WKSPoint{3.5, latitude}), pixel, 1e-3);
    ExpectNear(Transformed(stacked, toviMapToNative, WKSPoint{3.5, latitude}),
               {pixel.x, isInSecond ? pixel.y - 1000 : pixel.y}, 1e-3);
  }
}

TEST(SensorModelXformTest, TheHeightOfTheGroundComesFromTheProductUnlessItIsGiven) {
  auto keys = CircularProduct();
  // Opens the product again on each call, because keys is captured by reference and changes
  // between the checks.
  const auto constantOf = [&](double z, bool correctsGeoid) {
    const auto transform =
        RadarUtil::GetSARXform2(OpenRadarProduct(keys)->view.Dataset(), model, /*elevation=*/nullptr, correctsGeoid, z);
    double constant = 0;
    ElevationSettingsOf(transform)->get_ConstantZ(&constant);
    return constant;
  };
  // With no height given and none in the product, 0 is used.
  EXPECT_EQ(constantOf(std::nan(""), /*correctsGeoid=*/false), 0);
  // The height nearest to the middle of the image, which is at 10 s.
  keys["TerrainHeights"] = R"([{"azimuthTime": "2020-01-01T00:01:01", "value": 100},
                               {"azimuthTime": "2020-01-01T00:01:11", "value": 200}])";
  // The entries are at 1 s and 11 s, so the second is nearer to the middle at 10 s.
  EXPECT_EQ(constantOf(std::nan(""), false), 200);
  // A given height wins over those of the product.
  EXPECT_EQ(constantOf(50, false), 50);
  keys["GeolocationGridPoints"] =
      R"([{"line": 0, "pixel": 0, "height": 1}, {"line": 5000, "pixel": 10000, "height": 300},
                                      {"line": 9999, "pixel": 19999, "height": 2}])";
  EXPECT_EQ(constantOf(std::nan(""), false), 300);

  // The height above the geoid is different.
  const WKSPoint middle =
      Transformed(TransformOf(OpenRadarProduct(keys), 300), toviNativeToMap, WKSPoint{10000, -5000});
  const double height = 300;
  double aboveGeoid = 0;
  ASSERT_TRUE(SARUtilCoordSys::GetOrthometricHeights(&middle.y, &middle.x, &height, 1, &aboveGeoid));
  EXPECT_NEAR(constantOf(std::nan(""), /*correctsGeoid=*/true), aboveGeoid, 1e-6);
  const auto changed = ElevationSettingsOf(TransformOf(OpenRadarProduct(keys), std::nan("")));
  double constant = 0;
  // The correction can also be switched on after the transform was made, and the constant must
  // then follow as if it had been requested from the start.
  changed->put_CorrectGeoid(VARIANT_TRUE);
  changed->get_ConstantZ(&constant);
  EXPECT_NEAR(constant, aboveGeoid, 1e-6);
}

TEST(SARUtilCoordSysTest, TheGeoidLiesAboveTheEllipsoidInParis) {
  const double latitudes[] = {49, 49}, longitudes[] = {2, 2};
  double heights[] = {100, 0};
  // Latitudes come before longitudes, and the output may be the same array as the input. The geoid
  // is 44.643 m above the ellipsoid here, so 100 becomes 55.357.
  ASSERT_TRUE(SARUtilCoordSys::GetOrthometricHeights(latitudes, longitudes, heights, 2, heights));
  EXPECT_NEAR(heights[0], 100 - 44.643, 0.001);
  EXPECT_NEAR(heights[1], -44.643, 0.001);
}

TEST(SensorModelXformTest, IsStoredWithoutItsDataset) {
  const auto image = OpenRadarProduct(CircularProduct());
  const auto transform = TransformOf(image, 100);
  ComPtr<IUnknown> read;
  ASSERT_EQ(CloneThroughStream(transform, read), S_OK);
  const auto copy = read.Query<IGeodataXform>();
  WKSPoint point{3.5, 0.6};
  // The copy has its settings but no dataset to read the product's keys from, so it reports
  // E_PENDING until one is set. The constant height of 100 is part of what is stored, as the last
  // check shows.
  EXPECT_EQ(copy->TransformPoints(toviMapToNative, 1, &point), E_PENDING);
  ASSERT_EQ(copy.Query<IDatasetTransform>()->put_RasterDataset(image->view.Dataset()), S_OK);
  ExpectNear(Transformed(copy, toviMapToNative, WKSPoint{3.5, 0.6}), ExpectedPixel(3.5, 0.6, 100), 1e-3);
}

TEST(SensorModelXformTest, AProductThatLacksAKeyIsRefused) {
  for (const char* key :
       {"FirstLineUtcTime", "AzimuthTimeInterval", "SlantRangeTime", "RangeSamplingRate", "OrbitStateVectors"}) {
    auto keys = CircularProduct();
    keys.erase(key);
    const auto image = OpenRadarProduct(keys);
    EXPECT_FALSE(TransformOf(image)) << key;
    EXPECT_EQ(Create<IRangeDopplerXform>(CLSID_RangeDopplerXform)->InitializeFromProperties(image->view.Dataset()),
              S_FALSE)
        << key;
  }
  const auto transform = Create<ISensorModelXform>(CLSID_SensorModelXform);
  EXPECT_EQ(transform->put_SensorModelName(u"RPC"), E_INVALIDARG);
  EXPECT_EQ(transform->Initialize(nullptr), E_INVALIDARG);
  // A raster without any radar keys is a valid dataset but not a product, hence E_FAIL and not
  // E_INVALIDARG as for null.
  EXPECT_EQ(transform->Initialize(MakeRaster({1, 1, rstU8, {{1}}})->view.Dataset()), E_FAIL);
}

}  // namespace
}  // namespace tovi::test
