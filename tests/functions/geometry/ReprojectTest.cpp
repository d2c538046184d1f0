/*
 * Reprojects small rasters with known numbers and checks the grid, the pixels, the warnings and
 * the errors that result. The first tests cover how cell sizes and origins are chosen, including
 * at poles and the date line, and later ones convert heights between vertical systems. The last
 * ones read functions at a coarse size from files with overviews, to see that overviews are used
 * where they are right and avoided where they would mix numbers. Most tests build a raster from a
 * Picture, apply the function with named values, and compare the view or the pixels of the result.
 */
#include "platform/host/documents/Json.h"
#include "platform/host/geometry/Projecting.h"
#include "platform/names/BandMeaning.h"
#include "platform/names/Names.h"
#include "tests/Cubes.h"
#include "tests/Folders.h"
#include "tests/VersionedStream.h"
#include "tests/functions/display/OneRow.h"
#include "tests/functions/geometry/Grids.h"

namespace tovi::test {
namespace {

// One degree along the equator of WGS 84: π × 6378137 / 180.
constexpr double metresPerDegree = 111319.49079327357;

// A Picture is {columns, rows, pixel type, bands, left, top, cell size, spatial reference}.

Variant OneCell(double left, double side, const char* reference = "EPSG:32633") {
  // The side is used both as the top and as the cell size, so the cell reaches from y = 0 up to y
  // = side, with its lower left corner at (left, 0).
  return ValueOf(MakeRaster({1, 1, rstU8, {{1}}, left, side, side, reference}));
}

TEST(ReprojectTest, GridHasWholeCellsFromTheLowerLeftCorner) {
  const Named by30{{u"XCellsize", 30.0}, {u"YCellsize", 30.0}}, by10{{u"XCellsize", 10.0}, {u"YCellsize", 10.0}};
  const Named origin{{u"XOrigin", 5.0}, {u"YOrigin", 5.0}};
  const struct {
    double left, side;
    Named values;
    // In the order xmin, ymin, xmax, ymax.
    WKSEnvelope extent;
    // Both the columns and the rows, since all of these grids are square.
    std::int32_t cells;
  } cases[] = {
      {0, 1000, by30, {0, 0, 1020, 1020}, 34},
      {0, 995, by30, {0, 0, 990, 990}, 33},
      {12, 20, by10 + origin, {15, 5, 35, 25}, 2},
      {9.9, 20, by10 + origin, {5, 5, 25, 25}, 2},
      {10, 20, by10 + origin, {15, 5, 35, 25}, 2},                    // ties are rounded up
      {12, 20, by10 + Named{{u"XOrigin", 5.0}}, {12, 0, 32, 20}, 2},  // an origin needs both coordinates
      {0, 1000, {{u"XCellsize", 30.0}}, {0, 0, 1020, 1020}, 34},      // a single size makes square cells
  };
  // A side of 1000 takes 33.3 cells of 30 and gets 34, while 995 takes 33.2 and gets 33, so the
  // grid may end a little inside the raster. With an origin, the corner moves to the nearest line
  // of the grid: 12 is 0.7 cells from 5 and goes to 15, 9.9 is 0.49 cells away and goes to 5.
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const Named input{{u"Raster", OneCell(c.left, c.side)}, {u"SpatialReference", Reference("EPSG:32633")}};
    // The reference is that of the input, so that changes of the grid come from the cell sizes and
    // the origin alone.
    ExpectGrid(Apply("ReprojectFunction", input + c.values)->view.grid, c.extent, c.cells, c.cells);
  }
}

TEST(ReprojectTest, ReadsConsistentlyAndDoesNotChangeItsInput) {
  const auto input = MakeRandomRasterWithHoles(2);
  ComPtr<Raster> georeferenced =
      Apply("ReprojectFunction", {{u"Raster", ValueOf(input)}, {u"SpatialReference", Reference("EPSG:3413")}});
  EXPECT_EQ(Read(georeferenced), Read(input)) << "a raster without a reference gets one, and is not reprojected";
  // A copy, taken before the second function is applied, for the comparison at the end.
  const Grid before = georeferenced->view.grid;
  const auto turned =
      Apply("ReprojectFunction", {{u"Raster", ValueOf(georeferenced)}, {u"SpatialReference", Reference("EPSG:3995")}});
  ExpectConsistentReads(turned);
  EXPECT_EQ(CodeOf(turned), 3995);
  // The raster is the input of another function now, and must keep its own reference and grid.
  EXPECT_EQ(CodeOf(georeferenced), 3413);
  ExpectGrid(georeferenced->view.grid, before.extent, before.columns, before.rows);
}

// The cell in the middle contains the pole, or is on the date line, so its bounds in degrees are as wide as the world.
TEST(ReprojectTest, DerivedCellSizesIgnoreCellsThatAreTornApart) {
  const Values ones(11 * 11, 1);
  // In the second picture, the middle column is centred at x = 833978, the date line at the
  // equator in zone 60. It has 11 of the 121 cells, and if each counted as 360 degrees wide, a
  // plain mean would be about 33 degrees, above the limit of 30. The other cells are about 0.1
  // degrees wide.
  for (const Picture& picture : {Picture{11, 11, rstU8, {ones}, -55000, 55000, 10000, "EPSG:3413"},
                                 Picture{11, 11, rstU8, {ones}, 778978, 55000, 10000, "EPSG:32660"}}) {
    const auto degrees = Apply("ReprojectFunction", {{u"Raster", ValueOf(MakeRaster(picture))},
                                                     {u"SpatialReference", Reference("EPSG:4326")}});
    EXPECT_LT(degrees->view.grid.CellWidth(), 30) << picture.reference;
  }
}

// North on the polar map is rotated by 45 degrees from north on the other map. The scales of both are accurate to 1 %.
TEST(ReprojectTest, DerivedCellsKeepTheirSizeOnARotatedGrid) {
  // The corner has equal distances to the right of and below the pole, which is on the prime
  // meridian, near the latitude of 70 degrees where this map is true to scale.
  const Picture polar{11, 11, rstU8, {Values(11 * 11, 1)}, 1546e3, -1546e3, 1000, "EPSG:3413"};
  const auto upright = Apply("ReprojectFunction",
                             {{u"Raster", ValueOf(MakeRaster(polar))}, {u"SpatialReference", Reference("EPSG:32631")}});
  // The upright box around a cell turned by 45 degrees would be 1414 m wide, so sizes must not be
  // taken from such boxes.
  EXPECT_NEAR(upright->view.grid.CellWidth(), 1000, 10);
  EXPECT_NEAR(upright->view.grid.CellHeight(), 1000, 10);
}

// Pixel values are not changed, although north on the polar map is rotated by 45 degrees at the prime meridian.
TEST(ReprojectTest, WarnsOfDirectionsThatDifferOnTheNewMap) {
  // Returns the text of the warnings, which is empty if there are none.
  const auto warningsFor = [](const ComPtr<Raster>& raster, const char* target = "EPSG:4326") {
    return one_row::WarningsOf("ReprojectFunction",
                               {{u"Raster", ValueOf(raster)}, {u"SpatialReference", Reference(target)}});
  };
  const std::string turned = "up to 45 degrees";
  const Picture picture{5, 5, rstF32, {Values(25, 1)}, 1546e3, -1546e3, 1000, "EPSG:3413"};
  const auto polar = MakeRaster(picture);
  // The same raster serves as both components, because the warnings depend on the kind of data and
  // not on the numbers.
  const auto field = [&](const char16_t* type) {
    return Apply("VectorFieldFunction",
                 {{u"Raster1", ValueOf(polar)}, {u"Raster2", ValueOf(polar)}, {u"InputDataType", type}});
  };
  const auto aspects = Apply("AspectFunction", {{u"Raster", ValueOf(polar)}});
  // The first band of magnitude and direction holds the magnitudes alone. These have no direction
  // that could be wrong on the new map.
  const auto speeds =
      Apply("ExtractBandFunction", {{u"Raster", ValueOf(field(c_value_Vector_MagDir))}, {u"BandIDs", u"0"}});
  for (const auto& raster : {aspects, field(c_value_Vector_UV), field(c_value_Vector_MagDir)})
    EXPECT_NE(warningsFor(raster).find(turned), std::string::npos);
  // The plain raster is at the same place and is turned as much, but nothing says that its numbers
  // are directions.
  for (const auto& raster : {polar, speeds}) EXPECT_EQ(warningsFor(raster), "");

  // In the middle of a zone, north is the same on both maps.
  const auto zone = MakeRaster({5, 5, rstF32, {Values(25, 1)}, 500000, 5e6, 1000, "EPSG:32633"});
  EXPECT_EQ(warningsFor(Apply("AspectFunction", {{u"Raster", ValueOf(zone)}})), "");

  // Variables count as vector components by what describes them: u100 by its long name and v10 by
  // its standard name. The variables t2m and u2 have no such property.
  CubeInfo forecast{.variables = {{.name = u"u100"}, {.name = u"v10"}, {.name = u"t2m"}, {.name = u"u2"}}};
  forecast.variables[0].properties.Put(u"long_name", Variant(u"100 metre U wind component"));
  forecast.variables[1].properties.Put(u"standard_name", Variant(u"northward_wind"));
  const auto cube = MakeCube({polar, polar, polar, polar}, forecast);
  for (const CubeVariable& variable : forecast.variables) {
    // A copy for each variable, since the choice of slices is part of the view and would otherwise
    // stay for the next one.
    const auto shown = cube->Copy();
    shown->view.slices = Resolve(forecast, {.entries = {{.variable = variable.name}}});
    const bool isVector = variable.name == u"u100" || variable.name == u"v10";  // u2 may be the speed at 2 m
    EXPECT_EQ(warningsFor(shown).find(turned) != std::string::npos, isVector) << ToUtf8(variable.name);
  }
  // If another raster determines the map, the aspects are reprojected to it.
  const auto degrees = MakeRaster({5, 5, rstF32, {Values(25, 1)}, -0.05, 70.2, 0.02, "EPSG:4326"});
  EXPECT_NE(one_row::WarningsOf("ArithmeticFunction", {{u"Raster", ValueOf(degrees)}, {u"Raster2", ValueOf(aspects)}})
                .find("come out wrong"),
            std::string::npos);
}

// Projected to a UTM zone, a map of the world includes both poles and the far side, where cells are torn apart.
TEST(ReprojectTest, CellsAreSquareAndAsLargeAsOnTheGround) {
  // The whole globe in cells of 5 degrees.
  const Picture world{72, 36, rstU8, {Values(2592, 1)}, -180, 90, 5, "EPSG:4326"};
  for (const char* const target : {"EPSG:32601", "EPSG:32633", "EPSG:3857", "EPSG:5070"}) {
    const auto moved =
        Apply("ReprojectFunction", {{u"Raster", ValueOf(MakeRaster(world))}, {u"SpatialReference", Reference(target)}});
    const Grid& grid = moved->view.grid;
    // Allows 3.5 to 6.5 degrees at the equator, about 390 to 723 km. Cells that are torn apart on
    // the new map would shift the size far beyond this if they counted.
    EXPECT_NEAR(grid.CellWidth(), 5 * metresPerDegree, 1.5 * metresPerDegree) << target;
    EXPECT_NEAR(grid.CellHeight(), grid.CellWidth(), 1e-6) << target;
  }
}

// A raster across the date line stays in one piece, and extends beyond the edge of maps of the whole globe.
TEST(ReprojectTest, RastersAcrossTheDateLineStayInOnePiece) {
  Values numbers;
  // Each pixel holds its own position, row × 60 + column, so a value read later tells which cell
  // it came from.
  for (int i = 0; i < 60 * 60; ++i) numbers.emplace_back(i);
  // All three inputs contain the date line or touch it: the zone has its central meridian at 177
  // degrees west, the polar raster begins on the line, and the one in degrees goes from 179 to
  // 180.8.
  const Picture zone{60, 60, rstF32, {numbers}, 300000, 7200000, 3000, "EPSG:32601"};
  const Picture polar{60, 60, rstF32, {numbers}, -2000e3, 2000e3, 3000, "EPSG:3413"};
  const Picture degrees{60, 60, rstF32, {numbers}, 179, 66, 0.03, "EPSG:4326"};
  const struct {
    const Picture& input;
    const char* target;
  } cases[] = {{zone, "EPSG:4326"},    {zone, "EPSG:3857"},     {polar, "EPSG:4326"},   {polar, "EPSG:3857"},
               {degrees, "EPSG:3857"}, {degrees, "EPSG:32601"}, {degrees, "EPSG:3413"}, {zone, "EPSG:3413"}};
  for (const auto& c : cases) {
    SCOPED_TRACE(std::string(c.input.reference) + " " + c.target);
    const auto georeferenced = Apply(
        "ReprojectFunction", {{u"Raster", ValueOf(MakeRaster(c.input))}, {u"SpatialReference", Reference(c.target)}});
    // Interpolated numbers would no longer identify a cell.
    georeferenced->view.resampling = rstNearest;
    const Grid& grid = georeferenced->view.grid;
    // A raster torn into two pieces at the edges of the map would need a grid around the whole
    // globe.
    EXPECT_LT(grid.columns, 200);
    const Values pixels = Read(georeferenced);
    std::vector<double> x, y;
    for (std::int32_t i = 0; i < grid.columns * grid.rows; ++i) {
      // The centres of the output's cells. They are projected back to the input's system, to find
      // the cell that each pixel should show.
      x.push_back(grid.extent.xmin + (i % grid.columns + 0.5) * grid.CellWidth());
      y.push_back(grid.extent.ymax - (i / grid.columns + 0.5) * grid.CellHeight());
    }
    // The loop below needs valid coordinates, so a failure ends the test here.
    ASSERT_TRUE(TransformPoints(grid.reference, MakeSpatialReference(c.input.reference), x, y));
    int found = 0, wrong = 0;
    for (std::size_t i = 0; i < pixels.size(); ++i) {
      // Coordinates come back between -180 and 180, so -179.5 has to become 180.5. The small cell
      // size tells the raster in degrees from those in metres.
      const double turn = c.input.cellSize < 1 && x[i] < 0 ? 360 : 0;  // in degrees, the raster ends at 180.8
      const double column = std::floor((x[i] + turn - c.input.left) / c.input.cellSize);
      const double row = std::floor((c.input.top - y[i]) / c.input.cellSize);
      const bool isInside = column >= 0 && column < 60 && row >= 0 && row < 60;
      found += isInside;
      // Inside, the number must be that of the cell, and outside, the pixel must be missing.
      wrong += isInside ? !pixels[i] || *pixels[i] != row * 60 + column : pixels[i].has_value();
    }
    // Without this, a result with no pixels inside the raster could pass.
    EXPECT_GT(found, 2000);
    EXPECT_LT(wrong, found / 100);  // on the borders of cells
  }
}

TEST(ReprojectTest, RefusalsNameTheirArgument) {
  const Named utm{{u"SpatialReference", Reference("EPSG:32633")}}, cell{{u"Raster", OneCell(0, 1000)}};
  // The cell is at about 10 degrees east on the equator, on the side of the globe that this map
  // does not show.
  const auto farSide = Reference("+proj=ortho +lat_0=0 +lon_0=-170");
  const auto twoBands = MakeRaster({1, 1, rstF32, {{1}, {2}}, 2, 49, 1, "EPSG:4326+5773"});
  // Heights refer to a geoid grid that does not exist, so there is no way to convert them.
  const char* const unknownGeoid = "+proj=longlat +datum=WGS84 +geoidgrids=no-such-grid.gtx +vunits=m +type=crs";
  const Named heights{{u"SpatialReference", Reference("EPSG:4979")}, {u"VCS", 1}};
  ExpectRefusal("ReprojectFunction", utm, E_INVALIDARG, u"Raster");
  ExpectRefusal("ReprojectFunction", cell, E_INVALIDARG, u"SpatialReference");
  ExpectRefusal("ReprojectFunction", cell + Named{{u"SpatialReference", farSide}}, E_FAIL, u"SpatialReference");
  const Named world{{u"Raster", ValueOf(MakeRaster({72, 36, rstU8, {Values(2592, 1)}, -180, 90, 5, "EPSG:4326"}))}};
  // A system of heights alone has no map to project to.
  ExpectRefusal("ReprojectFunction", world + Named{{u"SpatialReference", Reference("EPSG:5773")}}, E_FAIL,
                u"SpatialReference");
  // The south pole is infinitely far away on a map centred on the north pole, so no sensible cell
  // size results.
  ExpectRefusal("ReprojectFunction", world + Named{{u"SpatialReference", Reference("EPSG:3413")}}, E_CELL_SIZE,
                u"SpatialReference");
  // 1000 m in cells of 1e-9 m would be 1e12 columns.
  ExpectRefusal("ReprojectFunction", cell + utm + Named{{u"XCellsize", 1e-9}, {u"YCellsize", 1.0}}, E_CELL_SIZE,
                u"XCellsize");
  ExpectRefusal("ReprojectFunction", heights + Named{{u"Raster", ValueOf(twoBands)}}, E_INVALIDARG,
                u"Can't perform VCS reprojection on a multiband raster.");
  ExpectRefusal("ReprojectFunction", heights + Named{{u"Raster", OneCell(2, 1, unknownGeoid)}}, E_FAIL,
                u"SpatialReference");
  // The raster has no vertical system to convert from, and in the next case the target has none to
  // convert to.
  ExpectRefusal("ReprojectFunction", heights + cell, E_INVALIDARG, u"VCS needs a raster that says");
  ExpectRefusal("ReprojectFunction", cell + utm + Named{{u"VCS", 1}}, E_INVALIDARG, u"like EPSG:32633+5773");
}

// Vertical systems: 5703 and 6360 are heights in metres and in US survey feet (1200 / 3937 metres), 6357 and 6358 are
// the depths of the same datum; 5714 and 5715 are height and depth at mean sea level.
TEST(ReprojectTest, HeightsAreConvertedToTheNewVerticalSystemIfVCSIsTrue) {
  const struct {
    rstPixelType type;
    Values input, expected;
    // Cases that leave this out ask for the conversion. With false, the numbers must stay as they
    // are, even between depths and heights.
    bool isVCS = true;
    const char *from = "EPSG:26910+5703", *to = "EPSG:26910+6360";
  } cases[] = {
      {rstF64, {12, hole, -120}, {39.37, hole, -393.7}},
      {rstS16, {12, hole, -120}, {39, hole, -393}},  // truncated
      {rstU8, {12, hole, 92}, {39, hole, 255}},      // 301.8 is clamped
      {rstF64, {12, hole, -120}, {12, hole, -120}, false},
      {rstF64, {30, hole, -2}, {-30, hole, 2}, true, "EPSG:26910+6357", "EPSG:26910+5703"},  // depths
      {rstF64, {30, hole, -2}, {-30, hole, 2}, true, "EPSG:26910+5714", "EPSG:26910+5715"},
      {rstF64, {39.37, hole, 0}, {-39.37, hole, 0}, true, "EPSG:26910+6358", "EPSG:26910+6360"},
      {rstF64, {30, hole, -2}, {30, hole, -2}, false, "EPSG:26910+6357", "EPSG:26910+5703"},
  };
  // 12 m are 12 × 3937 / 1200 = 39.37 feet. As 16-bit integers, 39.37 becomes 39 and -393.7
  // becomes -393, since fractions are cut off towards zero. A depth of 30 is a height of -30. The
  // horizontal system is the same on both sides, so that just the heights change.
  for (const auto& c : cases) {
    const auto input = MakeRaster({3, 1, c.type, {c.input}, 500000, 5000000, 10, c.from});
    const auto output =
        Apply("ReprojectFunction",
              {{u"Raster", ValueOf(input)}, {u"SpatialReference", Reference(c.to)}, {u"VCS", c.isVCS ? 1 : 0}});
    ExpectConsistentReads(output);
    // Missing pixels have to stay missing in each of these cases.
    ExpectValues(Read(output), c.expected, 1e-9);
  }
}

TEST(ReprojectTest, UnconvertedHeightsKeepTheirVerticalSystem) {
  const struct {
    // The expected reference takes its horizontal part from the target and its vertical part from
    // the input, unless the input has no vertical system. A warning is due where the two vertical
    // systems differ.
    const char *from, *to, *output;
    std::size_t warnings;
  } cases[] = {
      {"EPSG:32631+5773", "EPSG:4979", "EPSG:4326+5773", 1},
      {"EPSG:32631+5773", "EPSG:32632+5703", "EPSG:32632+5773", 1},
      {"EPSG:32631+5715", "EPSG:32632+5714", "EPSG:32632+5715", 1},  // depths
      {"EPSG:4979", "EPSG:32631+5773", "+proj=utm +zone=31 +datum=WGS84 +vunits=m +type=crs", 1},
      {"EPSG:4979", "EPSG:4937", "EPSG:4937", 0},
      {"EPSG:32631", "EPSG:32632+5773", "EPSG:32632+5773", 0},  // the input has no vertical datum
  };
  for (const auto& [from, to, output, warnings] : cases) {
    SCOPED_TRACE(to);
    // Degrees and metres need different numbers for the corner and the cell size. Both choices are
    // near 3° east, 49° north, the middle of zone 31.
    const bool isInDegrees = std::string_view(from) == "EPSG:4979";
    const auto input = MakeRaster(
        {1, 1, rstF32, {{100}}, isInDegrees ? 3. : 5e5, isInDegrees ? 49. : 5.4e6, isInDegrees ? 0.001 : 100, from});
    const Named values{{u"Raster", ValueOf(input)}, {u"SpatialReference", Reference(to)}};
    const ComPtr<ISpatialReference> found = Apply("ReprojectFunction", values)->view.grid.reference;
    const auto expected = MakeSpatialReference(output);
    // The horizontal and the vertical parts are compared separately, as a match of one says
    // nothing about the other.
    EXPECT_TRUE(IsSameSpatialReference(found, expected) && IsVCSSame(found, expected));
    EXPECT_EQ(HeightOriginOf(found), HeightOriginOf(expected));
    // The warnings belong to the function object, so another one is bound to the same values
    // without making a raster.
    const auto function = CreateFunction("ReprojectFunction").Query<BasicFunction>();
    ASSERT_EQ(function->Bind(CreateArguments("ReprojectFunction", values)), S_OK);
    EXPECT_EQ(function->Warnings().size(), warnings);
  }
}

TEST(ReprojectTest, HeightsOfALargeBlockStayInTheirRows) {
  // More than a million pixels, in an odd number of columns.
  constexpr std::int32_t columns = 1001, rows = 1100;
  Values metres, feet;
  for (std::int32_t row = 0; row < rows; ++row) {
    // Each seventh row is missing, and the others have numbers that grow with the row: 12 m or
    // 39.37 feet per row. Heights that slip into another row would therefore give a wrong number
    // or a wrong gap.
    const bool isKnown = row % 7 != 0;
    metres.insert(metres.end(), columns, isKnown ? std::optional(12.0 * row) : hole);
    feet.insert(feet.end(), columns, isKnown ? std::optional(39.37 * row) : hole);
  }
  const auto input = MakeRaster({columns, rows, rstF64, {metres}, 500000, 5000000, 10, "EPSG:26910+5703"});
  const Named values{{u"Raster", ValueOf(input)}, {u"SpatialReference", Reference("EPSG:26910+6360")}, {u"VCS", 1}};
  ExpectValues(Read(Apply("ReprojectFunction", values)), feet, 1e-6);
}

// The geoid is 44.643 m above the ellipsoid at 2° east, 49° north, which is (426858, 5427938) in zone 31.
TEST(ReprojectTest, HeightsAreConvertedAtTheNewLocationOfThePixels) {
  // With 4 × 4 cells of 10 m, the place of the comment above is the corner between the four middle
  // cells.
  const auto input = MakeRaster({4, 4, rstF32, {Values(16, 100)}, 426838, 5427958, 10, "EPSG:32631+5773"});
  const auto output = Apply("ReprojectFunction",
                            {{u"Raster", ValueOf(input)}, {u"SpatialReference", Reference("EPSG:4979")}, {u"VCS", 1}});
  ExpectConsistentReads(output);
  // Column 2 of row 2, which is close to the middle and away from the edges.
  const std::optional<double> inner = Read(output)[static_cast<std::size_t>(output->view.grid.columns) * 2 + 2];
  // A missing pixel counts as 0 and fails the comparison.
  EXPECT_NEAR(inner.value_or(0), 144.643, 0.002);
}

// The pixel 1000 stands for 105. 105 m above the geoid are 149.643 m above the ellipsoid, or 344.4875 US survey feet.
// 105 feet are 251.467 feet above the ellipsoid, or 32.004 m.
TEST(ReprojectTest, PackedHeightsStayPackedAndUseTheDeclaredUnit) {
  constexpr const char* ellipsoid = "+proj=utm +zone=31 +datum=WGS84 +vunits=m +type=crs";
  const struct {
    const char *from, *to;
    // For the ellipsoid cases, the centre of the single pixel is (426858, 5427938), where the
    // height of the geoid is known.
    double left, top;
    // What the band says of its numbers. It takes precedence over the unit of the reference, which
    // applies if this is empty.
    const char16_t* declaredUnit;
    double pixel;
    const char16_t* unit;
  } cases[] = {
      {"EPSG:32631+5773", ellipsoid, 426853, 5427943, u"m", 1446, u"m"},
      {"EPSG:32631+5773", ellipsoid, 426853, 5427943, u"ft", 2464, u"ft"},
      {"EPSG:26910+5703", "EPSG:26910+6360", 500000, 5000000, u"m", 3394, u"ft"},
      {"EPSG:26910+6360", "EPSG:26910+5703", 500000, 5000000, u"Meters", 1000, u"Meters"},
      {"EPSG:26910+6360", "EPSG:26910+5703", 500000, 5000000, u"", 270, u"m"},
  };
  // The numbers have a scale of 0.1 and an offset of 5. In the first case (149.643 - 5) / 0.1
  // gives 1446, in the second (251.467 - 5) / 0.1 gives 2464, without the fraction. In the fourth,
  // the reference is in feet but the band says metres, so nothing has to change. In the last, 105
  // feet are 32.004 m, which are stored as 270.
  for (const auto& c : cases) {
    SCOPED_TRACE(c.to);
    // The identity function gives a dataset whose band properties can be set before it becomes an
    // input.
    const auto input = Chain("IdentityFunction",
                             {{u"Raster", ValueOf(MakeRaster({1, 1, rstS16, {{1000}}, c.left, c.top, 10, c.from}))}});
    input->SetBandProperty(c_name_ValueScale, 0, Variant(0.1));
    input->SetBandProperty(c_name_ValueOffset, 0, Variant(5.0));
    input->SetBandProperty(c_name_ValueUnit, 0, Variant(c.declaredUnit));
    const auto output =
        Apply("ReprojectFunction",
              {{u"Raster", Variant(input->Identity())}, {u"SpatialReference", Reference(c.to)}, {u"VCS", 1}});
    ExpectValues(Read(output), {c.pixel});
    // The output keeps the packing, so readers that apply the scale and the offset get heights in
    // the unit that is checked next.
    EXPECT_EQ(To<double>(output->BandProperty(c_name_ValueScale, 0)), 0.1);
    EXPECT_EQ(To<String>(output->BandProperty(c_name_ValueUnit, 0)), c.unit);
  }
}

TEST(ReprojectTest, CellSizesAmongTheKeyPropertiesTakeTheNewUnit) {
  const auto input = Chain("IdentityFunction", {{u"Raster", OneCell(2, 1, "EPSG:4326")}});
  // The same number as the cloud cover below. The cell size is a length and must be converted from
  // degrees to metres, and the cloud cover must not.
  input->SetProperty(c_name_MinCellSize, Variant(0.5));
  input->SetProperty(c_name_MaxCellSize, Variant(2));  // not a double
  input->SetProperty(c_name_CloudCover, Variant(0.5));
  const auto output = Apply(
      "ReprojectFunction",
      {{u"Raster", Variant(input->Identity())}, {u"SpatialReference", Variant(ParseJSONObject(uR"({"wkid": 3857})"))}});
  EXPECT_DOUBLE_EQ(To<double>(output->Property(c_name_MinCellSize)), metresPerDegree / 2);
  EXPECT_DOUBLE_EQ(To<double>(output->Property(c_name_MaxCellSize)), metresPerDegree * 2);
  EXPECT_EQ(To<double>(output->Property(c_name_CloudCover)), 0.5);
}

TEST(GeometryPersistenceTest, OlderDocumentsCannotHoldTheFunctions) {
  // The first version of documents that can hold each function. Saving to the version before it
  // has to fail, and saving to the version itself has to succeed.
  const std::pair<const char*, std::int32_t> firstVersions[] = {
      {"ReprojectFunction", 5}, {"ResampleFunction", 6}, {"GeometricFunction", 4}, {"RasterInfoFunction", 4}};
  for (const auto& [name, first] : firstVersions) {
    const auto function = CreateFunction(name).Query<IPersistStream>();
    EXPECT_EQ(function->Save(Make<VersionedStream>(first - 1), /*clearDirty=*/false), E_FAIL) << name;
    EXPECT_EQ(function->Save(Make<VersionedStream>(first), /*clearDirty=*/false), S_OK) << name;
  }
}

using CoarseViews = FolderTest;

// Every fourth column is 100 and the others are 0, so that averages are 25. At the centre of each coarse cell is a 0.
TEST_F(CoarseViews, OfFunctionsUseTheOverviewsOfTheirInput) {
  constexpr std::int32_t columns = 600, rows = 300;
  Values lines(static_cast<std::size_t>(columns) * rows);
  // The number of columns is a multiple of 4, so the pattern starts anew in each row and the lines
  // are vertical.
  for (std::size_t i = 0; i < lines.size(); ++i) lines[i] = i % 4 == 0 ? 100 : 0;
  const Variant path(Store(u"a.tif", {columns, rows, rstU8, {lines}, 0, rows, 1, "EPSG:32633"}));
  const auto pyramids = Chain("IdentityFunction", {{u"Raster", path}}).Query<IRasterPyramid3>();
  // The overviews must exist before the functions below open the file.
  ASSERT_EQ(pyramids->Build(/*levels=*/-1, rstBilinear), S_OK);
  const Variant list(MakeStringArray(std::vector{To<String>(path)}));
  const std::pair<const char*, Named> functions[] = {
      {"IdentityFunction", {{u"Raster", path}}},
      {"ReprojectFunction", {{u"Raster", path}, {u"SpatialReference", Reference("EPSG:32633")}}},
      {"MergeRastersFunction", {{u"Rasters", list}}},
      {"BlendFunction", {{u"Raster", path}}}};
  for (const auto& [function, values] : functions) {
    SCOPED_TRACE(function);
    // The size of the view is changed on a copy, and not on the raster that the function returned.
    const ComPtr<Raster> coarse = Apply(function, values)->Copy();
    coarse->view.grid.columns = columns / 4;
    coarse->view.grid.rows = rows / 4;
    // The tolerance of 10 separates averages near 25 from single cells, which would be 0 or 100.
    ExpectValues(Read(coarse), Values(static_cast<std::size_t>(columns / 4) * (rows / 4), 25), 10);
  }
}

// Half of the raster has a number that is replaced, like one for missing values. Neither overviews nor interpolation
// may mix it into the other half.
TEST_F(CoarseViews, DoNotMixReplacedNumbersIntoOthers) {
  constexpr std::int32_t side = 64, viewSide = 13;
  Values halves;
  // Zeros on the left, 100 on the right.
  for (std::int32_t i = 0; i < side * side; ++i) halves.push_back(i % side < side / 2 ? 0 : 100);
  ASSERT_EQ(SaveRaster(*MakeRaster({side, side, rstF32, {halves}}), PathOf(u"halves.tif"), {.pyramidLevels = 2}), S_OK);
  // Numbers from 0 up to 1 become 100, so the whole output is 100. If pixels were averaged first,
  // a mean such as 50 at the border would not be in the range and would stay.
  const ComPtr<Raster> coarse = Apply("RemapFunction", {{u"Raster", Variant(PathOf(u"halves.tif"))},
                                                        {u"InputRanges", MakeDoubleArray(std::array{0.0, 1.0})},
                                                        {u"OutputValues", MakeDoubleArray(std::array{100.0})}})
                                    ->Copy();
  // A cell covers 64 / 13 = 4.9 pixels, so the middle one reaches from 29.5 to 34.5, across the
  // border at 32.
  coarse->view.grid.columns = coarse->view.grid.rows = viewSide;
  coarse->view.ChooseMethod(rstBilinear);
  ExpectValues(Read(coarse), Values(std::size_t{viewSide} * viewSide, 100));
}

// The overviews of the file contain single cells, and those of functions must not average them.
TEST_F(CoarseViews, OfNearestNeighbourHaveOnlyNumbersOfTheFile) {
  constexpr std::int32_t side = 64;
  Values columns;
  // One column of zeros, then two of 100. A mean over three columns would be 67, which the check
  // below would notice.
  for (std::int32_t i = 0; i < side * side; ++i) columns.push_back(i % side % 3 == 0 ? 0 : 100);
  ASSERT_EQ(SaveRaster(*MakeRaster({side, side, rstU8, {columns}}), PathOf(u"columns.tif"),
                       {.pyramidLevels = 2, .pyramidResampling = rstNearest}),
            S_OK);
  // The file has no number from 7 to 8, so the function changes nothing and the output should have
  // the file's numbers.
  const ComPtr<Raster> coarse = Apply("RemapFunction", {{u"Raster", Variant(PathOf(u"columns.tif"))},
                                                        {u"InputRanges", MakeDoubleArray(std::array{7.0, 8.0})},
                                                        {u"OutputValues", MakeDoubleArray(std::array{9.0})}})
                                    ->Copy();
  coarse->view.ChooseMethod(rstNearest);
  // 16 is a quarter of the side and can match an overview, while 13 falls between the sizes.
  for (const std::int32_t size : {13, 16}) {
    coarse->view.grid.columns = coarse->view.grid.rows = size;
    for (const auto& value : Read(coarse)) EXPECT_TRUE(value == 0 || value == 100) << size;
  }
}

// The pole is in the middle of the map, where a cell covers all longitudes. The rows alternate between 0 and 100, which
// overviews would average.
TEST_F(CoarseViews, OfThePoleKeepTheDetailAroundIt) {
  constexpr std::int32_t columns = 720, rows = 120;
  Values lines(static_cast<std::size_t>(columns) * rows);
  // Dividing by the number of columns gives the row, so the rows with even numbers are 100.
  for (std::size_t i = 0; i < lines.size(); ++i) lines[i] = i / columns % 2 == 0 ? 100 : 0;
  const Variant path(Store(u"north.tif", {columns, rows, rstU8, {lines}, -180, 90, 0.5, "EPSG:4326"}));
  ASSERT_EQ(Chain("IdentityFunction", {{u"Raster", path}}).Query<IRasterPyramid3>()->Build(/*levels=*/-1, rstBilinear),
            S_OK);
  // Cells of 60 km are about as large as a row, which is half a degree or 56 km high. The rows
  // therefore remain visible at full detail, although a cell at the pole spans all columns.
  const ComPtr<Raster> polar = Apply(
      "ReprojectFunction", {{u"Raster", path}, {u"SpatialReference", Reference("EPSG:3413")}, {u"XCellsize", 60000.0}});
  polar->view.resampling = rstNearest;
  const Values values = Read(polar);
  // Both numbers must occur often, so an output that is empty or has lost one kind of row does not
  // pass.
  EXPECT_GT(std::ranges::count(values, Values::value_type(100)), 1000);
  EXPECT_GT(std::ranges::count(values, Values::value_type(0)), 1000);
  // An overview would bring in means such as 50.
  for (const auto& value : values) EXPECT_TRUE(!value || *value == 0 || *value == 100) << *value;
}

}  // namespace
}  // namespace tovi::test
