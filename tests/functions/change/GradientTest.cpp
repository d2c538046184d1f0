/*
 * Checks the raster function that takes the difference between a value and the next one, either in
 * the next column, in the next row or in the next slice, and divides it by a distance or an
 * interval. Series and Gradient build small inputs and apply the function, so that the expected
 * numbers can be worked out by hand. Tests of valid input read pixels back, while refused input
 * goes through Bind, which returns the error code to compare. Differences between pixels come
 * first, then those along a dimension of a cube.
 */
#include "platform/host/multidimensional/SourceTime.h"
#include "platform/names/Names.h"
#include "tests/Cubes.h"

namespace tovi::test {
namespace {

// Callers pass u"x" and u"X", or u"stdtime" and u"StdTime", so names have to match without regard
// to case. With the unit DEFAULT the plain difference comes back, undivided.
ComPtr<Raster> Gradient(const ComPtr<Raster>& raster, const char16_t* dimension, const char16_t* unit = u"DEFAULT") {
  return Apply("GradientFunction",
               {{u"Raster", ValueOf(raster)}, {u"GradientDimension", dimension}, {u"DenominatorUnit", unit}});
}

// Entry i of pixels is the slice at entry i of times, so both lists need the same length. A slice
// has one band and one row, which is as wide as its list of values. Times along StdTime are in
// days.
ComPtr<Raster> Series(const std::vector<double>& times, const std::vector<Values>& pixels,
                      const char16_t* dimension = u"StdTime") {
  CubeDimension along{.name = dimension};
  for (const double time : times) along.values.push_back({time, time});
  std::vector<Picture> slices;
  for (const Values& values : pixels)
    slices.push_back({.columns = static_cast<std::int32_t>(values.size()), .rows = 1, .bands = {values}});
  return MakeCube({.dimensions = {along}, .slices = slices});
}

TEST(GradientTest, ReadsConsistently) {
  for (const char16_t* direction : {u"X", u"Y", u"XY"})
    ExpectConsistentReads(Gradient(MakeRandomRasterWithHoles(), direction));
  ExpectConsistentReads(Gradient(MakeRandomCubeWithHoles(4), u"StdTime"));
}

TEST(GradientTest, IsZeroWhereTheNextPixelIsMissing) {
  const auto raster = MakeRaster({.columns = 3,
                                  .rows = 2,
                                  .type = rstU8,
                                  .bands = {{7, 5, hole, 1, 9, 4}},
                                  .cellSize = 2,
                                  .reference = "EPSG:32633"});
  // Along x, 5 - 7 gives -2. The 5 has a hole to its right and gives 0, as do the pixels of the
  // last column, which have no neighbour. Only the hole itself stays a hole.
  ExpectValues(Read(Gradient(raster, u"x")), {-2, 0, hole, 8, -5, 0});
  const auto both = Gradient(raster, u"XY", u"CellSize");
  ASSERT_EQ(both->BandCount(), 2);
  // XY puts the x gradient in band 0 and the y gradient in band 1. The cells are 2 m wide, so the
  // -2 from above becomes -1.
  ExpectValues(Read(both, 0), {-1, 0, hole, 4, -2.5, 0});
  // Rows count downwards: (1 - 7) / 2 is -3. The hole stays invalid although there is a 4 below
  // it.
  ExpectValues(Read(both, 1), {-3, 2, hole, 0, 0, 0});
}

// Cells of 2 m, with values that rise by 3 per column and by 12 per row.
TEST(GradientTest, UsesTheRastersOwnCellsAtAnyOutputSize) {
  Picture slope{.columns = 8, .rows = 4, .type = rstU8, .bands = {{}}, .cellSize = 2, .reference = "EPSG:32633"};
  for (int i = 0; i < 32; ++i) slope.bands[0].emplace_back(3 * (i % 8) + 12 * (i / 8));
  for (const auto& [unit, metres] : {std::pair(u"DEFAULT", 1.0), {u"CELLSIZE", 2.0}}) {
    // An output pixel now covers 2 x 2 cells, yet the expected x gradient stays 3 and not 6,
    // because neighbours are taken in the source raster before resampling. The last output column
    // and row are 0 since they show source column 7 and row 3, which have no next pixel.
    const auto gradient = Resized(*Gradient(MakeRaster(slope), u"XY", unit), 4, 2);
    const double x = 3 / metres, y = 12 / metres;
    ExpectValues(Read(gradient, 0), {x, x, x, 0, x, x, x, 0});
    ExpectValues(Read(gradient, 1), {y, y, y, y, 0, 0, 0, 0});
  }
}

// At 60 degrees of latitude, a degree of longitude is half as long as on the equator, and distances in a Mercator
// projection are twice as long as on the ground.
TEST(GradientTest, DividesByTheSizeOfCellsOnTheGround) {
  // The top is half a cell above the latitude to be tested, so that the centre of the first row
  // lies exactly on it: 60.25 - 0.25 is 60. A degree measures about 111 km on the equator, hence
  // 55500 m for half a degree, and 27750 m at 60 degrees. In Mercator, the scale is 2 where y is
  // the radius times acosh(2).
  const struct {
    double top, cellSize;
    const char* reference;
    double width, height;
  } cases[] = {
      {60.25, 0.5, "EPSG:4326", 27750, 55500},
      {0.25, 0.5, "EPSG:4326", 55500, 55500},
      {0.25, 0.5, "+proj=longlat +R=3189068.5", 27750, 27750},  // a planet of half the Earth's size
      {6378137 * std::acosh(2) + 50, 100, "EPSG:3857", 50, 50},
      {1000, 50, nullptr, 50, 50},
      {0, 1, nullptr, 1, 1},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    // The pixels to the right of the first one and below it are both higher by 1e5, so one raster
    // serves for both directions.
    const auto raster = MakeRaster({.columns = 2,
                                    .rows = 2,
                                    .type = rstF64,
                                    .bands = {{0, 1e5, 1e5, 0}},
                                    .top = c.top,
                                    .cellSize = c.cellSize,
                                    .reference = c.reference});
    const Named values{{u"Raster", ValueOf(raster)}, {u"GradientDimension", u"XY"}, {u"DenominatorUnit", u"CELLSIZE"}};
    const auto gradient = Apply("GradientFunction", values);
    // Multiplying by the expected size must give back the difference of 1e5, which keeps the
    // tolerance relative, at one millionth, for cells of 1 m as well as 55 km.
    EXPECT_NEAR(*Read(gradient, 0)[0] * c.width, 1e5, 0.1);
    EXPECT_NEAR(*Read(gradient, 1)[0] * c.height, 1e5, 0.1);
  }
}

// The output has a slice for each one of the input except the last. Intervals of 28 to 31 days count as a month, which
// is 0.083333333 years, and 365 or 366 days as a year. Others are divided by 30.5, 365 or 3650 days.
TEST(GradientTest, DividesTheChangeToTheNextSlice) {
  // The value rises by exactly 1 between the two slices, so the reciprocal of the gradient is the
  // divisor itself.
  const auto divisor = [](double days, const char16_t* unit) {
    const auto gradient = Gradient(Series({100, 100 + days}, {{1}, {2}}), u"stdtime", unit);
    EXPECT_EQ(gradient->SliceCount(), 1);
    return 1 / *Read(gradient).front();
  };
  EXPECT_DOUBLE_EQ(divisor(0.25, u"PER_HOUR"), 6);
  EXPECT_DOUBLE_EQ(divisor(1.0 / 24, u"PER_HOUR"), 1);
  EXPECT_DOUBLE_EQ(divisor(1.5, u"PER_DAY"), 1.5);
  EXPECT_DOUBLE_EQ(divisor(31, u"PER_MONTH"), 1);
  EXPECT_DOUBLE_EQ(divisor(16, u"PER_MONTH"), 16 / 30.5);
  // The 30 days count as one month here as well, so the divisor is a twelfth of a year and not 30
  // / 365.
  EXPECT_DOUBLE_EQ(divisor(30, u"PER_YEAR"), 0.083333333);
  EXPECT_DOUBLE_EQ(divisor(366, u"PER_YEAR"), 1);
  EXPECT_DOUBLE_EQ(divisor(28, u"PER_DECADE"), 0.0083333333);
  EXPECT_DOUBLE_EQ(divisor(3652, u"PER_DECADE"), 3652 / 3650.0);
  // For decades, a span of 366 days is not rounded to a year: the divisor is 366 / 3650 and not
  // 0.1.
  EXPECT_DOUBLE_EQ(divisor(366, u"PER_DECADE"), 366 / 3650.0);
  // The date column of a catalog may have any name.
  CubeDimension dates{.name = u"AcqDate", .values = {{100, 100}, {131, 131}}};
  DeclareStdTime(dates);
  const Picture first{.columns = 1, .rows = 1, .bands = {{1}}}, second{.columns = 1, .rows = 1, .bands = {{2}}};
  // The dates are 31 days apart, which is one month, so the change from 1 to 2 stays 1.
  const auto change = Gradient(MakeCube({.dimensions = {dates}, .slices = {first, second}}), u"AcqDate", u"PER_MONTH");
  ExpectValues(Read(change), {1});

  // The intervals differ, 10 and then 5, to show that each change is divided by its own: (3 - 1) /
  // 10 is 0.2 and (8 - 3) / 5 is 1. The second pixel is a hole in the first slice, so its first
  // change is invalid.
  const auto deep = Series({0, 10, 15}, {{1, hole}, {3, 2}, {8, 3}}, u"Depth");
  const auto perMetre = Gradient(deep, u"depth", u"DIMENSION_INTERVAL");
  ASSERT_EQ(perMetre->SliceCount(), 2);
  ExpectValues(Read(At(perMetre, u"Depth", 0)), {0.2, hole}, 1e-12);
  ExpectValues(Read(At(perMetre, u"Depth", 10)), {1, 0.2}, 1e-12);
  ExpectValues(Read(At(Gradient(deep, u"Depth"), u"Depth", 10)), {5, 1});
}

// The slices are the first and the second quarter of all years: -7000003 marks quarters. They have an order, but the
// time between them is unknown.
TEST(GradientTest, ComparesQuartersOfAllYears) {
  const Picture first{.columns = 1, .rows = 1, .bands = {{4}}}, second{.columns = 1, .rows = 1, .bands = {{9}}};
  const auto quarters = MakeCube(
      {.dimensions = {{.name = u"StdTime", .values = {{-7000003, 1}, {-7000003, 2}}}}, .slices = {first, second}});
  // The plain difference, 9 - 4, needs no interval and is therefore allowed.
  ExpectValues(Read(Gradient(quarters, u"StdTime")), {5});
  ComPtr<BasicRasterDataset> output;
  EXPECT_EQ(Bind("GradientFunction",
                 {{u"Raster", ValueOf(quarters)}, {u"GradientDimension", u"StdTime"}, {u"DenominatorUnit", u"PER_DAY"}},
                 output),
            E_GRADIENT_UNIT);
}

TEST(GradientTest, RefusesWhatDoesNotFit) {
  const auto plain = MakeRandomRasterWithHoles(), series = Series({1, 2}, {{1}, {2}}), single = Series({1}, {{1}});
  // Units belong to a kind of dimension: time units do not fit X, CELLSIZE does not fit StdTime,
  // and DIMENSION_INTERVAL is refused for StdTime although it works for Depth. A single slice has
  // no next one, so no output slice would be left.
  const struct {
    ComPtr<Raster> raster;
    const char16_t *dimension, *unit;
    HRESULT code;
  } cases[] = {
      {MakeRandomRasterWithHoles(3), u"X", u"DEFAULT", E_FAIL},
      {plain, u"StdTime", u"DEFAULT", E_GRADIENT_DIMENSION},
      {plain, u"X", u"PER_DAY", E_GRADIENT_UNIT},
      {series, u"StdTime", u"CELLSIZE", E_GRADIENT_UNIT},
      {series, u"StdTime", u"DIMENSION_INTERVAL", E_GRADIENT_UNIT},
      {series, u"Depth", u"DEFAULT", E_GRADIENT_DIMENSION},
      {single, u"StdTime", u"DEFAULT", E_EMPTY_SELECTION},
  };
  for (const auto& [raster, dimension, unit, code] : cases) {
    ComPtr<BasicRasterDataset> output;
    EXPECT_EQ(
        Bind("GradientFunction",
             {{u"Raster", ValueOf(raster)}, {u"GradientDimension", dimension}, {u"DenominatorUnit", unit}}, output),
        code);
  }
}

}  // namespace
}  // namespace tovi::test
