#include <cmath>

#include "platform/host/documents/JsonConverter.h"
#include "platform/host/geometry/Projecting.h"
#include "platform/runtime/ErrorInfo.h"
#include "tests/Cameras.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

constexpr WKSPoint emptyPoint;  // both coordinates are NaN

WKSPoint Transformed(IGeodataXform* transform, toviTransformDirection direction, WKSPoint point) {
  EXPECT_EQ(transform->TransformPoints(direction, 1, &point), S_OK);
  return point;
}

void ExpectNear(WKSPoint actual, WKSPoint expected, double tolerance) {
  EXPECT_NEAR(actual.x, expected.x, tolerance);
  EXPECT_NEAR(actual.y, expected.y, tolerance);
}

// Returns side × side points in a lattice, 10 apart.
template <class Formula>
ControlPoints PointsOf(int side, Formula&& formula) {
  ControlPoints points;
  for (int i = 0; i < side * side; ++i) {
    points.native.push_back({i % side * 10.0, i / side * -10.0});
    points.map.push_back(formula(points.native.back()));
  }
  return points;
}

TEST(TransformTest, FitsFindTheFormulaBehindTheirPoints) {
  using Formula = WKSPoint (*)(WKSPoint);
  const Formula linear = [](WKSPoint p) { return WKSPoint{5e5 + 2 * p.x + p.y, 5e6 - p.x + 3 * p.y}; };
  const Formula square = [](WKSPoint p) { return WKSPoint{p.x + p.y * p.y / 1000, p.y + p.x * p.y / 1000}; };
  const Formula cubic = [](WKSPoint p) { return WKSPoint{p.x + p.y * p.y * p.y / 1e5, p.y}; };
  const Formula oblique = [](WKSPoint p) { return WKSPoint{5e5 + p.x / (1 + p.x / 50), 5e6 + p.y / (1 + p.x / 50)}; };
  const struct {
    Formula formula;
    ComPtr<IGeodataXform> fit;
    double backTolerance;  // the inverse of a polynomial is only approximate
  } cases[] = {
      {linear, MakePolynomialTransform(PointsOf(2, linear), 1), 1e-4},
      {square, MakePolynomialTransform(PointsOf(3, square), 2), 0.01},
      {square, MakePolynomialTransform(PointsOf(3, square), 0), 0.01},  // order 0: chosen by the number of points
      {cubic, MakePolynomialTransform(PointsOf(4, cubic), 3), 1e-4},
      {linear, MakeSplineTransform(PointsOf(3, linear)), 1e-4},
      {oblique, MakeProjectiveTransform(PointsOf(2, oblique)), 1e-4},
      {oblique, MakeProjectiveTransform(PointsOf(4, oblique)), 1e-4},
  };
  for (const auto& [formula, fit, backTolerance] : cases) {
    constexpr WKSPoint between{13, -7};
    ASSERT_TRUE(fit);
    ExpectNear(Transformed(fit, toviNativeToMap, between), formula(between), 1e-6);
    ExpectNear(Transformed(fit, toviMapToNative, formula(between)), between, backTolerance);
    EXPECT_TRUE(Transformed(fit, toviMapToNative, emptyPoint).IsEmpty());
  }
  const auto throughAll = MakeSplineTransform(PointsOf(4, oblique));
  ExpectNear(Transformed(throughAll, toviNativeToMap, {20, -10}), oblique({20, -10}), 1e-6);
  const auto plane = MakeProjectiveTransform(PointsOf(2, oblique));
  EXPECT_TRUE(Transformed(plane, toviNativeToMap, {-60, 0}).IsEmpty()) << "beyond the horizon";
}

TEST(TransformTest, APolynomialCanGetOtherControlPoints) {
  const auto doubled = [](WKSPoint p) { return WKSPoint{2 * p.x, 2 * p.y}; };
  const auto shifted = [](WKSPoint p) { return WKSPoint{p.x + 1, p.y}; };
  ControlPoints points = PointsOf(3, doubled);
  points.reference = MakeSpatialReference("EPSG:4326");
  const auto transform = MakePolynomialTransform(points, 0).Query<IControlPointXform>();
  ASSERT_TRUE(transform);
  const auto geodata = transform.Query<IGeodataXform>();
  geodata->put_SpatialReference(MakeSpatialReference("EPSG:3857"));
  constexpr double degree = 111319.4908;  // in metres of Web Mercator
  std::vector<WKSPoint> native, map;
  std::int32_t order = 0;
  ASSERT_EQ(transform->GetControlPoints(native, map, order), S_OK);
  EXPECT_EQ(order, 2);
  ASSERT_EQ(native.size(), 9u);
  ASSERT_EQ(map.size(), 9u);
  ExpectNear(native[1], {10, 0}, 0);
  ExpectNear(map[1], {20 * degree, 0}, 0.01);

  // Four points are too few for order 2, both lists must have the same length, and the order must be given here.
  const ControlPoints others = PointsOf(2, shifted);
  EXPECT_EQ(transform->DefineFromControlPoints(others.native, others.map, 2), E_INVALIDARG);
  EXPECT_EQ(transform->DefineFromControlPoints(others.native, {others.map[0]}, 1), E_INVALIDARG);
  EXPECT_EQ(transform->DefineFromControlPoints(others.native, others.map, 0), E_INVALIDARG);
  ExpectNear(Transformed(geodata, toviNativeToMap, {10, 0}), {20 * degree, 0}, 0.01);
  ASSERT_EQ(transform->DefineFromControlPoints(others.native, others.map, 1), S_OK);
  ExpectNear(Transformed(geodata, toviNativeToMap, {10, 0}), {11, 0}, 1e-6);
}

TEST(TransformTest, PointsThatDetermineNothingAreRefused) {
  const auto same = [](WKSPoint p) { return p; };
  const std::vector<WKSPoint> line = {{0, 0}, {1, 1}, {2, 2}, {3, 3}};
  EXPECT_FALSE(MakePolynomialTransform(PointsOf(2, same), 2));
  EXPECT_FALSE(MakePolynomialTransform(PointsOf(4, same), 4));
  EXPECT_FALSE(MakePolynomialTransform({line, line, nullptr}, 1));
  EXPECT_FALSE(MakeProjectiveTransform({line, line, nullptr}));
  EXPECT_FALSE(MakeSplineTransform({line, {{0, 0}, {1, 0}, {0, 1}}, nullptr}));
  EXPECT_FALSE(MakeRationalTransform({u"LINE_OFF=0"}));
}

TEST(TransformTest, ReadsControlPointsFromJson) {
  for (const String type : {u"Polynomial", u"Spline", u"Projective"}) {
    const auto json = ParseJSONObject(uR"({"type": ")" + type +
                                      uR"(Transform", "spatialReference": {"wkid": 32633},
        "nativePoints": [0, 0, 4, 0, 0, -2, 4, -2], "mapPoints": [100, 50, 140, 50, 100, 30, 140, 30]})");
    ComPtr<IUnknown> read;
    ASSERT_EQ(ObjectFromJSON(json, /*typeName=*/nullptr, read), S_OK);
    ExpectNear(Transformed(read.Query<IGeodataXform>(), toviNativeToMap, {1, -1}), {110, 40}, 1e-9);
    EXPECT_TRUE(IsProjected(MapReferenceOf(read.Query<IGeodataXform>())));
  }
}

// On the equator, a degree has 111319.49 metres in Web Mercator.
TEST(TransformTest, AnotherReferenceOfACopyKeepsTheOriginal) {
  const auto inDegrees = MakeRectangleTransform({0, 0, 1, 1}, {0, 0, 2, 2}, MakeSpatialReference("EPSG:4326"));
  constexpr double tolerance = 1;  // rasters may interpolate positions with errors of up to this many native pixels
  const auto original = MakeToleranceTransform(ChainTransforms(MakeIdentityTransform(nullptr), inDegrees), tolerance);
  ComPtr<IGeodataXform> copy;
  ASSERT_EQ(CopyTransform(original, copy), S_OK);
  EXPECT_TRUE(IsSameTransform(original, copy));
  ASSERT_EQ(copy->put_SpatialReference(MakeSpatialReference("EPSG:3857")), S_OK);
  EXPECT_FALSE(IsSameTransform(original, copy));
  ExpectNear(Transformed(copy, toviNativeToMap, {0.5, 0}), {111319.49, 0}, 0.01);
  ExpectNear(Transformed(copy, toviMapToNative, {111319.49, 0}), {0.5, 0}, 1e-6);
  ExpectNear(Transformed(original, toviNativeToMap, {0.5, 0}), {1, 0}, 0);
}

// The camera sees the ground at 2° east, 49° north in column height / 100. The geoid is 44.643 m above the ellipsoid
// there. In `dem`, this point is a quarter of the way from the centre of the first cell to that of the second.
TEST(TransformTest, ElevationSettingsDetermineTheHeightOfTheGround) {
  const auto dem = [](Values cells) {
    return MakeRaster({2, 1, rstF32, {cells}, /*left=*/1.25, /*top=*/49.5, /*cellSize=*/1, "EPSG:4326"});
  };
  using Settings = IElevationSettings2&;
  const struct {
    std::function<void(Settings)> change;
    double height;
  } cases[] = {
      {[](Settings) {}, 200},
      {[](Settings s) { s.put_ConstantZ(std::nan("")); }, 200},
      {[](Settings s) { s.put_ZFactor(3); }, 600},
      {[](Settings s) { s.put_ZOffset(-50); }, 150},
      {[](Settings s) { s.put_MinimumZ(300); }, 300},
      {[](Settings s) { s.put_MaximumZ(100); }, 100},
      {[](Settings s) { s.put_CorrectGeoid(VARIANT_TRUE); }, 244.643},
      {[&](Settings s) {
         s.put_ElevationRaster(dem({400, 800}));
       },
       500},
      {[&](Settings s) {
         s.put_ElevationRaster(dem({400, hole}));
       },
       400},
      {[&](Settings s) {
         s.put_ElevationRaster(dem({hole, 800}));
       },
       200},
      {[&](Settings s) {  // a small gap is interpolated
         s.put_ElevationRaster(MakeRaster(
             {5, 1, rstF32, {{400, hole, hole, hole, 800}}, /*left=*/-0.5, /*top=*/49.5, /*cellSize=*/1, "EPSG:4326"}));
       },
       600},
      {[&](Settings s) {
         s.put_ElevationRaster(dem({400, 800}));
         s.put_UseElevationRaster(VARIANT_FALSE);
       },
       200},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const auto camera = MakeRationalTransform(TiltedCamera());
    const auto settings = camera.Query<IElevationSettings2>();
    settings->put_ConstantZ(200);
    c.change(*settings);
    ExpectNear(Transformed(camera, toviMapToNative, {2, 49}), {c.height / 100, 0}, 1e-4);
    ExpectNear(Transformed(camera, toviNativeToMap, {c.height / 100, 0}), {2, 49}, 1e-7);
  }
}

// The ground rises 300 m per pixel, so a simple fixed-point iteration would diverge. With d = longitude - 2, column 20
// sees the ground where 1000 d + 3000 d = 20.
TEST(TransformTest, LinesOfSightFindSteepGround) {
  const auto camera = MakeRationalTransform(TiltedCamera());
  camera.Query<IElevationSettings>()->put_ElevationRaster(
      MakeRaster({2, 1, rstF64, {{-30000, 30000}}, /*left=*/1.8, /*top=*/49.1, /*cellSize=*/0.2, "EPSG:4326"}));
  WKSPointZ points[] = {{20, 0, 0}};
  const auto spatial = camera.Query<IPointTransform3D>();
  ASSERT_EQ(spatial->TransformPoints3D(toviNativeToMap, 1, points), S_OK);
  EXPECT_NEAR(points[0].x, 2.005, 1e-7);
  EXPECT_NEAR(points[0].z, 1500, 0.01);
  WKSPointZ ground[] = {{2.005, 49, UndefinedElevation}, {2.005, 49, 100}};
  ASSERT_EQ(spatial->TransformPoints3D(toviMapToNative, 2, ground), S_OK);
  EXPECT_NEAR(ground[0].x, 20, 1e-6);
  EXPECT_NEAR(ground[1].x, 6, 1e-6);
}

TEST(ProjectingTest, ComparesHeightsSeparately) {
  const struct {
    const char *a, *b;
    bool samePlaces, sameHeights;  // heights are also the same if one reference has none
  } cases[] = {
      {"EPSG:4326+5773", "EPSG:4979", true, false},        {"EPSG:4326+5773", "EPSG:4326", true, true},
      {"EPSG:4326+5773", "EPSG:32633+5773", false, true},  {"EPSG:4326+5773", "EPSG:4326+3855", true, false},
      {"EPSG:26910+5703", "EPSG:26910+6360", true, false},  // metres and feet
      {"EPSG:26910+5703", "EPSG:26910+6357", true, false},  // heights and depths
  };
  for (const auto& [a, b, samePlaces, sameHeights] : cases) {
    EXPECT_EQ(IsSameSpatialReference(MakeSpatialReference(a), MakeSpatialReference(b)), samePlaces) << a << b;
    EXPECT_EQ(IsVCSSame(MakeSpatialReference(a), MakeSpatialReference(b)), sameHeights) << a << b;
  }
}

TEST(ProjectingTest, ReferencesDeclareTheOriginOfHeights) {
  const std::pair<const char*, HeightOrigin> cases[] = {
      {"EPSG:4326+5773", HeightOrigin::Sea},
      {"EPSG:26910+5703", HeightOrigin::Sea},
      {"EPSG:4979", HeightOrigin::Ellipsoid},
      {"EPSG:32633", HeightOrigin::Unstated},
  };
  for (const auto& [reference, origin] : cases)
    EXPECT_EQ(HeightOriginOf(MakeSpatialReference(reference)), origin) << reference;
  EXPECT_EQ(HeightOriginOf(nullptr), HeightOrigin::Unstated);
}

TEST(ProjectingTest, ExtentsReachTheEdgesOfTheMap) {
  constexpr double edge = 20037508.3428;
  const struct {
    const char *from, *to;
    WKSEnvelope extent;
    double xmax, ymax;
  } cases[] = {
      {"EPSG:32660", "EPSG:4326", {7e5, -1e5, 9e5, 0}, 180, 0},      // across the date line
      {"EPSG:4326", "EPSG:3857", {171, -5, 188, 0}, edge, 0},        // the same
      {"EPSG:3413", "EPSG:4326", {-1e5, -2e5, 3e5, 1e5}, 180, 90},   // around the pole
      {"EPSG:4326", "EPSG:3857", {-180, -90, 180, 90}, edge, edge},  // Mercator has no poles
  };
  for (auto [from, to, extent, xmax, ymax] : cases) {
    ASSERT_EQ(Project(extent, MakeSpatialReference(from), MakeSpatialReference(to)), S_OK);
    ExpectNear({extent.xmax, extent.ymax}, {xmax, ymax}, 1e-3);
    EXPECT_NEAR(extent.xmin, -xmax, 1e-3);
  }
}

TEST(ProjectingTest, ReportsCoordinatesOfAnotherBody) {
  const auto earth = MakeSpatialReference("EPSG:4326"), mars = MakeSpatialReference("+proj=merc +R=3396190");
  for (const auto& [from, to] : {std::pair(earth, mars), {mars, earth}}) {
    ClearErrors();
    WKSPoint point{1, 1};
    EXPECT_EQ(Project({&point, 1}, from, to), E_FAIL);
    EXPECT_NE(ErrorText().find(u"different bodies"), String::npos);
  }
  ClearErrors();
}

// From the distance d, a geostationary satellite sees points up to the angle acos(a / d) = 81.2994 degrees from the
// point below it. This corresponds to the latitude 81.3284 on the ellipsoid.
TEST(ProjectingTest, ExtentsEndWhereTheMapDoes) {
  const struct {
    const char *from, *to;
    WKSEnvelope extent, expected;
  } cases[] = {
      {"+proj=geos +h=35785831 +a=6378169 +b=6356583.8",
       "+proj=longlat +a=6378169 +b=6356583.8",
       {-5.6e6, -5.6e6, 5.6e6, 5.6e6},
       {-81.2994, -81.3284, 81.2994, 81.3284}},
      {"EPSG:3412", "EPSG:3857", {-3e6, -3e6, 3e6, 3e6}, {-20037508.3428, -20037508.3428, 20037508.3428, 0}},
  };
  for (auto [from, to, extent, expected] : cases) {
    ASSERT_EQ(Project(extent, MakeSpatialReference(from), MakeSpatialReference(to)), S_OK);
    ExpectNear({extent.xmin, extent.ymin}, {expected.xmin, expected.ymin}, 0.01);
    EXPECT_NEAR(extent.xmax, expected.xmax, 0.01);
    if (expected.ymax != 0) EXPECT_NEAR(extent.ymax, expected.ymax, 0.01);  // 0: not checked
  }
}

// Positions of pixels are interpolated within square patches of the grid (Placement.cpp). Mercator and UTM are
// conformal, so the transformation is most curved along the edges of a patch, and hardly in its middle.
TEST(ProjectingTest, PixelsLieWithinAFractionOfACell) {
  constexpr std::int32_t side = 40;
  Values columns;
  for (int i = 0; i < side * side; ++i) columns.push_back(i % side + 0.5);
  const auto source =
      MakeRaster({side, side, rstF64, {columns}, /*left=*/1e5, /*top=*/8.4e6, /*cellSize=*/2e4, "EPSG:32633"});
  const auto warped = source->Copy();
  ASSERT_EQ(warped->putref_SpatialReference(MakeSpatialReference("EPSG:3857")), S_OK);
  ExpectConsistentReads(warped);
  const Grid& grid = warped->view.grid;
  std::vector<WKSPoint> centres;
  for (int i = 0; i < side * side; ++i)
    centres.push_back({grid.extent.xmin + (i % side + 0.5) * grid.CellWidth(),
                       grid.extent.ymax - (i / side + 0.5) * grid.CellHeight()});
  ASSERT_EQ(Project(centres, grid.reference, source->view.grid.reference), S_OK);
  const Values found = Read(warped);
  for (std::size_t i = 0; i < centres.size(); ++i) {
    const double x = (centres[i].x - 1e5) / 2e4, y = (8.4e6 - centres[i].y) / 2e4;
    if (x < 0.6 || x > side - 0.6 || y < 0.1 || y > side - 0.1) continue;
    ASSERT_TRUE(found[i]);
    // a third of this is due to averaging, since some pixels are larger than cells
    ASSERT_NEAR(*found[i], x, 1.0 / 48);
  }
}

}  // namespace
}  // namespace tovi::test
