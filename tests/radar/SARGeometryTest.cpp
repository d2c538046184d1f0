/*
 * Checks the conversion between ground locations and radar pixels by comparing it with a circular
 * orbit, for which the helpers in RadarProducts.h give the expected states and lines of sight.
 * Orbit interpolation is checked first, because every geometry here is created from an orbit and
 * an image description. The geometry is then compared with pixel formulas written out per image
 * layout, and checked by mapping points there and back. Polynomials and tie point grids are tested
 * separately, with small inputs whose results can be worked out by hand.
 */
#include "platform/radar/SARPolynomials.h"
#include "platform/radar/TiePointGrid.h"
#include "tests/RadarProducts.h"

namespace tovi::test {
namespace {

// State vectors are 10 s apart and both ends are included, so -20 to 40 gives seven of them.
Orbit CircularOrbit(double from, double to) {
  std::vector<StateVector> table;
  for (double time = from; time <= to; time += 10) table.push_back(CircularState(time));
  return Orbit(table);
}

TEST(OrbitTest, InterpolatesBetweenStateVectors) {
  const Orbit orbit = CircularOrbit(-20, 40);
  StateVector state;
  // The first and last times lie 10 s outside the table, the farthest that is still answered, as
  // the checks at -30.1 and 50.1 show. Extrapolated states get a tolerance a thousand times wider
  // than interpolated ones.
  for (const double time : {-30.0, -14.0, 0.0, 3.0, 25.0, 39.9, 50.0}) {
    ASSERT_TRUE(orbit.At(time, state)) << time;
    const bool isBetween = time > -20 && time < 40;
    const StateVector expected = CircularState(time);
    EXPECT_NEAR(Length(state.position - expected.position), 0, isBetween ? 1e-7 : 1e-4) << time;
    EXPECT_NEAR(Length(state.velocity - expected.velocity), 0, isBetween ? 1e-7 : 1e-4) << time;
  }
  EXPECT_FALSE(orbit.At(-30.1, state));
  EXPECT_FALSE(orbit.At(50.1, state));
  // Two vectors of the same time span no interval, so the orbit counts as empty. Vectors in
  // descending order are accepted, as the next check shows.
  EXPECT_TRUE(Orbit({CircularState(0), CircularState(0)}).IsEmpty());
  EXPECT_TRUE(Orbit({CircularState(10), CircularState(0)}).At(5, state));
  // Each vector gives a position and a velocity, so two of them set four conditions per
  // coordinate, as many as a cubic has coefficients.
  EXPECT_NEAR(Length(state.position - CircularState(5).position), 0, 0.01)
      << "two vectors determine a cubic polynomial";
}

// The 10000 lines take 20 s, and the columns reach from 800 km to 999.99 km. Tests that convert
// points need an orbit around these 20 s, hence the tables from -30 to 50.
SARImage Scene() {
  SARImage image;
  image.columns = 20000;
  image.rows = 10000;
  image.lineInterval = 0.002;
  image.nearRange = 8e5;
  image.columnSpacing = 10;
  return image;
}

TEST(SARGeometryTest, ConvertsLocationsToPixelsAndBack) {
  using Change = void (*)(SARImage&);
  const struct {
    const char* name;
    Change change;
    double east;  // 1 if the ground is east of the satellite, -1 if it is west
    // Gives the expected column and row from the time and range of a sight. Rows count downwards
    // from 0 here, whereas the geometry returns them as negative y, so the comparison below flips
    // the sign.
    WKSPoint (*pixel)(double time, double range);
  } cases[] = {
      {"plain", [](SARImage&) {}, 1,
       [](double t, double r) {
         return WKSPoint{(r - 8e5) / 10, t / 0.002};
       }},
      {"looks left", [](SARImage& i) { i.looksLeft = true; }, -1,
       [](double t, double r) {
         return WKSPoint{(r - 8e5) / 10, t / 0.002};
       }},
      {"farthest column first", [](SARImage& i) { i.isFirstColumnFarthest = true; }, 1,
       [](double t, double r) {
         // The nearest range falls on the last column: 800 km gives 19999, and 10 m more gives
         // 19998.
         return WKSPoint{19999 - (r - 8e5) / 10, t / 0.002};
       }},
      {"last line first", [](SARImage& i) { i.lineInterval = -0.002; }, 1,
       [](double t, double r) {
         // With a negative interval, later times have smaller rows: 1 s gives row -500, which lies
         // outside the image but is still computed.
         return WKSPoint{(r - 8e5) / 10, t / -0.002};
       }},
      {"bursts",
       [](SARImage& i) {
         i.linesPerBurst = 5000;
         // Each burst lasts 10 s, so the two overlap from 8 s to 10 s, and the change from one to
         // the other is at 9 s. Time 9 is row 4500 of the first burst, while 9.5 is row 5000 + 1.5
         // / 0.002 = 5750.
         i.bursts = {{0, 9}, {8, 18}};
       },
       1,
       [](double t, double r) {
         return WKSPoint{(r - 8e5) / 10, t <= 9 ? t / 0.002 : 5000 + (t - 8) / 0.002};
       }},
      // Columns at equal distances on the ground, which are 2 or 1.25 times those along the line of sight.
      {"ground range",
       [](SARImage& i) {
         i.conversions = {
             {.time = 0, .slantOrigin = 8e5, .groundOrigin = 100, .toGround = {0, 2}, .toSlant = {8e5 + 50, 0.5}},
             {.time = 10, .slantOrigin = 8e5, .groundOrigin = 0, .toGround = {0, 1.25}, .toSlant = {8e5, 0.8}}};
       },
       1,
       [](double t, double r) {
         // The conversion nearest in time applies, so the change is at 5 s, halfway between the
         // two. A range of 801 km is column 200 before it and column 125 after it.
         return WKSPoint{(r - 8e5) * (t < 5 ? 2 : 1.25) / 10, t / 0.002};
       }},
  };
  for (const auto& [name, change, east, pixel] : cases) {
    SARImage image = Scene();
    change(image);
    SARGeometry geometry;
    ASSERT_EQ(SARGeometry::Create(image, CircularOrbit(-30, 50), geometry), S_OK);
    for (const auto& [longitude, latitude, height] :
         {std::array{3.0, 0.1, 0.0}, {4.5, 0.5, 8848.0}, {3.5, 1.0, -430.0}}) {
      const Vector3 ground = ToEarthFixed(east * longitude, latitude, height);
      const auto [time, range] = CircularSight(ground);
      const SARGeometry::LineOfSight sight = geometry.LineOfSightTo(ground);
      EXPECT_NEAR(sight.time, time, 1e-9) << name;
      EXPECT_NEAR(sight.range, range, 1e-6) << name;
      const WKSPoint expected = pixel(time, range);
      WKSPoint point{east * longitude, latitude};
      // Points are converted in place, so ToGround below starts from the computed pixel and not
      // from the expected one. The height has to be passed again, since a pixel alone does not
      // determine a location.
      geometry.ToImage({&point, 1}, {&height, 1});
      EXPECT_NEAR(point.x, expected.x, 1e-5) << name;
      EXPECT_NEAR(point.y, -expected.y, 1e-5) << name;
      geometry.ToGround({&point, 1}, {&height, 1});
      EXPECT_NEAR(point.x, east * longitude, 1e-6) << name;
      EXPECT_NEAR(point.y, latitude, 1e-7) << name;
    }
  }
}

// Locations are computed for a few columns and heights, and interpolated between them. They must map back to their
// pixels, also across the date line.
TEST(SARGeometryTest, InterpolatedLocationsAreAccurate) {
  for (const double turn : {0.0, 176.5}) {
    const double c = std::cos(turn * M_PI / 180), s = std::sin(turn * M_PI / 180);
    // Turns positions and velocities alike about the earth's axis, which changes only the
    // longitudes of the scene and leaves the sights as they were.
    const auto rotate = [&](const Vector3& v) { return Vector3{c * v.x - s * v.y, s * v.x + c * v.y, v.z}; };
    std::vector<StateVector> table;
    for (double time = -30; time <= 50; time += 10) {
      const StateVector state = CircularState(time);
      table.push_back({time, rotate(state.position), rotate(state.velocity)});
    }
    SARGeometry geometry;
    ASSERT_EQ(SARGeometry::Create(Scene(), Orbit(table), geometry), S_OK);
    std::vector<WKSPoint> pixels;
    std::vector<double> heights;
    for (int i = 0; i < 4000; ++i) {
      // The integer division puts 100 consecutive points on one row, 4.9 columns apart, and the
      // next 100 are 250 rows further down. Point 1234 is at column 6046.6 and y -3000.25. Heights
      // vary between 10 and 790 m from point to point, so neighbours on a row do not share one.
      pixels.push_back({4.9 * i, -(i / 100 * 250 + 0.25)});
      heights.push_back(400 + 390 * std::sin(i * 0.7));
    }
    std::vector<WKSPoint> points = pixels;
    geometry.ToGround(points, heights);
    const WKSPoint together = points[1234];
    const auto [lowest, highest] = std::ranges::minmax(points, {}, &WKSPoint::x);
    // Longitudes on both sides of the date line are near 180 and -180, so their spread exceeds
    // 180. This makes sure that the turned scene really crosses it and the other does not.
    EXPECT_EQ(highest.x - lowest.x > 180, turn > 0);  // across the date line
    geometry.ToImage(points, heights);
    for (std::size_t i = 0; i < points.size(); ++i) {
      ASSERT_NEAR(points[i].x, pixels[i].x, 1e-5) << i;
      ASSERT_NEAR(points[i].y, pixels[i].y, 1e-5) << i;
    }
    WKSPoint alone = pixels[1234];
    geometry.ToGround({&alone, 1}, {&heights[1234], 1});
    // The comparison is exact because a location must not depend on which other points are
    // converted in the same call.
    EXPECT_EQ(alone.x, together.x);
    EXPECT_EQ(alone.y, together.y);
  }
}

TEST(SARGeometryTest, PointsThatTheRadarDoesNotSeeBecomeEmpty) {
  SARGeometry geometry;
  ASSERT_EQ(SARGeometry::Create(Scene(), CircularOrbit(-30, 50), geometry), S_OK);
  constexpr double seaLevel[] = {0, 0, 0, 0};
  WKSPoint onGround[] = {{-3, 0.5}, {3, 20}, {3, noCoordinate}, {3, 0.5}};  // other side, beyond the orbit, empty
  geometry.ToImage(onGround, seaLevel);
  EXPECT_TRUE(onGround[0].IsEmpty() && onGround[1].IsEmpty() && onGround[2].IsEmpty() && !onGround[3].IsEmpty());
  // The first two columns stand for ranges of 600 km and 3800 km, and y -100000 for 200 s, while
  // the orbit ends at 50 s. The valid last point shows that a failing point does not spoil the
  // others of its call.
  WKSPoint inImage[] = {{-20000, 0}, {300000, 0}, {0, -100000}, {0, 0}};  // above ground, beyond the horizon, no orbit
  geometry.ToGround(inImage, seaLevel);
  EXPECT_TRUE(inImage[0].IsEmpty() && inImage[1].IsEmpty() && inImage[2].IsEmpty() && !inImage[3].IsEmpty());

  EXPECT_EQ(SARGeometry::Create(Scene(), Orbit(), geometry), E_FAIL);
  EXPECT_EQ(SARGeometry::Create(SARImage(), CircularOrbit(-30, 50), geometry), E_FAIL);
}

TEST(SARPolynomialsTest, AreReadAndComputed) {
  const auto read = [](TextView text, RadarUtil::PolynomialRows& rows) {
    return RadarUtil::GetTwoDimensionalPolynomialCoefs(ParseJSONObject(text), rows);
  };
  RadarUtil::PolynomialRows rows;
  double value = 1;
  RadarUtil::ComputeTwoDimensionalPolynomialValue(rows, 2, 3, value);
  EXPECT_EQ(value, 1) << "without coefficients, the value is unchanged";
  // 5 + 2 x1² + 7 x1 x2
  ASSERT_EQ(read(uR"({"order1": 2, "order2": 1, "coefficients": [{"exponent1": 0, "exponent2": 0, "value": 5},
      {"exponent1": 2, "exponent2": 0, "value": 2}, {"exponent1": 1, "exponent2": 1, "value": 7}]})",
                 rows),
            S_OK);
  double x1 = 0, x2 = 0;
  RadarUtil::ComputeIndicesGlobalRowColToImgSpatialCoordXRowYCol(
      /*columnSpacing=*/0.5, /*rowSpacing=*/2, x1, x2, /*column=*/4, /*row=*/9, /*middleColumn=*/10, /*middleRow=*/10);
  // The first variable comes from the row, (9 - 10) * 2 = -2, and the second from the column, (4 -
  // 10) * 0.5 = -3.
  EXPECT_EQ(x1, -2);
  EXPECT_EQ(x2, -3);
  RadarUtil::ComputeTwoDimensionalPolynomialValue(rows, x1, x2, value);
  EXPECT_EQ(value, 5 + 8 + 42);
  // An exponent above the declared order is refused.
  EXPECT_EQ(
      read(uR"({"order1": 0, "order2": 0, "coefficients": [{"exponent1": 1, "exponent2": 0, "value": 5}]})", rows),
      E_INVALIDARG);
  EXPECT_EQ(read(uR"({"order1": 21, "order2": 0, "coefficients": []})", rows), E_INVALIDARG);
  // The refused reads must leave the polynomial that was read before them in place.
  EXPECT_EQ(rows.size(), 3u);
}

TEST(TiePointGridTest, IsLinearBetweenItsPoints) {
  const auto make = [](std::uint64_t height, std::uint64_t width, std::vector<double> values) {
    return TiePointGrid::NewTiePointGrid(/*columnOffset=*/0.5, /*rowOffset=*/0.5, /*columnStep=*/10, /*rowStep=*/5,
                                         height, width, /*rows=*/10, /*columns=*/20, "incidence_angle", "deg", values);
  };
  const auto grid = make(3, 3, {30, 31, 32, 40, 41, 42, 50, 51, 52});
  ASSERT_TRUE(grid);
  EXPECT_EQ(grid->GetRasterWidth(), 20);
  EXPECT_EQ(grid->GetRasterHeight(), 10);
  EXPECT_DOUBLE_EQ(grid->GetPixelValueAt(0, 0), 30);
  // Tie points lie on pixel centres, since the offsets are 0.5. Row 1 is a fifth of the way to the
  // next row of tie points, which adds 2, and column 15 is one and a half steps along, which adds
  // 1.5.
  EXPECT_DOUBLE_EQ(grid->GetPixelValueAt(1, 15), 33.5);
  // Pixels outside are moved to the nearest pixel of the raster, here row 0 and column 19, which
  // gives 30 + 1.9.
  EXPECT_DOUBLE_EQ(grid->GetPixelValueAt(-1, 99), 31.9);
  // Interpolation needs at least two rows of tie points, and the number of values must be height
  // times width, which is 6 in the next call.
  EXPECT_FALSE(make(1, 3, {1, 2, 3}));
  EXPECT_FALSE(make(2, 3, {1, 2, 3, 4, 5}));
}

}  // namespace
}  // namespace tovi::test
