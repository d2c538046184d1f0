#include <numbers>

#include "functions/terrain/Arctangent.h"
#include "functions/terrain/HillshadeFunctionArguments.h"
#include "functions/terrain/SlopeFunctionArguments.h"
#include "platform/host/documents/Json.h"
#include "tests/functions/display/OneRow.h"

namespace tovi::test {
namespace terrain {

// The expected result at the centre of 3 × 3 elevations, in this pixel type.
struct Case {
  const char* what;
  const char* function;
  Values window;
  rstPixelType type;
  std::optional<double> expected;
  Named more = {};
  double cellSize = 1;
  double top = 0;  // y of the upper edge, because the scale of many maps depends on it
  const char* reference = nullptr;
};

class Terrain : public ::testing::TestWithParam<Case> {};

TEST_P(Terrain, Computes) {
  const Case& c = GetParam();
  const auto elevations = MakeRaster(
      {.columns = 3, .rows = 3, .bands = {c.window}, .top = c.top, .cellSize = c.cellSize, .reference = c.reference});
  Named arguments{{c.function == std::string("SAIFunction") ? u"DEM" : u"Raster", ValueOf(elevations)}};
  arguments.insert(arguments.end(), c.more.begin(), c.more.end());
  ExpectValues({Read(ComputedInType(Apply(c.function, arguments), c.type))[4]}, {c.expected},
               std::fabs(c.expected.value_or(0)) * 1e-14);
}

constexpr double unknown = std::numeric_limits<float>::lowest();
const Values flat(9, 5.0);
const Values east{0, 1, 2, 0, 1, 2, 0, 1, 2};   // rising to the east
const Values south{0, 0, 0, 1, 1, 1, 2, 2, 2};  // rising to the south
const Values Times(double factor, Values values) {
  for (auto& value : values) *value *= factor;
  return values;
}
// Returns elevations that rise to the east, without the cells at these indices.
const Values EastWithout(std::initializer_list<std::size_t> missing) {
  Values values = east;
  for (const std::size_t i : missing) values[i] = hole;
  return values;
}
const Named percent{{u"SlopeType", 2}}, scaled{{u"SlopeType", 3}};
const Named Z(double factor, std::int32_t slopeType = 2) { return {{u"ZFactor", factor}, {u"SlopeType", slopeType}}; }

INSTANTIATE_TEST_SUITE_P(
    Slope, Terrain,
    ::testing::Values(
        Case{"degrees", "SlopeFunction", east, rstF64, 0.7853981633974483 * 57.29578},
        Case{"whole degrees", "SlopeFunction", east, rstU8, 45},
        Case{"percent", "SlopeFunction", east, rstF64, 100, percent},
        Case{"too steep for a byte", "SlopeFunction", Times(3, east), rstU8, 300 - 256, percent},
        Case{"too steep for a signed byte", "SlopeFunction", Times(2, east), rstS8, 200 - 256, percent},
        Case{"level", "SlopeFunction", flat, rstF64, 0},
        Case{"a missing side", "SlopeFunction", EastWithout({5}), rstF64, 100, percent},
        // Horn's sums are 8 to the east and, without the corner, 4 / 3 to the south.
        Case{"a missing corner", "SlopeFunction", EastWithout({2}), rstF64, std::sqrt(1 + 1 / 36.0) * 100, percent},
        Case{"two missing cells", "SlopeFunction", EastWithout({2, 3}), rstF64, hole},
        Case{"no elevation", "SlopeFunction", EastWithout({4}), rstF64, hole},
        Case{"degrees on the ground", "SlopeFunction", east, rstF64, 100 / 111000.0, percent, 1, 0, "EPSG:4326"},
        Case{"cells in degrees are converted to metres if the z factor is almost 1", "SlopeFunction", east, rstF64,
             100.01 / 111000, Z(1.0001), 1, 0, "EPSG:4326"},
        Case{"any other z factor replaces this conversion", "SlopeFunction", east, rstF64, 100.011, Z(1.00011), 1, 0,
             "EPSG:4326"},
        // At 60 degrees of latitude, distances on the map are twice as long as on the ground.
        Case{"mercator", "SlopeFunction", east, rstF64, 200, percent, 1, 6378137 * std::acosh(2) + 1, "EPSG:3857"},
        Case{"mercator with heights", "SlopeFunction", east, rstF64, 200, percent, 1, 6378137 * std::acosh(2) + 1,
             "EPSG:3857+5773"},
        Case{"another mercator", "SlopeFunction", east, rstF64, 200, percent, 1, 6378137 * std::acosh(2) + 1,
             "EPSG:3395"},
        // True to scale at 60 degrees, so distances at the equator are half as long as on the ground.
        Case{"mercator that is true to scale elsewhere", "SlopeFunction", east, rstF64, 100, percent, 1,
             6378137 / 2. * std::acosh(2) + 1, "+proj=merc +lat_ts=60 +R=6378137"},
        Case{"mercator on Mars", "SlopeFunction", east, rstF64, 200, percent, 1, 3396190 * std::acosh(2) + 1,
             "+proj=merc +R=3396190"},
        Case{"equirectangular", "SlopeFunction", east, rstF64, 200, percent, 1, 6378137 * std::numbers::pi / 3 + 1,
             "+proj=eqc +R=6378137"},
        Case{"equal areas", "SlopeFunction", east, rstF64, 200, percent, 1, 6378137 * std::sqrt(0.75) + 1,
             "+proj=cea +R=6378137"},
        Case{"degrees of Mars", "SlopeFunction", east, rstF64, 100 / 111000.0 * (6378137.0 / 3396190), percent, 1, 0,
             "+proj=longlat +R=3396190"},
        Case{"a number that means unknown", "SlopeFunction", {0, 1, 2, 0, 1, unknown, 0, 1, 2}, rstF64, 100, percent},
        // (1 + 0.024 · 30 ^ 0.664) / 240 = 0.005123, from the defaults of PSZFactor and PSPower.
        Case{"scaled by cells", "SlopeFunction", Times(30, east), rstF64,
             std::atan(240 * 0.005123438789954064) * 57.29578, scaled, 30},
        Case{"scaled by degrees", "SlopeFunction", east, rstF64, std::atan(1.024) * 57.29578, scaled, 1, 0,
             "EPSG:4326"}),
    [](const auto& test) { return std::to_string(test.index); });

// The function uses 57.29578 degrees per radian, so its directions differ slightly from exact ones.
INSTANTIATE_TEST_SUITE_P(
    Aspect, Terrain,
    ::testing::Values(
        Case{"east", "AspectFunction", Times(-1, east), rstF64, 90},
        Case{"a missing corner", "AspectFunction", {3, 2, hole, 3, 2, 1, 3, 2, 1}, rstF64, 99.46232228843944},
        Case{"south", "AspectFunction", Times(-1, south), rstF64, 180.0000007648485},
        Case{"west", "AspectFunction", east, rstF64, 269.999998470303},
        Case{"west in a byte", "AspectFunction", east, rstU8, 270 - 256},
        Case{"north", "AspectFunction", south, rstF64, 359.9999992351515},
        Case{"north, rounded", "AspectFunction", south, rstF32, 0},
        Case{"north in degrees", "AspectFunction", south, rstS16, 0},
        Case{"northeast", "AspectFunction", {2, 1, 0, 3, 2, 1, 4, 3, 2}, rstF64, 44.99999961757575},
        // The map is true to scale towards the south, but twice as wide as the ground towards the east.
        Case{"a stretched map",
             "AspectFunction",
             {2, 1, 0, 3, 2, 1, 4, 3, 2},
             rstF64,
             90 - std::atan(0.5) * 57.29578,
             {},
             1,
             6378137 * std::numbers::pi / 3 + 1,
             "+proj=eqc +R=6378137"},
        Case{"level", "AspectFunction", flat, rstF32, -1},
        Case{"level ground is 0 in integers, like north", "AspectFunction", flat, rstS16, 0}),
    [](const auto& test) { return std::to_string(test.index); });

// The index is 0xFF00AASS, with the aspect and the slope in units of 1 / 255 of a full and a quarter turn. Level ground
// faces west.
INSTANTIATE_TEST_SUITE_P(
    SlopeAspectIndex, Terrain,
    ::testing::Values(
        Case{"level", "SAIFunction", flat, rstU32, 0xFF00BF00},
        Case{"facing west", "SAIFunction", east, rstU32, 0xFF00BF80},
        Case{"facing east", "SAIFunction", Times(-1, east), rstU32, 0xFF004080},
        Case{"facing north", "SAIFunction", south, rstU32, 0xFF000080},
        Case{"facing south", "SAIFunction", Times(-1, south), rstU32, 0xFF008080},
        Case{"vertical", "SAIFunction", Times(1e9, east), rstU32, 0xFF00BFFF},
        Case{"degrees", "SAIFunction", Times(111319.49079327357, east), rstU32, 0xFF00BF80, {}, 1, 0, "EPSG:4326"},
        Case{"a z factor", "SAIFunction", Times(0.5, east), rstU32, 0xFF00BF80, {{u"ZFactor", 2}}, 1, 0, "EPSG:4326"}),
    [](const auto& test) { return std::to_string(test.index); });

const Named sixLights{{u"HillshadeType", 1}};
INSTANTIATE_TEST_SUITE_P(
    Hillshade, Terrain,
    ::testing::Values(
        Case{"level", "HillshadeFunction", flat, rstU8, 180},
        Case{"level, exactly", "HillshadeFunction", flat, rstF64, 180.31222920256963},
        Case{"level under six lights", "HillshadeFunction", flat, rstU8, 228, sixLights},
        // 255 (0.5 + cos 45°) / sqrt 2 towards the light, 255 (cos 45° - 0.5) / sqrt 2 away from it.
        Case{"facing the light", "HillshadeFunction", east, rstF64, 255 * (0.5 + std::sqrt(0.5)) / std::sqrt(2)},
        Case{"turned away", "HillshadeFunction", Times(-1, east), rstF64, 255 * (std::sqrt(0.5) - 0.5) / std::sqrt(2)},
        Case{"in its own shade", "HillshadeFunction", Times(-10, east), rstF64, 0},
        Case{"a signed byte", "HillshadeFunction", flat, rstS8, 180 - 256},
        Case{"a light overhead", "HillshadeFunction", east, rstF64, 255 / std::sqrt(2), {{u"Altitude", 90}}},
        Case{"degrees",
             "HillshadeFunction",
             Times(111000, east),
             rstF64,
             255 * (0.5 + std::sqrt(0.5)) / std::sqrt(2),
             {},
             1,
             0,
             "EPSG:4326"},
        Case{"degrees with a z factor", "HillshadeFunction", Times(0.5, east), rstF64,
             255 * (0.5 + std::sqrt(0.5)) / std::sqrt(2), Z(2), 1, 0, "EPSG:4326"},
        Case{"an unknown type", "HillshadeFunction", flat, rstU8, 0, {{u"HillshadeType", 7}}}),
    [](const auto& test) { return std::to_string(test.index); });

const Values bowl{0, 5, 2, 5, 5, 4, 3, 4, 6}, pit{1, 1, 1, 1, 0, 1, 1, 1, 1};
Named Type(std::int32_t type) { return {{u"Type", type}}; }
INSTANTIATE_TEST_SUITE_P(
    Curvature, Terrain,
    ::testing::Values(
        Case{"total", "CurvatureFunction", bowl, rstF64, 200},
        Case{"along the slope", "CurvatureFunction", bowl, rstF64, -75, Type(1)},
        Case{"across the slope", "CurvatureFunction", bowl, rstF64, 125, Type(2)},
        Case{"any other type", "CurvatureFunction", bowl, rstF64, 125, Type(-1)},
        Case{"larger cells", "CurvatureFunction", bowl, rstF64, 50, {}, 2},
        Case{"a pit", "CurvatureFunction", pit, rstF32, -400},
        Case{"a pit in a byte", "CurvatureFunction", pit, rstU8, 512 - 400},
        Case{"no direction in a pit", "CurvatureFunction", pit, rstF64, 0, Type(1)},
        Case{"halves round up", "CurvatureFunction", {0, 0, 0, 1, 0, 1, 0, 0, 0}, rstS16, -2, {{u"ZFactor", 0.0125}}},
        Case{"a missing cell is level", "CurvatureFunction", {1, hole, 1, 1, 0, 1, 1, 1, 1}, rstF64, -300},
        Case{"no neighbours", "CurvatureFunction", {hole, hole, hole, hole, 7, hole, hole, hole, hole}, rstF64, 0},
        Case{"no elevation", "CurvatureFunction", {1, 1, 1, 1, hole, 1, 1, 1, 1}, rstF64, hole}),
    [](const auto& test) { return std::to_string(test.index); });

// Three by three cells that are twice as wide as high.
ComPtr<Raster> Oblong(const Values& heights) {
  const auto block = PixelBlock::Create(3, 3, 1, rstF64);
  EXPECT_EQ(MakeRaster({.columns = 3, .rows = 3, .bands = {heights}})->Read(0, 0, *block), S_OK);
  return MakeMemoryDataset({{0, 0, 6, 3}, 3, 3, nullptr}, block)->FullRaster();
}

TEST(TerrainTest, EachDirectionHasItsOwnCellSize) {
  const auto sunken = Oblong({5, 1, 5, 4, 0, 4, 5, 1, 5});  // x² + y²
  ExpectValues({Read(Apply("CurvatureFunction", {{u"Raster", ValueOf(sunken)}}))[4]}, {-400});
  // The east is lower by 2 and two units away, the south by 1.5 and one unit.
  const auto slope = Oblong({10, 10, 10, 10, 10, 8, 10, 8.5, 8});
  const auto flow = [&](int form) {
    return Read(Apply("FlowDirectionFunction", {{u"DEM", ValueOf(slope)}, {u"FlowDirectionType", form}}))[4];
  };
  EXPECT_EQ(flow(1), 4);                        // D8: south
  EXPECT_NEAR(flow(2).value_or(0), 150, 1e-4);  // the descent in percent
}

// A plane has no curvature, except at the edge, where missing neighbours are treated as level.
TEST(TerrainTest, APlaneIsCurvedOnlyAtItsEdge) {
  const Named plane{{u"Raster", ValueOf(MakeRaster({.columns = 3, .rows = 3, .bands = {east}}))}};
  ExpectValues(Read(Apply("CurvatureFunction", plane)), {-100, 0, 100, -100, 0, 100, -100, 0, 100});
}

// Elevations with missing cells, on a map where each row has a different scale.
ComPtr<Raster> Hills() {
  constexpr std::int32_t columns = 37, rows = 29;
  Values values;
  for (std::int32_t i = 0; i < columns * rows; ++i) {
    const double x = i % columns, y = i / columns;
    values.push_back(i % 13 == 5 && i % 7 < 3 ? Values::value_type(hole)
                                              : 1e6 * std::sin(x / 5) * std::cos(y / 4) + x * y);
  }
  return MakeRaster(
      {.columns = columns, .rows = rows, .bands = {values}, .top = 9e6, .cellSize = 1e5, .reference = "EPSG:3857"});
}

TEST(TerrainTest, GivesTheSamePictureInAnyBlocks) {
  const auto hills = Hills();
  for (const char* function :
       {"SlopeFunction", "AspectFunction", "SAIFunction", "HillshadeFunction", "CurvatureFunction"}) {
    SCOPED_TRACE(function);
    const auto output = Apply(function, {{u"Raster", ValueOf(hills)}, {u"DEM", ValueOf(hills)}});
    ExpectConsistentReads(output);
    const Values whole = Read(output);
    for (const std::int32_t size : {1, 5, 16}) ExpectValues(Read(output, /*band=*/0, /*blockSize=*/size), whole);
  }
}

// A view must be the same as the function's result for a raster with these cells.
TEST(TerrainTest, ComputesOnTheCellsOfTheReader) {
  constexpr std::int32_t columns = 18, rows = 14;
  const auto hills = Hills(), coarse = hills->Copy();
  const Grid cells{{0, 9e6 - rows * 2e5, columns * 2e5, 9e6}, columns, rows, hills->view.grid.reference};
  coarse->view.grid = cells;
  const auto coarseHills = MakeRaster({.columns = columns,
                                       .rows = rows,
                                       .bands = {Read(coarse)},
                                       .top = 9e6,
                                       .cellSize = 2e5,
                                       .reference = "EPSG:3857"});
  for (const char* function :
       {"SlopeFunction", "AspectFunction", "SAIFunction", "HillshadeFunction", "CurvatureFunction"}) {
    SCOPED_TRACE(function);
    const auto apply = [&](const ComPtr<Raster>& input) {
      return Apply(function, {{u"Raster", ValueOf(input)}, {u"DEM", ValueOf(input)}, {u"SlopeType", 3}});
    };
    const auto view = apply(hills);
    view->view.grid = cells;
    ExpectValues(Read(view), Read(apply(coarseHills)));
  }
}

// The steepness does not depend on the unit of the heights. If a ZFactor is set, it replaces the conversion.
TEST(TerrainTest, ConvertsHeightsToTheUnitOfTheMap) {
  constexpr double foot = 0.3048;
  Values metres, feet;
  for (int i = 0; i < 64; ++i) {
    metres.emplace_back(i % 8 * (i / 8) * 0.5 + i % 5);
    feet.emplace_back(*metres.back() / foot);
  }
  const auto apply = [](const char* function, const Values& heights, const char16_t* unit, const char* reference,
                        double zFactor) {
    const auto input = Apply("IdentityFunction", {{u"Raster", ValueOf(MakeRaster({.columns = 8,
                                                                                  .rows = 8,
                                                                                  .type = rstF64,
                                                                                  .bands = {heights},
                                                                                  .top = 40,
                                                                                  .cellSize = 2,
                                                                                  .reference = reference}))}});
    if (unit) EXPECT_EQ(input->view.Dataset()->SetBandProperty(c_name_ValueUnit, 0, Variant(unit)), S_OK);
    return Read(ComputedInType(
        Apply(
            function,
            {{u"Raster", ValueOf(input)}, {u"DEM", ValueOf(input)}, {u"FlowDirectionType", 2}, {u"ZFactor", zFactor}}),
        function == std::string("SAIFunction") ? rstU32 : rstF64));
  };
  for (const char* function :
       {"SlopeFunction", "SAIFunction", "HillshadeFunction", "CurvatureFunction", "FlowDirectionFunction"}) {
    SCOPED_TRACE(function);
    const Values onMetres = apply(function, metres, /*unit=*/nullptr, "EPSG:32632", 1);
    ExpectValues(apply(function, metres, u"m", "EPSG:32632", 1), onMetres);
    ExpectValues(apply(function, feet, u"ft", "EPSG:32632", 1), onMetres, 1e-9);
    // The ZFactor also scales the tiny slope by which flow directions leave the raster.
    ExpectValues(apply(function, feet, u"foot", "EPSG:32632", foot), onMetres, 1e-4);
    const Values onFeet = apply(function, feet, /*unit=*/nullptr, "EPSG:2222", 1);  // Arizona, in international feet
    ExpectValues(apply(function, metres, u"metre", "EPSG:2222", 1), onFeet, 1e-9);
    ExpectValues(apply(function, feet, u"ft", "EPSG:4326", 1),
                 apply(function, metres, /*unit=*/nullptr, "EPSG:4326", 1), 1e-9);
  }
}

TEST(TerrainTest, WarnsOfHeightsWithoutAUnitOnAMapInFeet) {
  const auto warnings = [](const char16_t* unit, std::optional<double> zFactor, const char* reference) {
    const auto dem =
        MakeRaster({.columns = 3, .rows = 3, .type = rstF32, .bands = {Values(9, 1)}, .reference = reference});
    const auto input = Apply("IdentityFunction", {{u"Raster", ValueOf(dem)}});
    EXPECT_EQ(input->view.Dataset()->SetBandProperty(c_name_ValueUnit, 0, Variant(unit)), S_OK);
    Named arguments{{u"DEM", ValueOf(input)}};
    if (zFactor) arguments.emplace_back(u"ZFactor", *zFactor);
    return one_row::WarningsOf("SlopeFunction", arguments);
  };
  EXPECT_NE(warnings(u"", {}, "EPSG:2222").find("ZFactor=3.28084"), std::string::npos);
  EXPECT_EQ(warnings(u"", 1, "EPSG:2222"), "");
  EXPECT_EQ(warnings(u"", 3.28084, "EPSG:2222"), "");
  EXPECT_EQ(warnings(u"ft", 1, "EPSG:2222"), "");
  EXPECT_EQ(warnings(u"nT", 1, "EPSG:2222"), "");  // not heights
  EXPECT_EQ(warnings(u"", 1, "EPSG:32633"), "");
}

// Between heights in whole metres, the ground is interpolated evenly, too.
TEST(TerrainTest, IntegerHeightsHaveNoTerracesOnFinerCells) {
  Values heights;
  for (int i = 0; i < 49; ++i) heights.emplace_back(i % 7 * (i % 5) + i / 3);
  for (const char* function : {"SlopeFunction", "AspectFunction", "SAIFunction", "HillshadeFunction",
                               "CurvatureFunction", "ContourFunction"}) {
    SCOPED_TRACE(function);
    const auto onFinerCells = [&](rstPixelType type) {
      const auto dem = MakeRaster({.columns = 7, .rows = 7, .type = type, .bands = {heights}});
      const auto output = Apply(function, {{u"Raster", ValueOf(dem)}, {u"DEM", ValueOf(dem)}});
      output->view.grid.columns = output->view.grid.rows = 35;
      return Read(output);
    };
    ExpectValues(onFinerCells(rstS16), onFinerCells(rstF32));
  }
}

// Directions and codes must not be averaged: the mean of 1 and 359 degrees would be wrong, and that of two codes is not
// a code.
TEST(TerrainTest, ReprojectedDirectionsAreNotAveraged) {
  const auto hills = Hills();
  for (const char* function : {"AspectFunction", "SAIFunction"}) {
    const auto whole = Apply(function, {{u"Raster", ValueOf(hills)}, {u"DEM", ValueOf(hills)}});
    const Values values = Read(whole);
    const auto elsewhere = whole->Copy();
    ASSERT_EQ(elsewhere->putref_SpatialReference(MakeSpatialReference("EPSG:4326")), S_OK);
    for (const auto& value : Read(elsewhere)) EXPECT_GT(std::count(values.begin(), values.end(), value), 0) << function;
  }
}

TEST(TerrainTest, ReadsElevationsInTheirOwnType) {
  const auto high = MakeRaster(
      {.columns = 3, .rows = 3, .type = rstF32, .bands = {{1000, 1001, 1002, 1000, 1001, 1002, 1000, 1001, 1002}}});
  const auto function = CreateFunction("SlopeFunction");
  function->put_PixelType(rstU8);
  ComPtr<BasicRasterDataset> dataset;
  ASSERT_EQ(MakeFunctionDataset(function, CreateArguments("SlopeFunction", {{u"DEM", ValueOf(high)}}), dataset), S_OK);
  const auto output = dataset->FullRaster();
  EXPECT_EQ(output->view.pixelType, rstU8);
  EXPECT_EQ(Read(output)[4], 45);
}

TEST(TerrainTest, TakesTheFirstBand) {
  const auto bands = MakeRaster({.columns = 3, .rows = 3, .bands = {east, flat, flat}});
  for (const char* function : {"SlopeFunction", "AspectFunction", "SAIFunction", "HillshadeFunction"})
    EXPECT_EQ(Apply(function, {{u"Raster", ValueOf(bands)}, {u"DEM", ValueOf(bands)}})->BandCount(), 1) << function;
  ComPtr<BasicRasterDataset> dataset;  // only the curvature function refuses several bands
  EXPECT_EQ(Bind("CurvatureFunction", {{u"Raster", ValueOf(bands)}}, dataset), E_BAND_COUNT);
}

// Text files round the lowest float, which marks missing cells, and overviews average it with heights.
TEST(TerrainTest, ImpossibleHeightsAreMissing) {
  const auto heights = [](std::optional<double> middle) {
    Values values;
    for (int i = 0; i < 49; ++i) values.emplace_back(i % 7 * (i % 5) * 3 + i);
    values[24] = middle;
    return MakeRaster({.columns = 7, .rows = 7, .type = rstF32, .bands = {values}});
  };
  for (const char* function : {"SlopeFunction", "AspectFunction", "HillshadeFunction", "SAIFunction",
                               "CurvatureFunction", "FlowDirectionFunction", "ContourFunction"}) {
    const auto compute = [&](const ComPtr<Raster>& dem) {
      return Read(Apply(function, {{u"Raster", ValueOf(dem)}, {u"DEM", ValueOf(dem)}}));
    };
    const Values expected = compute(heights(hole));
    for (const double number : {unknown, -3.4e38, -3.40282306e38, -8.5e37, 3.4e38})
      ExpectValues(compute(heights(number)), expected);
  }
}

// The NoData value of the elevations may be a valid value of the output.
TEST(TerrainTest, KeepsNoDataOfElevationsOutOfTheOutput) {
  const auto steep = MakeRaster({.columns = 3, .rows = 3, .bands = {Times(-10, east)}});
  steep->view.noData = Variant(0.0);
  const auto shade = Apply("HillshadeFunction", {{u"DEM", ValueOf(steep)}});
  EXPECT_TRUE(IsEmpty(shade->view.noData));
}

TEST(TerrainTest, ErrorsNameTheFunctionAndTheArgument) {
  const auto raster = ValueOf(MakeRaster({.columns = 3, .rows = 3, .bands = {flat}}));
  struct {
    const char* function;
    Named arguments;
    HRESULT result;
    const char16_t* message;
  } const cases[] = {
      {"SlopeFunction", {}, E_INVALIDARG, u"Slope Function: DEM"},
      {"SlopeFunction", {{u"DEM", u"/no/such.tif"}}, E_FILE_NOT_FOUND, u"Slope Function: DEM"},
      {"SAIFunction", {}, E_INVALIDARG, u"SAI Function: DEM"},
      {"HillshadeFunction", {{u"DEM", raster}, {u"HillshadeType", 2}}, E_NOTIMPL, u"Hillshade Function: HillshadeType"},
      // There is no device with the number 4.
      {"AspectFunction", {{u"Raster", raster}, {u"AnalysisTargetDevice", 4}}, E_FAIL, u"AnalysisTargetDevice"},
      // In templates, $$RasterValue is the input. It takes precedence over Raster, but a number is no raster.
      {"AspectFunction", {{u"$$RasterValue", 7}, {u"Raster", raster}}, E_INVALIDARG, u"Aspect Function: Raster"},
  };
  for (const auto& c : cases) {
    ComPtr<BasicRasterDataset> dataset;
    EXPECT_EQ(Bind(c.function, c.arguments, dataset), c.result) << c.function;
    EXPECT_NE(ErrorText().find(c.message), String::npos) << ToUtf8(ErrorText());
  }
}

TEST(TerrainTest, RefusesSettingsOutOfRange) {
  const auto arguments = Query<IHillshadeFunctionArguments>(CreateArguments("HillshadeFunction", {}).Get());
  ASSERT_TRUE(arguments);
  double value = 0;
  EXPECT_EQ(arguments->get_Azimuth(&value), S_FALSE);
  EXPECT_EQ(value, 315);
  EXPECT_EQ(arguments->put_Azimuth(360), S_OK);
  EXPECT_EQ(arguments->put_Azimuth(360.5), E_INVALIDARG);
  EXPECT_EQ(arguments->put_Altitude(-90.5), E_INVALIDARG);
  EXPECT_EQ(arguments->put_ZFactor(-1), E_INVALIDARG);
  const auto json = ParseJSONObject(u"{\"Azimuth\": 400}");
  EXPECT_EQ(arguments.Query<IRasterFunctionArguments2>()->FromJSON(json, /*mapper=*/nullptr), E_INVALIDARG);
  EXPECT_EQ(arguments->get_Azimuth(&value), S_OK);
  EXPECT_EQ(value, 360);
  const auto scaling = Query<ISlopeScalingArguments>(arguments.Get());
  EXPECT_EQ(scaling->put_PSPower(-0.1), E_INVALIDARG);
  VARIANT_BOOL removes = VARIANT_FALSE;
  EXPECT_EQ(scaling->put_RemoveEdgeEffect(1), S_OK);
  EXPECT_EQ(scaling->get_RemoveEdgeEffect(&removes), S_OK);
  EXPECT_EQ(removes, VARIANT_TRUE);
}

TEST(TerrainTest, ArctangentsMatchTheStandardLibrary) {
  for (double x = 1e-9; x < 1e9; x *= 1.01) EXPECT_NEAR(Arctangent(x), std::atan(x), std::atan(x) * 2.3e-16);
  for (const double y : {-3.0, -1.0, -0.0, 0.0, 0.5, 2.0})
    for (const double x : {-4.0, -1.0, -0.0, 0.0, 0.7, 2.0}) {
      EXPECT_NEAR(Arctangent(y, x), std::atan2(y, x), 5e-16) << y << " " << x;
      EXPECT_EQ(std::signbit(Arctangent(y, x)), std::signbit(std::atan2(y, x)));
    }
}

}  // namespace terrain
}  // namespace tovi::test
