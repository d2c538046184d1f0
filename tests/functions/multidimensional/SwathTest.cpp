/*
 * Turns swaths described by formulas into rasters and compares the pixels with values worked out
 * independently. Each test fills a SwathFile, which WriteSwath stores as a virtual raster; Grid,
 * Apply or Bind then hands its path to the function, and Read fetches the pixels. Expected pixels
 * come, for example, from a plane that linear interpolation reproduces exactly, from a search
 * through all cells, or from formulas for the border of the swath. Pixel i lies in column i %
 * columns and row i / columns, counted from the upper left corner.
 */
#include <numbers>

#include "tests/Images.h"
#include "tests/functions/multidimensional/SwathFiles.h"

namespace tovi::test {
namespace {

constexpr const char* function = "SwathFunction";
// The numbers are passed as InterpolationMethod, so the order of the names matters.
enum Method { Nearest, Bilinear, Linear, NaturalNeighbor, InverseDistance };

class SwathTest : public FolderTest {
 protected:
  // Writes the file and applies the function to it. Without a cell size there is no RasterInfo
  // argument, and the function has to find the cell size itself. The path is the same for each
  // call, so tests finish with one raster before they ask for the next.
  ComPtr<Raster> Grid(const SwathFile& file, std::int32_t method = Nearest, double cellSize = 0) const {
    Named values{{u"Raster", Variant(WriteSwath(PathOf(u"swath.vrt"), file))}, {u"InterpolationMethod", method}};
    if (cellSize > 0) {
      const auto info = Create<IRasterInfo3>(CLSID_RasterInfo);
      info->put_CellSize(Make<Pnt>(cellSize, cellSize));
      values.push_back({u"RasterInfo", Variant(info)});
    }
    return Apply(function, values);
  }
};

// Interpolation that is linear in x and y gives these values exactly between cells too, so a wrong
// pixel shows a wrong location or weight. Halfway between (10, 50) and (11, 49), for example, it
// is 2 * 10.5 - 49.5 = -28.5.
double Plane(double x, double y) { return 2 * x - y; }

// Longitudes 10 to 13 and latitudes 50 to 48, with values on a plane.
SwathFile EvenGrid() {
  return {.columns = 4,
          .rows = 3,
          .longitude = [](int c, int) { return 10 + c; },
          .latitude = [](int, int r) { return 50 - r; },
          .value = [](int c, int r) { return Plane(10 + c, 50 - r); }};
}

TEST_F(SwathTest, PixelsLieBetweenTheCells) {
  // Pixel centres are at longitudes 10.5 to 12.5 and latitudes 49.5 and 48.5, in the middle of
  // four cells each.
  const Values onPlane{-28.5, -26.5, -24.5, -27.5, -25.5, -23.5};
  const struct {
    Method method;
    Values expected;
  } cases[] = {
      {Nearest, {-30, -26.96, -26, -29, -26.96, -25}},  // of equally near cells, the first one is used
      {Bilinear, onPlane},
      {Linear, onPlane},
      {NaturalNeighbor, onPlane},
  };
  SwathFile file = EvenGrid();
  file.longitude = [](int c, int r) { return c == 1 && r == 1 ? 11.02 : 10 + c; };  // so that it is not a regular grid
  // The capture copies the file as it is now, so the longitude must be replaced before this line.
  // The moved cell then has the value of its new place, 2 * 11.02 - 49 = -26.96, and all cells
  // stay on the plane.
  file.value = [=](int c, int r) { return Plane(file.longitude(c, r), 50 - r); };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.method);
    const auto raster = Grid(file, c.method, 1);
    // The extent ends at the centres of the outermost cells, without the half cell that regular
    // grids get in the next test.
    EXPECT_EQ(raster->view.grid.extent, (WKSEnvelope{10, 48, 13, 50}));
    ExpectValues(Read(raster), c.expected, 1e-12);
  }
}

// An uneven grid extends half a cell beyond its centres, like an even one, and has the same cells here. Some files
// store the locations of all cells, although those of columns and rows would be sufficient.
TEST_F(SwathTest, GridsKeepTheirCells) {
  Values onCells;
  // Four cells make a row: i = 5 is column 1 of row 1, at (11, 49), with the value -27.
  for (int i = 0; i < 12; ++i) onCells.emplace_back(Plane(10 + i % 4, 50 - i / 4));
  for (const bool hasAxisCoordinates : {false, true})
    for (const Method method : {Nearest, Bilinear, Linear, NaturalNeighbor}) {
      SCOPED_TRACE(method);
      SwathFile file = EvenGrid();
      file.hasAxisCoordinates = hasAxisCoordinates;
      const auto raster = Grid(file, method);
      EXPECT_EQ(raster->view.grid.extent, (WKSEnvelope{9.5, 47.5, 13.5, 50.5}));
      ExpectValues(Read(raster), onCells, 1e-12);
    }
}

// Tenths of a degree have no exact binary representation, and most files store locations in single precision.
TEST_F(SwathTest, RoundedCoordinatesAddNoCells) {
  // Near latitude 50, neighbouring single precision numbers are about 0.000004 apart, so the steps
  // between rows differ slightly from 0.1. If the height divided by the cell size came out just
  // above 31 and were rounded up, there would be a row too many.
  const auto rounded = [](double number) { return static_cast<double>(static_cast<float>(number)); };
  const SwathFile file{.columns = 40,
                       .rows = 31,
                       .longitude = [=](int c, int) { return rounded(5.05 + 0.1 * c); },
                       .latitude = [=](int, int r) { return rounded(50.05 - 0.1 * r); },
                       .value = [](int c, int r) { return 100 * r + c; }};
  const auto raster = Grid(file);
  EXPECT_EQ(raster->view.grid.columns, 40);
  EXPECT_EQ(raster->view.grid.rows, 31);
  // Each pixel must also find its cell, as a slightly shifted grid could leave some of them empty.
  EXPECT_TRUE(std::ranges::all_of(Read(raster), [](const auto& pixel) { return pixel.has_value(); }));
}

TEST_F(SwathTest, GivesTheSamePixelsInAnyBlocks) {
  // Rows run northwards, both axes are tilted, and longitudes jump from just below 180 to -180
  // where c + 0.3 * r reaches 10. The values change from cell to cell, so that a pixel taken from
  // a wrong neighbour is likely to differ.
  const SwathFile turned{
      .columns = 20,
      .rows = 30,
      .longitude = [](int c, int r) { return 170 + c + 0.3 * r - (c + 0.3 * r >= 10 ? 360 : 0); },
      .latitude = [](int c, int r) { return -20 + r - 0.4 * c; },
      .value = [](int c, int r) { return c * 7 % 5 + r * 3 % 11; },
  };
  for (std::int32_t method = 0; method <= 5; ++method) {  // 5 is another number of InverseDistance
    SCOPED_TRACE(method);
    ExpectConsistentReads(Grid(turned, method, 2.5));
  }
}

// Returns the distance on the ground in degrees.
double DistanceBetween(double x, double y, double otherX, double otherY) {
  constexpr double radians = std::numbers::pi / 180;
  // This is the haversine formula, which stays precise for small distances. Longitudes that differ
  // by 360 degrees count as the same place, because the sine of half the difference is then zero
  // apart from rounding. Callers may therefore mix 190 and -170.
  const double down = std::sin((y - otherY) * radians / 2), across = std::sin((x - otherX) * radians / 2);
  const double square = down * down + std::cos(y * radians) * std::cos(otherY * radians) * across * across;
  return 2 * std::asin(std::sqrt(square)) / radians;
}

// Only some of the cells are in memory for each pixel, but it must find all near cells, in their order.
TEST_F(SwathTest, LargeSwathsHaveTheSamePixelsAsIfAllCellsWereCompared) {
  constexpr int columns = 150, rows = 140;
  // This longitude runs on beyond 180 and serves for the expected values, while the file gets the
  // wrapped one below.
  const auto east = [](int c, int r) { return 172 + 0.1 * c + 0.03 * r; };
  const auto longitude = [=](int c, int r) { return east(c, r) >= 180 ? east(c, r) - 360 : east(c, r); };
  const auto latitude = [](int c, int r) { return 30 - 0.1 * r + 0.04 * c; };
  const auto value = [](int c, int r) { return c * 7 % 31 + r * 3 % 17; };
  const SwathFile file{.columns = columns, .rows = rows, .longitude = longitude, .latitude = latitude, .value = value};
  std::vector<double> across, down;
  for (int r = 0; r < rows; ++r)
    for (int c = 0; c < columns; ++c) {
      // The last column has no neighbour to the right, and the last row has none below.
      if (c + 1 < columns)
        across.push_back(DistanceBetween(east(c, r), latitude(c, r), east(c + 1, r), latitude(c + 1, r)));
      if (r + 1 < rows) down.push_back(DistanceBetween(east(c, r), latitude(c, r), east(c, r + 1), latitude(c, r + 1)));
    }
  std::ranges::sort(across);
  std::ranges::sort(down);
  // Hardly any neighbours are farther apart than this. Averages use twice the distance.
  const double usual = std::max(across[across.size() * 95 / 100], down[down.size() * 95 / 100]);
  // Passed as RasterInfo to set the pixels to compare. It covers longitudes 170 to 192.2 and
  // latitudes 33 to 14.5, so there are pixels beyond the date line and pixels beside the swath.
  const auto like = MakeRaster({60, 50, rstU8, {Values(60 * 50, 0)}, /*left=*/170, /*top=*/33, /*cellSize=*/0.37});
  for (const Method method : {Nearest, InverseDistance}) {
    SCOPED_TRACE(method);
    const Values pixels = Read(Apply(function, {{u"Raster", Variant(WriteSwath(PathOf(u"swath.vrt"), file))},
                                                {u"InterpolationMethod", method},
                                                {u"RasterInfo", ValueOf(like)}}));
    int found = 0;
    for (int i = 0; i < 60 * 50; ++i) {
      const double x = 170 + (i % 60 + 0.5) * 0.37, y = 33 - (i / 60 + 0.5) * 0.37;
      // No distance on the globe exceeds 180 degrees, so the first cell always replaces the
      // initial 360.
      double nearest = 360, ofNearest = 0, sum = 0, weights = 0;
      for (int r = 0; r < rows; ++r)
        for (int c = 0; c < columns; ++c) {
          const double distance = DistanceBetween(east(c, r), latitude(c, r), x, y);
          if (distance < 2 * usual) {
            // Averages weight each cell by the inverse square of its distance: a cell twice as far
            // away counts a quarter.
            sum += value(c, r) / (distance * distance);
            weights += 1 / (distance * distance);
          }
          // Skipping equal distances keeps the first of equally near cells, in the order of rows
          // and then columns.
          if (distance >= nearest) continue;
          nearest = distance;
          ofNearest = value(c, r);
        }
      // The column and row where the formulas of `east` and `latitude` give x and y.
      const double column = (0.1 * (x - 172) - 0.03 * (30 - y)) / 0.0112;
      // Solves x - 172 = 0.1 * column + 0.03 * row and 30 - y = 0.1 * row - 0.04 * column, whose
      // determinant is 0.1 * 0.1 + 0.03 * 0.04 = 0.0112. For x = 173.3 and y = 29.4, both column
      // and row are 10.
      const double row = (0.1 * (30 - y) + 0.04 * (x - 172)) / 0.0112;
      const bool isBetween = column >= 0 && column <= columns - 1 && row >= 0 && row <= rows - 1;
      const auto& pixel = pixels[static_cast<std::size_t>(i)];
      // Nearest fills only the area between the cell centres, but an average exists wherever a
      // cell is within reach, also a little outside the swath.
      ASSERT_EQ(pixel.has_value(), method == Nearest ? isBetween : weights > 0) << x << " " << y;
      if (!pixel) continue;
      ++found;
      ASSERT_NEAR(*pixel, method == Nearest ? ofNearest : sum / weights, 1e-5) << x << " " << y;
    }
    // Makes sure that the swath and the raster overlap, since a loop that finds only empty pixels
    // could pass as well.
    EXPECT_GT(found, 1000);
  }
}

// Squares of two degrees on a plane that touches a pole, and a ring around the globe whose ends are in the west.
TEST_F(SwathTest, CellsAreAsLargeAsOnTheGroundAndFillOnlyWhatLiesBetweenThem) {
  constexpr double radians = std::numbers::pi / 180;
  const auto numbers = [](int c, int r) { return 1000 * r + c; };
  // Cells are 2 degrees apart on a stereographic map with the pole at its origin. The offsets 20.3
  // and 24.7 put the pole at column 10.15 and row 12.35, so no cell lies on it. A sign of -1
  // mirrors the swath to the south.
  const auto polar = [&](double sign) {
    return SwathFile{.columns = 21,
                     .rows = 25,
                     .longitude = [](int c, int r) { return std::atan2(2 * r - 24.7, 2 * c - 20.3) / radians; },
                     .latitude =
                         [=](int c, int r) {
                           return sign *
                                  (90 - 2 * std::atan(std::hypot(2 * c - 20.3, 2 * r - 24.7) * radians / 2) / radians);
                         },
                     .value = numbers};
  };
  // Return the distance to the border in cells, negative outside.
  const auto insideSquare = [](double x, double y) {
    const double distance = 2 * std::tan((90 - std::fabs(y)) * radians / 2) / radians;
    const double column = (distance * std::cos(x * radians) + 20.3) / 2;
    const double row = (distance * std::sin(x * radians) + 24.7) / 2;
    return std::min({column, 20 - column, row, 24 - row});
  };
  // With 180 columns of 2 degrees, the last column is as far from the first as from its other
  // neighbour, so the ring has no gap. Each row starts half a degree further east than the one
  // before.
  const SwathFile ring{.columns = 180,
                       .rows = 25,
                       .longitude = [](int c, int r) { return std::remainder(2 * c + 0.5 * r, 360); },
                       .latitude = [](int, int r) { return 24.25 - 2 * r; },
                       .value = numbers};
  // Two halves whose last rows meet at the pole.
  const auto eastOf = [](int c) { return 2 * (c < 20 ? c : 39 - c) - 19; };
  const auto northOf = [](int c, int r) { return (c < 20 ? 1 : -1) * (23 - 2 * r); };
  const SwathFile folded{.columns = 40,
                         .rows = 12,
                         .longitude = [=](int c, int r) { return std::atan2(northOf(c, r), eastOf(c)) / radians; },
                         .latitude =
                             [=](int c, int r) {
                               const double distance = std::hypot(northOf(c, r), eastOf(c)) * radians;
                               return 90 - 2 * std::atan(distance / 2) / radians;
                             },
                         .value = numbers};
  const auto insideFolded = [](double x, double y) {
    const double distance = 2 * std::tan((90 - y) * radians / 2) / radians;
    // Together the halves reach 19 degrees to the sides and 23 up and down, which is 9.5 and 11.5
    // cells. Adding 2 to the shorter one gives both the limit 11.5.
    return 11.5 - std::max(std::fabs(distance * std::cos(x * radians)) / 2 + 2,
                           std::fabs(distance * std::sin(x * radians)) / 2);
  };
  const struct {
    SwathFile file;
    std::function<double(double, double)> inside;
  } cases[] = {{polar(1), insideSquare},
               {polar(-1), insideSquare},
               {folded, insideFolded},
               {ring, [](double, double y) { return std::min(24.25 - y, y + 23.75); }}};
  for (const auto& c : cases) {
    // A label that differs for each case. The formulas work for any index, also for row 12 of the
    // folded swath, which ends at row 11.
    SCOPED_TRACE(c.file.latitude(10, 12));
    const auto raster = Grid(c.file);
    const auto& grid = raster->view.grid;
    // Near a pole, neighbours may be many degrees of longitude apart, yet the pixels must have the
    // 2 degrees that the cells measure on the ground.
    EXPECT_NEAR(grid.CellWidth(), 2, 0.15);
    EXPECT_NEAR(grid.CellHeight(), 2, 0.15);
    const bool hasPole = std::fabs(c.file.latitude(10, 11)) > 70;
    // No cell lies on the pole, but the cells surround it, so the extent must reach it.
    if (hasPole) EXPECT_GT(std::max(std::fabs(grid.extent.ymin), std::fabs(grid.extent.ymax)), 89.999);
    const Values pixels = Read(raster);
    int count = 0;
    for (std::int32_t i = 0; i < grid.columns * grid.rows; ++i) {
      const double x = grid.extent.xmin + (i % grid.columns + 0.5) * grid.CellWidth();
      const double y = grid.extent.ymax - (i / grid.columns + 0.5) * grid.CellHeight();
      const auto& pixel = pixels[static_cast<std::size_t>(i)];
      // Pixels whose centres lie beyond a pole are no place on the globe and must be empty.
      const double inside = std::fabs(y) <= 90 ? c.inside(x, y) : -1;
      constexpr double bend = 0.1;  // straight edges of cells on one map are curved on the other
      if (std::fabs(inside) > bend) ASSERT_EQ(pixel.has_value(), inside > 0) << x << " " << y;
      if (!pixel) continue;
      ++count;
      double nearest = 360;
      for (int row = 0; row < c.file.rows; ++row)
        for (int column = 0; column < c.file.columns; ++column)
          nearest =
              std::min(nearest, DistanceBetween(c.file.longitude(column, row), c.file.latitude(column, row), x, y));
      // Each value names its cell as 1000 * row + column: 12010 is column 10 of row 12. This needs
      // fewer than 1000 columns. Distances are compared instead of cells, so that either of two
      // equally near cells is accepted.
      const int shown = static_cast<int>(*pixel);
      EXPECT_NEAR(DistanceBetween(c.file.longitude(shown % 1000, shown / 1000),
                                  c.file.latitude(shown % 1000, shown / 1000), x, y),
                  nearest, 1e-9);
    }
    EXPECT_GT(count, 1000);
  }
}

// The values are on a plane over the globe. There must be pixels on both sides of the date line, and none in between.
TEST_F(SwathTest, SwathsCrossTheDateLine) {
  const auto east = [](int c, int r) { return 176 + c + 0.25 * r; };  // longitudes continue beyond 180
  SwathFile file{.columns = 9,
                 .rows = 9,
                 .longitude = [=](int c, int r) { return east(c, r) >= 180 ? east(c, r) - 360 : east(c, r); },
                 .latitude = [](int c, int r) { return 10 - r + 0.25 * c; },
                 .value = [=](int c, int r) { return Plane(east(c, r), 10 - r + 0.25 * c); }};
  for (const Method method : {Bilinear, Linear}) {
    SCOPED_TRACE(method);
    const auto raster = Grid(file, method, 1);
    const auto& grid = raster->view.grid;
    const Values pixels = Read(raster);
    int found = 0;
    for (std::int32_t i = 0; i < grid.columns * grid.rows; ++i) {
      const double x = grid.extent.xmin + (i % grid.columns + 0.5) * grid.CellWidth();
      const double y = grid.extent.ymax - (i / grid.columns + 0.5) * grid.CellHeight();
      const auto& pixel = pixels[static_cast<std::size_t>(i)];
      if (!pixel) continue;
      ++found;
      EXPECT_TRUE(x > 175 || x < -173) << x;
      // Western longitudes are moved to the range of `east` first: -178 becomes 182, where the
      // plane has 364 - y.
      EXPECT_NEAR(*pixel, Plane(x < 0 ? x + 360 : x, y), 1e-9) << x << " " << y;
    }
    // The sides of the swath are (8, 2) and (2, -8) degrees, so its area is 8 * 8 + 2 * 2 = 68,
    // with one pixel per square degree.
    EXPECT_GT(found, 50);  // of about 68 pixels inside
  }
}

// Cells two degrees apart on a plane that touches the pole, with values that change smoothly over the globe.
TEST_F(SwathTest, SurfacesReachOverThePole) {
  constexpr double radians = std::numbers::pi / 180;
  // On a unit sphere this is the coordinate along the axis through longitude 20 on the equator. It
  // is therefore smooth at the poles too, where it is 0 for every longitude.
  const auto smooth = [](double x, double y) { return std::cos(y * radians) * std::cos((x - 20) * radians); };
  for (const double sign : {1.0, -1.0})
    for (const double shift : {0.0, 0.7}) {  // 0 puts a cell on the pole
      SCOPED_TRACE(sign * (1 + shift));
      const auto east = [=](int c) { return 2 * c - 20 + shift; };
      const auto down = [=](int r) { return 2 * r - 20 + shift; };
      const auto longitude = [=](int c, int r) { return std::atan2(down(r), east(c)) / radians; };
      // The distance from the pole on the plane is used directly as degrees of latitude. The
      // nearest side is at least 19.3 degrees away, so the swath covers everything within 15
      // degrees of the pole.
      const auto latitude = [=](int c, int r) { return sign * (90 - std::hypot(east(c), down(r))); };
      const SwathFile file{
          .columns = 21, .rows = 21, .longitude = longitude, .latitude = latitude, .value = [=](int c, int r) {
            return smooth(longitude(c, r), latitude(c, r));
          }};
      constexpr int columns = 360, rows = 15;
      // The 15 rows of one degree cover latitudes 90 to 75 in the north, or -75 to -90 in the
      // south.
      const double top = sign > 0 ? 90 : -75;
      const auto like = MakeRaster({columns, rows, rstU8, {Values(columns * rows, 0)}, /*left=*/-180, top});
      for (const Method method : {Bilinear, Linear, NaturalNeighbor}) {
        const Values pixels = Read(Apply(function, {{u"Raster", Variant(WriteSwath(PathOf(u"swath.vrt"), file))},
                                                    {u"InterpolationMethod", method},
                                                    {u"RasterInfo", ValueOf(like)}}));
        for (int i = 0; i < columns * rows; ++i) {
          const double x = i % columns - 179.5, y = top - i / columns - 0.5;
          const auto& pixel = pixels[static_cast<std::size_t>(i)];
          ASSERT_TRUE(pixel) << x << " " << y;
          // The function is curved, so flat pieces cannot match it exactly. With cells 2 degrees
          // or 0.035 radians apart, they miss it by up to about 0.035 * 0.035 / 8 = 0.00015 in
          // each direction.
          ASSERT_NEAR(*pixel, smooth(x, y), 1e-3) << x << " " << y;
        }
      }
    }
}

// The sides of a swath are curved. There are no data beside the inner one, even where a line between two of its cells
// would pass.
TEST_F(SwathTest, SurfacesEndWhereTheCellsDo) {
  // The shift is 4 at both ends and 0 at latitude 8. The eastern side thus runs from longitude 18
  // to 14 and back to 18, and a straight line between its ends would enclose an area without
  // cells.
  const auto bend = [](double y) { return (y - 8) * (y - 8) / 16; };  // shift of rows at latitudes 0 to 16
  const SwathFile file{.columns = 5,
                       .rows = 17,
                       .longitude = [=](int c, int r) { return 10 + c + bend(r); },
                       .latitude = [](int, int r) { return r; },
                       .value = [](int c, int) { return c == 2 ? -9 : c; },  // gaps inside are interpolated
                       .attributes = "<NoDataValue>-9</NoDataValue>"};
  for (const Method method : {Linear, NaturalNeighbor}) {
    const auto raster = Grid(file, method, 0.5);
    const auto& grid = raster->view.grid;
    const Values pixels = Read(raster);
    for (std::int32_t i = 0; i < grid.columns * grid.rows; ++i) {
      const double x = grid.extent.xmin + (i % grid.columns + 0.5) * 0.5;
      const double y = grid.extent.ymax - (i / grid.columns + 0.5) * 0.5;
      const double row = std::floor(y), part = y - row;
      // Between two rows the sides are straight, so the shift is interpolated. At y = 2.25 it is
      // 0.75 * 2.25 + 0.25 * 1.5625 = 2.078, and the swath reaches from x = 12.078 to 16.078.
      const double column = x - 10 - bend(row) * (1 - part) - bend(row + 1) * part;
      const bool isInside = column >= 0 && column <= 4 && y >= 0 && y <= 16;
      EXPECT_EQ(pixels[static_cast<std::size_t>(i)].has_value(), isInside) << x << " " << y;
    }
  }
}

// The surface continues between the last longitude and the first one.
TEST_F(SwathTest, SurfacesCloseAroundTheGlobe) {
  for (const bool hasAxisCoordinates : {false, true}) {
    const SwathFile file{.columns = 36,
                         .rows = 5,
                         .longitude = [](int c, int) { return 10 * c; },
                         .latitude = [](int, int r) { return 20 - 10 * r; },
                         .value = [](int, int r) { return 20 - 10 * r; },
                         .hasAxisCoordinates = hasAxisCoordinates};
    // Pixel centres are at latitudes 15 to -15 and longitudes -177.5 to 177.5. Those at -7.5 and
    // -2.5 lie between the last column at 350 and the first at 0, and the whole western half needs
    // longitudes that the file stores as 180 to 350.
    const auto like = MakeRaster({72, 7, rstU8, {Values(72 * 7, 0)}, /*left=*/-180, /*top=*/17.5, /*cellSize=*/5});
    const Values pixels = Read(Apply(function, {{u"Raster", Variant(WriteSwath(PathOf(u"swath.vrt"), file))},
                                                {u"InterpolationMethod", Linear},
                                                {u"RasterInfo", ValueOf(like)}}));
    for (std::size_t i = 0; i < pixels.size(); ++i) {
      ASSERT_TRUE(pixels[i]) << i;
      // Values equal latitudes, and rows of pixels are 5 apart, so a tolerance of 1 still detects
      // a wrong row.
      EXPECT_NEAR(*pixels[i], 15 - 5 * static_cast<double>(i / 72), 1) << i;
    }
  }
}

TEST_F(SwathTest, UnpacksValuesAndLeavesOutWhatIsMissing) {
  SwathFile file = EvenGrid();
  file.attributes = "<NoDataValue>-9</NoDataValue><Offset>100</Offset><Scale>0.5</Scale>";
  // The missing value is compared with the stored number, before scale and offset: unpacked, -9
  // would show up as 95.5. The other cells become 100 + 0.5 * number, such as 105 for the 10 in
  // column 1 of row 0.
  file.value = [](int c, int r) { return c == 0 && r == 0 ? -9 : 10 * c + r; };
  for (const Method method : {Nearest, Bilinear})
    ExpectValues(Read(Grid(file, method)),
                 {std::nullopt, 105, 110, 115, 100.5, 105.5, 110.5, 115.5, 101, 106, 111, 116}, 1e-12);
  // A cell with an impossible longitude has no location.
  const auto longitude = [](int c, int r) { return 10 + c + 0.02 * r; };
  file = EvenGrid();
  file.longitude = [=](int c, int r) { return c == 1 && r == 1 ? -9999 : longitude(c, r); };
  file.value = [=](int c, int r) { return Plane(longitude(c, r), 50 - r); };
  // The impossible longitude must not widen the extent, which starts at the first column.
  EXPECT_NEAR(Grid(file, Linear)->view.grid.extent.xmin, 10, 1e-6);
  // Cell (1, 1) is a corner of four of the six quadrilaterals between cells. Only the two between
  // columns 2 and 3 remain, with pixels at longitude 12.5. The fourth column of pixels exists
  // because the last row reaches longitude 13.04, but its centres at 13.5 are outside.
  ExpectValues(Read(Grid(file, Bilinear, 1)),
               {std::nullopt, std::nullopt, -24.5, std::nullopt, std::nullopt, std::nullopt, -23.5, std::nullopt},
               1e-6);
}

TEST_F(SwathTest, ShowsAllTimesOfAVariable) {
  SwathFile file = EvenGrid();
  file.times = 3;
  const auto output = Grid(file);
  // Ends the test here if slices are missing, because the lines below use the first and the third.
  ASSERT_EQ(output->SliceCount(), 3);
  const std::vector<ComPtr<Raster>> slices = SlicesOf(output);
  const Values first = Read(slices[0]), last = Read(slices[2]);
  for (std::size_t i = 0; i < first.size(); ++i) EXPECT_EQ(*last[i], *first[i] + 200);  // 100 for each time
}

TEST_F(SwathTest, RefusesCellsThatCoverNoArea) {
  ComPtr<BasicRasterDataset> none;
  const auto bind = [&](const SwathFile& file) {
    return Bind(function, {{u"Raster", Variant(WriteSwath(PathOf(u"swath.vrt"), file))}}, none);
  };
  SwathFile file = EvenGrid();
  // All cells share one point.
  file.longitude = file.latitude = [](int, int) { return 7; };
  EXPECT_EQ(bind(file), E_SWATH_EXTENT);
  // A single row of cells lies on a diagonal line, so its extent has a width and a height, but no
  // area between cells.
  file = {.columns = 9,
          .rows = 1,
          .longitude = [](int c, int) { return 10 + c; },
          .latitude = [](int c, int) { return 50 - c; },
          .value = [](int c, int) { return c; }};
  EXPECT_EQ(bind(file), E_SWATH_EXTENT);
  // The message must name the method to use for such cells. It is checked right after the call
  // that failed, before another one can replace it.
  EXPECT_NE(ErrorText().find(u"InverseDistance"), String::npos) << ToUtf8(ErrorText());
  file = EvenGrid();
  file.hasAxisCoordinates = true;
  file.longitude = [](int c, int) { return c == 2 ? 11 : 10 + c; };  // two columns at the same longitude
  EXPECT_EQ(bind(file), E_CELL_SIZE);
  EXPECT_EQ(Bind(function, {{u"Raster", Variant(PathOf(u"none.nc"))}}, none), E_SWATH_OPEN);
  // Writes a valid file again, so that the two calls that use it can fail only because of their
  // other arguments.
  const String path = WriteSwath(PathOf(u"swath.vrt"), EvenGrid());
  // The first number after those that GivesTheSamePixelsInAnyBlocks uses, 0 to 5.
  constexpr int unknownMethod = 6;
  EXPECT_EQ(Bind(function, {{u"Raster", Variant(path)}, {u"InterpolationMethod", unknownMethod}}, none),
            E_INTERPOLATION_METHOD);
  // The file has a variable v but none named w, which gives the same error as a file that does not
  // exist.
  EXPECT_EQ(Bind(function, {{u"Raster", Variant(path)}, {u"VariableName", u"w"}}, none), E_SWATH_OPEN);
}

}  // namespace
}  // namespace tovi::test
