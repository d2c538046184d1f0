#include "functions/interpolation/InterpolateIrregularDataFunctionArguments.h"
#include "platform/host/geometry/JsonGeometry.h"
#include "platform/host/multidimensional/MultidimensionalInfo.h"
#include "platform/names/Names.h"
#include "platform/toolkit/binding/RasterizingFunction.h"
#include "platform/toolkit/catalogs/TriangulatedSurface.h"
#include "tests/Folders.h"
#include "tests/functions/interpolation/Points.h"

namespace tovi::test {
namespace {

constexpr const char* function = "InterpolateIrregularDataFunction";

// Returns arguments for cells of size 1 with the upper left corner (0, rows).
Named Arguments(const Variant& points, std::int32_t method, std::int32_t columns, std::int32_t rows,
                const Named& more = {}) {
  const auto cells = MakeRaster(
      {columns, rows, rstU8, {Values(static_cast<std::size_t>(columns * rows), 0)}, 0, static_cast<double>(rows)});
  Named values{{u"PointFeatureClass", points},
               {u"ValueField", u"Value"},
               {u"InterpolationMethod", method},
               {u"RasterInfo", ValueOf(cells)}};
  values.insert(values.end(), more.begin(), more.end());
  return values;
}

Values Interpolate(const Variant& points, std::int32_t method, std::int32_t columns, std::int32_t rows,
                   const Named& more = {}) {
  return Read(Apply(function, Arguments(points, method, columns, rows, more)));
}

constexpr toviInterpolationMethod allMethods[] = {toviInterpolateNearest,         toviInterpolateLinear,
                                                  toviInterpolateNaturalNeighbor, toviInterpolateInverseDistance,
                                                  toviInterpolateCellMean,        toviInterpolateCellMedian};

TEST(InterpolateIrregularDataTest, GivesTheSamePixelsInAnyBlocks) {
  std::vector<Observation> points;
  for (int i = 0; i < 300; ++i) {
    const double x = i * 37 % 101 / 2.0, y = i * 53 % 97 / 2.0;  // many points are on centres or borders of cells
    points.push_back({x, y, i % 17 * 1.0});
  }
  for (const auto method : allMethods)
    for (const double radius : {0.0, 3.5})
      ExpectConsistentReads(Apply(function, Arguments(Observations(points), method, 70, 70, {{u"Radius", radius}})));
}

// A map of a single farm in a network of stations must have the same pixels as the map of the whole network, whatever
// stations are on the farm.
TEST(InterpolateIrregularDataTest, PointsOutsideTheMapAreUsed) {
  std::vector<Observation> points{{0, 0, 1.0}, {20, 0, 2.0}, {0, 20, 3.0}, {20, 20, 4.0}};
  for (int i = 0; i < 12; ++i) points.push_back({3 + i * 37 % 15 + 0.3, 3 + i * 53 % 14 + 0.4, i % 7 * 2.0});
  const Variant stations = Observations(points);
  const auto part = MakeRaster({2, 2, rstU8, {Values(4, 0)}, 11, 9});
  for (const auto method : allMethods)
    for (const double radius : {0.0, 6.0}) {
      const auto whole = Apply(function, Arguments(stations, method, 20, 20, {{u"Radius", radius}}));
      const Values all = Read(whole),
                   expected{all[11 * 20 + 11], all[11 * 20 + 12], all[12 * 20 + 11], all[12 * 20 + 12]};
      SCOPED_TRACE(testing::Message() << "method " << method << ", radius " << radius);
      ExpectValues(Interpolate(stations, method, 20, 20, {{u"Radius", radius}, {u"RasterInfo", ValueOf(part)}}),
                   expected, 1e-9);
    }
}

// The table does not declare a spatial reference, so it is the raster's: 90 degrees west are 270 degrees east.
TEST(InterpolateIrregularDataTest, FindsWesternLongitudesOnAMapFromZero) {
  const auto world = MakeRaster({4, 1, rstF64, {{0, 0, 0, 0}}, 0, 90, 90, "EPSG:4326"});
  ExpectValues(Read(Apply(function, {{u"PointFeatureClass", Observations({{-45, 45, 7.0}, {45, 45, 3.0}})},
                                     {u"ValueField", u"Value"},
                                     {u"InterpolationMethod", toviInterpolateCellMean},
                                     {u"RasterInfo", ValueOf(world)}})),
               {3, hole, hole, 7});
}

// Eight cells of 45 degrees, with each point at the centre of a cell. The edge of the map separates the points.
TEST(InterpolateIrregularDataTest, ReachesAcrossTheEdgeOfAMapAroundTheWorld) {
  struct Case {
    toviInterpolationMethod method;
    double radius;
    std::vector<Observation> points;
    Values expected;
  };
  const std::vector<Observation> region{{-67.5, 20, 1.0}, {-67.5, -20, 1.0}, {67.5, 20, 4.0}, {67.5, -20, 4.0}};
  std::vector<Observation> ring;
  for (const double y : {-20.0, 20.0})
    for (int i = 0; i < 4; ++i) ring.push_back({67.5 + 90 * i, y, i % 2 * 2.0});
  const Case cases[] = {
      {toviInterpolateLinear, 0, region, {3, 4, hole, hole, hole, hole, 1, 2}},
      {toviInterpolateNaturalNeighbor, 0, region, {3, 4, hole, hole, hole, hole, 1, 2}},
      {toviInterpolateLinear, 0, ring, {1, 0, 1, 2, 1, 0, 1, 2}},
      {toviInterpolateNearest, 50, {{-22.5, 0, 7.0}}, {7, hole, hole, hole, hole, hole, 7, 7}},
      {toviInterpolateInverseDistance, 50, {{22.5, 0, 7.0}}, {7, 7, hole, hole, hole, hole, hole, 7}},
  };
  for (const double left : {0.0, -180.0}) {
    const auto world = MakeRaster({8, 1, rstF64, {Values(8, 0)}, left, 22.5, 45, "EPSG:4326"});
    for (const auto& [method, radius, points, expected] : cases) {
      Values turned = expected;
      if (left < 0) std::rotate(turned.begin(), turned.begin() + 4, turned.end());
      ExpectValues(Read(Apply(function, {{u"PointFeatureClass", Observations(points)},
                                         {u"ValueField", u"Value"},
                                         {u"InterpolationMethod", method},
                                         {u"Radius", radius},
                                         {u"RasterInfo", ValueOf(world)}})),
                   turned, 1e-9);
    }
  }
}

TEST(InterpolateIrregularDataTest, FewPointsMakeNoSurface) {
  const std::pair<std::vector<Observation>, Values> cases[] = {
      {{}, {hole, hole, hole}},
      {{{1.5, 0.5, 4.0}}, {hole, 4, hole}},
      {{{0.5, 0.5, 1.0}, {1.5, 0.5, 2.0}, {2.5, 0.5, 3.0}}, {1, 2, 3}},         // collinear
      {{{1.5, 0.5, 4.0}, {1.5, 0.5, 9.0}, {1.5, 0.5, 11.0}}, {hole, 8, hole}},  // at the same place
      {{{0.5, 0.5, std::nan("")}, {1.5, 0.5, Variant()}, {noCoordinate, 1, 5.0}}, {hole, hole, hole}},
  };
  for (const auto& [points, nearest] : cases) {
    for (const auto method : {toviInterpolateLinear, toviInterpolateNaturalNeighbor})
      ExpectValues(Interpolate(Observations(points), method, 3, 1), Values(3, hole));
    for (const auto method : {toviInterpolateNearest, toviInterpolateInverseDistance})
      ExpectValues(Interpolate(Observations(points), method, 3, 1, {{u"Radius", 0.9}}), nearest);
  }
}

TEST(InterpolateIrregularDataTest, WeighsPointsByDistance) {
  const Variant points = Observations({{0.5, 0.5, 10.0}, {3.5, 0.5, 40.0}, {3.5, 0.5, 70.0}});
  // The weights are 1/1 and 1/4, and count for both points at the same place. A cell centre at this place gets their
  // mean.
  const double second = (10 + (40 + 70) / 4.0) / 1.5, third = (10 / 4.0 + 40 + 70) / 2.25;
  ExpectValues(Interpolate(points, toviInterpolateInverseDistance, 5, 1, {{u"Radius", 2.5}}),
               {10, second, third, 55, 55}, 1e-12);
  // Points exactly at the radius are not used.
  ExpectValues(Interpolate(points, toviInterpolateInverseDistance, 5, 1, {{u"Radius", 1.0}}),
               {10, hole, hole, 55, hole}, 1e-12);
  // By default, the radius is six times the distance between the points: three of them, which includes all cells here.
  ExpectValues(Interpolate(points, toviInterpolateInverseDistance, 5, 1),
               {10, 25, 50, 55, (10 / 16.0 + 40 + 70) / (1 / 16.0 + 2)}, 1e-12);
  ExpectValues(Interpolate(points, toviInterpolateNearest, 5, 1), {10, 10, 55, 55, 55});
}

// The default radius depends on the density of points: it is six times the side of each point's share of the raster.
TEST(InterpolateIrregularDataTest, TheDefaultRadiusGrowsIfThereAreFewerPoints) {
  for (const int side : {1, 4, 5, 10}) {
    std::vector<Observation> points;
    for (int i = 0; i < side * side; ++i) points.push_back({0.5 + i % side / 10.0, 119.5 - i / side / 10.0, 7.0});
    const Values reached = Interpolate(Observations(points), toviInterpolateNearest, 120, 120);
    const double radius = 6 * 120.0 / side;  // along the upper edge, from the last point
    for (int column = 0; column < 120; ++column)
      EXPECT_EQ(reached[static_cast<std::size_t>(column)].has_value(), column - (side - 1) / 10.0 < radius)
          << side << ' ' << column;
  }
}

// A point on a border belongs to the cell on the right or below, so the last point is outside the raster.
TEST(InterpolateIrregularDataTest, TakesThePointsOfEachCell) {
  const Variant points = Observations({{0.1, 0.2, 1.0},
                                       {0.9, 0.2, 20.0},
                                       {0, 1, 2.0},
                                       {0.5, 0.5, 10.0},
                                       {1, 0.5, 10.0},
                                       {1.9, 0.1, 1.0},
                                       {1.5, 0.5, 2.0},
                                       {3, 0.5, 99.0}});
  ExpectValues(Interpolate(points, toviInterpolateCellMedian, 3, 1), {6, 2, hole});
  ExpectValues(Interpolate(points, toviInterpolateCellMean, 3, 1), {8.25, 13 / 3.0, hole}, 1e-12);
}

TEST(InterpolateIrregularDataTest, ARasterAroundThePointsHoldsAllOfThem) {
  const Variant points = Observations({{0, 0, 1.0}, {50, 0, 2.0}, {50, 30, 3.0}, {0, 30, 4.0}});
  const auto raster = Apply(function, {{u"PointFeatureClass", points},
                                       {u"ValueField", u"Value"},
                                       {u"InterpolationMethod", std::int32_t{toviInterpolateCellMean}},
                                       {u"RasterInfo", Variant(ParseJSONObject(uR"({"dx": 20, "dy": 20})"))}});
  const Grid& grid = raster->view.grid;
  EXPECT_EQ(grid.columns, 3);
  EXPECT_EQ(grid.CellWidth(), 20);
  EXPECT_EQ(grid.CellHeight(), 20);
  ExpectValues(Read(raster), {4, hole, 3, 1, hole, 2});
}

TEST(InterpolateIrregularDataTest, FiltersPoints) {
  const Variant points =
      Observations({{0.5, 0.5, 1.0, 1.0}, {1.5, 0.5, 2.0, 0.0}, {2.5, 0.5, 3.0, 1.0}, {3.5, 0.5, 4.0, 1.0}});
  const auto selection = MakeQueryFilter({.whereClause = u"Value < 4"});
  const Named bounds{{u"MinimumZ", 2.0}, {u"MaximumZ", 3.0}};
  const Named filters{{u"Where", u"Further = 1"}, {u"SelectionFilter", Variant(selection->Identity())}};
  ExpectValues(Interpolate(points, toviInterpolateNearest, 4, 1, bounds), {2, 2, 3, 3});
  ExpectValues(Interpolate(points, toviInterpolateNearest, 4, 1, filters), {1, 1, 3, 3});
}

TEST(InterpolateIrregularDataTest, SurfacesEndAtTheMask) {
  ComPtr<IGeometry> area;
  ASSERT_EQ(ReadGeometry(ParseJSONObject(uR"({"rings":[[[1,0],[1,9],[3,9],[3,0],[1,0]]]})"), toviGeometryPolygon, area),
            S_OK);
  RowMap rows;
  rows.emplace(1, std::make_shared<const RowValues>(RowValues{area}));
  const auto fields = MakeFields({{.name = u"Shape", .type = toviFieldGeometry, .geometryType = toviGeometryPolygon}});
  const Variant mask(MakeMemoryTable(fields, u"Mask", std::move(rows))->Identity());
  const Variant plane = Observations({{0, 0, 0.0}, {4, 0, 4.0}, {0, 1, 0.0}, {4, 1, 4.0}});
  for (const auto method : {toviInterpolateLinear, toviInterpolateNaturalNeighbor}) {
    ExpectValues(Interpolate(plane, method, 4, 1), {0.5, 1.5, 2.5, 3.5}, 1e-12);
    ExpectValues(Interpolate(plane, method, 4, 1, {{u"MaskFC", mask}}), {hole, 1.5, 2.5, hole}, 1e-12);
  }
}

TEST(InterpolateIrregularDataTest, UsesHeightsAndVerticesAsValues) {
  const Variant heights = Observations({{0.5, 0.5, Variant(), {}, /*z=*/5}, {1.5, 0.5, 7.0, {}, /*z=*/6}});
  ExpectValues(Interpolate(heights, toviInterpolateNearest, 2, 1), {7, 7});  // the first one has no value
  ExpectValues(Interpolate(heights, toviInterpolateNearest, 2, 1, {{u"ValueField", u""}}), {5, 6});

  ComPtr<IGeometry> shape;
  ASSERT_EQ(ReadGeometry(ParseJSONObject(uR"({"points":[[0.5,0.5,8],[1.5,0.5,9]]})"), toviGeometryMultipoint, shape),
            S_OK);
  ExpectValues(Interpolate(Variant(shape), toviInterpolateNearest, 2, 1), {8, 9});
  RowMap rows;
  rows.emplace(1, std::make_shared<const RowValues>(RowValues{shape}));
  const auto fields =
      MakeFields({{.name = u"Shape", .type = toviFieldGeometry, .geometryType = toviGeometryMultipoint, .hasZ = true}});
  const Variant table(MakeMemoryTable(fields, u"Lines", std::move(rows))->Identity());
  ExpectValues(Interpolate(table, toviInterpolateCellMean, 2, 1, {{u"ValueField", u""}}), {8, 9});
}

TEST(InterpolateIrregularDataTest, EachSliceHasThePointsOfItsTime) {
  CubeInfo cube;
  cube.variables.push_back({.name = u"t", .dimensions = {{.name = u"StdTime", .values = {{100, 100}, {101, 103}}}}});
  const Variant points = Observations({{0.5, 0.5, 1.0, Variant::Date(100)},
                                       {0.5, 0.5, 2.0, Variant::Date(102)},
                                       {1.5, 0.5, 3.0, Variant::Date(103)},
                                       {1.5, 0.5, 4.0, Variant::Date(104)}},
                                      toviFieldDate);
  const auto raster = Apply(
      function,
      Arguments(points, toviInterpolateNearest, 2, 1,
                {{u"Radius", 0.9}, {u"MultidimensionalInfo", Variant(Make<MultidimensionalInfo>(cube)->Identity())}}));
  ASSERT_EQ(raster->SliceCount(), 2);
  for (const auto& [time, expected] : {std::pair(100.0, Values{1, hole}), std::pair(102.0, Values{2, 3})}) {
    raster->view.slices = {.entries = {{.variable = u"t", .dimension = u"StdTime", .values = {{time, time}}}}};
    ExpectValues(Read(raster), expected);
  }
}

TEST(InterpolateIrregularDataTest, JsonMayContainThePoints) {
  const auto arguments =
      CreateArguments(function, Arguments(Variant(), toviInterpolateNearest, 3, 1, {{u"Radius", 0.9}}));
  arguments->Remove(u"PointFeatureClass");
  const auto json = ParseJSONObject(
      uR"({"ValueField": "v", "Table": {"geometryType": "toviGeometryPoint",
      "features": [{"attributes": {"v": 3}, "geometry": {"x": 0.5, "y": 0.5}},
                   {"attributes": {"v": 7}, "geometry": {"x": 2.5, "y": 0.5}}]}})");
  ASSERT_EQ(arguments.Query<IRasterFunctionArguments2>()->FromJSON(json, /*mapper=*/nullptr), S_OK);
  ComPtr<BasicRasterDataset> dataset;
  ASSERT_EQ(MakeFunctionDataset(CreateFunction(function), arguments, dataset), S_OK) << ToUtf8(ErrorText());
  ExpectValues(Read(dataset->FullRaster()), {3, hole, 7});
}

class StoredSurfaceTest : public FolderTest {};

TEST_F(StoredSurfaceTest, IsUsedByTheNextBind) {
  const String store = PathOf(u"tin");
  const Variant first = Observations({{0, 0, 0.0}, {2, 0, 2.0}, {0, 1, 0.0}, {2, 1, 2.0}});
  const Variant second = Observations({{0, 0, 9.0}, {2, 0, 9.0}, {0, 1, 9.0}});
  const Named stored{{u"TempPath", Variant(store)}};
  EXPECT_EQ(Interpolate(first, toviInterpolateLinear, 2, 1, stored), (Values{0.5, 1.5}));
  const std::string surface = BytesOf(u"tin/surface.bin");
  // With a radius, surfaces are not stored.
  EXPECT_EQ(Interpolate(second, toviInterpolateLinear, 2, 1, {{u"TempPath", Variant(store)}, {u"Radius", 1.0}})[0], 9);
  // also for a larger raster
  EXPECT_EQ(Interpolate(first, toviInterpolateLinear, 3, 1, stored), (Values{0.5, 1.5, hole}));
  EXPECT_EQ(Interpolate(first, toviInterpolateLinear, 2, 1, stored), (Values{0.5, 1.5}));
  EXPECT_EQ(BytesOf(u"tin/surface.bin"), surface);
  EXPECT_EQ(Interpolate(second, toviInterpolateLinear, 2, 1, stored)[0], 9);  // other points need another surface
  EXPECT_NE(BytesOf(u"tin/surface.bin"), surface);
  EXPECT_FALSE(FileExists(store + u".lock"));

  ASSERT_EQ(WriteFile(JoinPath(store, u"mine.txt"), std::span("x", 1)), S_OK);
  const auto arguments = CreateArguments(function, stored);
  EXPECT_EQ(CreateFunction(function).Query<IRasterFunction2>()->ClearCache(arguments), S_OK);
  EXPECT_TRUE(FileExists(JoinPath(store, u"mine.txt")));
  EXPECT_EQ(Interpolate(second, toviInterpolateLinear, 2, 1, stored)[0], 9);
}

TEST(InterpolateIrregularDataTest, HostsCanGetItsSurface) {
  const Variant points = Observations({{0, 0, 0.0}, {2, 0, 2.0}, {0, 1, 0.0}, {2, 1, 2.0}});
  const auto surfaceOf = [](const Variant& source, Variant& out) {
    ComPtr<BasicRasterDataset> dataset;
    const auto made = CreateFunction(function);
    EXPECT_EQ(made->Bind(CreateArguments(function, Arguments(source, toviInterpolateNearest, 2, 1))), S_OK);
    return made.Query<IRasterKeyProperties>()->GetProperty(u"_tin", &out);
  };
  Variant surface;
  double value = 0;
  EXPECT_EQ(surfaceOf(Observations({}), surface), E_FAIL);
  ASSERT_EQ(surfaceOf(points, surface), S_OK);
  EXPECT_EQ(ObjectOf<ITriangulationLinearValue>(surface)->GetLinearValue(1.5, 0.5, &value), S_OK);
  EXPECT_EQ(value, 1.5);
  EXPECT_EQ(ObjectOf<ITriangulationSurface>(surface)->GetNaturalValue(3, 0.5, &value), S_OK);
  EXPECT_TRUE(std::isnan(value));
}

TEST(InterpolateIrregularDataTest, ErrorsNameTheWrongArgument) {
  const auto polygons =
      MakeFields({{.name = u"Shape", .type = toviFieldGeometry, .geometryType = toviGeometryPolygon}});
  const Variant flat = Observations({{0.5, 0.5, 1.0}});
  const std::tuple<const char16_t*, Variant, HRESULT> cases[] = {
      {u"InterpolationMethod", 1, ResultCode(0x8004829E)},  // E_INTERPOLATION_METHOD
      {u"InterpolationMethod", 9, ResultCode(0x8004829E)},
      {u"PointFeatureClass", Variant(), ResultCode(0x80048299)},  // E_FEATURE_SOURCE
      {u"PointFeatureClass", Variant(MakeMemoryTable(MakeFields({{.name = u"A"}}))->Identity()),
       ResultCode(0x80048299)},
      {u"PointFeatureClass", Variant(MakeMemoryTable(polygons)->Identity()), ResultCode(0x80048298)},  // E_SHAPE_TYPE
      {u"ValueField", u"Nothing", ResultCode(0x8004829A)},                                             // E_VALUE_FIELD
      {u"RasterInfo", u"/nowhere/cells.tif", ResultCode(0x80070002)},  // E_FILE_NOT_FOUND
  };
  for (const auto& [name, value, code] : cases) {
    ComPtr<BasicRasterDataset> dataset;
    ClearErrors();
    EXPECT_EQ(Bind(function, Arguments(flat, toviInterpolateNearest, 2, 1, {{name, value}}), dataset), code)
        << ToUtf8(View(name));
    const TextView named = View(name) == u"ValueField" ? u"Nothing" : View(name);
    EXPECT_NE(ErrorText().find(named), String::npos) << ToUtf8(ErrorText());
  }
}

TEST(InterpolateIrregularDataTest, DescribesItsOutputByItsPoints) {
  const Variant points = Observations({{0, 0, 1.0}, {500, 99, 2.0}});
  const auto raster = Apply(function, {{u"Table", points}, {u"ValueField", u"Value"}, {u"Radius", 1.0}});
  EXPECT_EQ(raster->view.grid.columns, 250);  // by default, along the longer side
  EXPECT_EQ(raster->view.grid.rows, 50);
  EXPECT_EQ(raster->view.grid.CellHeight(), 2);  // cells are square, so the last row reaches beyond the points
  EXPECT_EQ(raster->view.pixelType, rstF64);
  EXPECT_EQ(To<std::int32_t>(raster->Property(c_name_Memoization)), 0);  // with a radius, hosts must not cache it

  // Collinear points are in the middle of a single row. Halfway between the points, at 5.25 and 130.25, the nearest one
  // changes.
  const Variant line = Observations({{0, 7, 1.0}, {10.5, 7, 2.0}, {250, 7, 3.0}});
  const auto row =
      Apply(function, {{u"Table", line}, {u"ValueField", u"Value"}, {u"InterpolationMethod", toviInterpolateNearest}});
  Values expected(250, 3);
  std::fill_n(expected.begin(), 130, 2);
  std::fill_n(expected.begin(), 5, 1);
  ExpectValues(Read(row), expected);

  const auto unbound = CreateFunction(function).Query<IRasterizingRasterFunction>();
  ComPtr<ITable> table;
  EXPECT_EQ(unbound->get_SourceTable(&table), E_PENDING);
  const auto typed =
      CreateArguments(function, {{u"Table", points}}).Query<IInterpolateIrregularDataFunctionArguments2>();
  ComPtr<IUnknown> source;
  toviInterpolationMethod method{};
  EXPECT_EQ(typed->get_PointFeatureClass(&source), S_OK);
  EXPECT_TRUE(source.Query<ITable>());
  EXPECT_EQ(typed->get_InterpolationMethod(&method), S_FALSE);
  EXPECT_EQ(method, toviInterpolateLinear);
}

}  // namespace
}  // namespace tovi::test
