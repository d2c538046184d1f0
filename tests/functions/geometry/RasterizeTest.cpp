/*
 * Burns small sets of shapes into tiny rasters and compares the pixels with drawings of digits and
 * points. Features turns JSON shapes and values into a table in memory, Arguments joins that table
 * with a raster that defines 4 × 3 cells, and Draw applies the function and prints the result row
 * by row. Tests that need another grid, a typed interface or a failure build their arguments
 * without Draw. Rows run from the top of the map downwards, so a shape with a large y appears
 * early in a drawing.
 */
#include "functions/geometry/RasterizeFeatureClassFunctionArguments.h"
#include "platform/host/geometry/JsonGeometry.h"
#include "platform/host/tables/MemoryTable.h"
#include "platform/host/tables/QueryFilter.h"
#include "platform/host/tables/Table.h"
#include "platform/names/Names.h"
#include "platform/toolkit/binding/RasterizingFunction.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

constexpr const char* function = "RasterizeFeatureClassFunction";

struct Feature {
  // Null makes a feature without a geometry.
  const char16_t* shape;  // in JSON
  // An empty value is allowed too, and such a feature burns nothing.
  Variant value;
};

// Makes features with identifiers from 1 on.
Variant Features(const std::vector<Feature>& features, const ComPtr<ISpatialReference>& reference = nullptr) {
  RowMap rows;
  for (const auto& [json, value] : features) {
    ComPtr<IGeometry> shape;
    // The JSON is not accompanied by its type, so the types are tried in turn until one gives a
    // shape. The shape stays null if the JSON is null.
    for (const auto type : {toviGeometryPoint, toviGeometryMultipoint, toviGeometryPolyline, toviGeometryPolygon})
      if (json && !shape) ReadGeometry(ParseJSONObject(json), type, shape);
    // The values must be in the order of the fields below. The first one, for ID, is left empty
    // because the key of the row is the identifier.
    rows.emplace(rows.size() + 1, std::make_shared<const RowValues>(RowValues{{}, value, u"text", shape}));
  }
  const auto fields = MakeFields(
      {{.name = u"ID", .type = toviFieldOID},
       {.name = u"Class", .type = toviFieldDouble},
       {.name = u"Name"},
       {.name = u"Shape", .type = toviFieldGeometry, .geometryType = toviGeometryPolygon, .reference = reference}});
  return Variant(MakeMemoryTable(fields, u"Features", std::move(rows))->Identity());
}

// Returns arguments for 4 × 3 cells from (0, 0) to (4, 3). The output must not get the second band and the NoData value
// of the raster that defines them.
Named Arguments(const std::vector<Feature>& features, const Named& more = {}) {
  // The second argument group holds two bands of zeros, and the last two numbers are the left and
  // top edges, so y runs from 3 down to 0.
  const auto cells = MakeRaster({4, 3, rstU8, {Values(12, 0), Values(12, 0)}, 0, 3});
  // Many tests burn the value 1. If the output took over this NoData value, their pixels would be
  // drawn as points.
  cells->view.noData = 1;
  Named values{{u"Raster", ValueOf(cells)}, {u"FeatureClass", Features(features)}, {u"ClassIndexField", u"Class"}};
  // These come after the defaults, and tests rely on a later value replacing an earlier one of the
  // same name, for example an empty ClassIndexField.
  values.insert(values.end(), more.begin(), more.end());
  return values;
}

// Draws a digit for each pixel, and a point for each missing one.
std::string Draw(const std::vector<Feature>& features, const Named& more = {}) {
  const auto raster = Apply(function, Arguments(features, more));
  ExpectConsistentReads(raster);
  std::string picture;
  for (const auto& value : Read(raster)) {
    // Each row takes four pixels and a space, so a space is due at the lengths 4 and 9. This fits
    // rasters of four columns, like those of Arguments.
    if (picture.size() % 5 == 4) picture += ' ';
    // One character per pixel leaves room for values from 0 to 9, and a fraction would be cut off.
    picture += value ? static_cast<char>('0' + static_cast<int>(*value)) : '.';
  }
  return picture;
}

// On the 4 × 3 cells, left fills columns 0 and 1, middle fills columns 1 to 3 of row 1, and corner
// is a point in the first cell. They overlap at the start of row 0 and at column 1 of row 1.
constexpr const char16_t *left = uR"({"rings":[[[0,0],[0,3],[2,3],[2,0],[0,0]]]})",
                         *middle = uR"({"rings":[[[1,1],[1,2],[4,2],[4,1],[1,1]]]})", *corner = uR"({"x":0.5,"y":2.5})";

TEST(RasterizeTest, BurnsEachKindOfShape) {
  // In the first case, points on the left and top edges belong to the raster, and those on the
  // right and lower edges do not: (0, 3) is in the first cell, (4, 1.5) and (1.5, 0) are outside.
  // Flat lines get one pixel per column and steep ones one per row. The line from (0.875, 1.125)
  // starts in row 1, but at x = 0.5, the centre of its column, it would be at y = 0.75, so row 2
  // is burnt.
  const std::pair<const char16_t*, const char*> cases[] = {
      {uR"({"points":[[0,3],[4,1.5],[1.5,0],[-0.001,1.5],[2,1],[1e300,1]]})", "1... .... ..1."},
      {uR"({"paths":[[[2.5,1.5],[2.5,1.5]]]})", ".... ..1. ...."},
      {uR"({"paths":[[[1.1,1.7],[1.9,2.1]]]})", ".... .1.. ...."},  // inside one column: drawn at its midpoint
      {uR"({"paths":[[[0.9,2.8],[1.1,2.1],[1.1,2.1]]]})", ".1.. .... ...."},
      {uR"({"paths":[[[3.5,2.5],[0.5,0.5]]]})", "...1 .11. 1..."},
      {uR"({"paths":[[[0.6,0.1],[1.6,2.9]]]})", ".1.. .1.. 1..."},
      {uR"({"paths":[[[0.875,1.125],[1.875,2.125]]]})", ".... .1.. 1..."},  // at the centres of columns
      {uR"({"paths":[[[-1e15,1.5],[1e15,1.5]],[[3.5,9],[3.5,2.5]]]})", "...1 1111 ...."},
      {uR"({"rings":[[[0,0],[0,3],[3,3],[3,0],[0,0]],[[1,1],[2,1],[2,2],[1,2],[1,1]]]})", "111. 1.1. 111."},
      {nullptr, ".... .... ...."},
  };
  for (const auto& [shape, expected] : cases) EXPECT_EQ(Draw({{shape, 1.0}}), expected) << ToUtf8(View(shape));
}

// Draws shapes on 8 × 8 cells around the origin of a projection.
TEST(RasterizeTest, BurnsThePartOfAShapeThatTheMapShows) {
  // The ring acrossDateLine goes on to 220 degrees instead of jumping to -140, which keeps it in
  // one piece. The ring arctic is in metres on a polar map and has the pole inside.
  constexpr const char16_t *world = u"[[-180,-90],[-180,90],[180,90],[180,-90],[-180,-90]]",
                           *north = u"[[-180,0],[-180,90],[180,90],[180,0],[-180,0]]",
                           *acrossDateLine = u"[[150,-40],[150,40],[220,40],[220,-40],[150,-40]]",
                           *farSide = u"[[150,-40],[150,40],[170,40],[170,-40],[150,-40]]",
                           *arctic = u"[[-5e6,-5e6],[-5e6,5e6],[5e6,5e6],[5e6,-5e6],[-5e6,-5e6]]";
  constexpr const char *disk = "+proj=geos +lon_0=0 +h=35785831 +ellps=WGS84", *mercator = "EPSG:3857",
                       *globe = "+proj=ortho +lat_0=45 +lon_0=10 +ellps=WGS84", *zone = "EPSG:32633",
                       *pacific = "EPSG:3832", *equalArea = "+proj=laea +lat_0=52 +lon_0=10 +ellps=GRS80",
                       *equalDistance = "+proj=aeqd +lat_0=40 +lon_0=-100 +ellps=WGS84",
                       *plate = "+proj=eqc +lon_0=100 +ellps=GRS80", *antarctic = "EPSG:3031";
  // The spaces in round are for the reader and are removed before the comparison. Cases cut pieces
  // out of these strings, where 8 characters of none or all are one row.
  const std::string none(64, '.'), all(64, '1'),
      round = "..1111..  .111111. 11111111 11111111 11111111 11111111 .111111.  ..1111..";
  const struct {
    const char* map;
    // In metres. For the world maps it is close to the width of the whole map, so that the corners
    // of round maps are outside the globe.
    double side;  // of all cells together
    const char16_t* ring;
    // May end early, because the rest is filled with missing pixels. The upper four rows of round
    // are thus enough for the northern hemisphere.
    std::string expected;
    int reference = 4326;  // of the ring's coordinates
  } cases[] = {
      {disk, 11140497, world, round},
      {disk, 11140497, north, round.substr(0, 37)},
      {disk, 11140497, farSide, ""},
      {globe, 13000000, world, round},
      {mercator, 40075016, acrossDateLine, none.substr(0, 24) + "1......11......1" + none.substr(0, 24)},
      {zone, 800000, world, all},
      {pacific, 40075016, world, all},
      {pacific, 40075016, acrossDateLine, none.substr(0, 24) + "....11......11.." + none.substr(0, 24)},
      {equalArea, 25480000, world, round},
      {equalDistance, 39600000, world, round},
      {plate, 40075016, arctic, none.substr(0, 16) + all.substr(0, 8), 3413},
      {antarctic, 8000000, arctic, none, 3413},
  };
  // On the Mercator map, cells are 45 degrees wide with centres at ±157.5 degrees next to the
  // edges. The ring from 150 to 220 degrees contains both, so it shows up in the first and the
  // last column. On the map centred at 150 degrees, the same ring is one piece in columns 4 and 5.
  for (const auto& c : cases) {
    std::string expected = c.expected;
    std::erase(expected, ' ');
    // Must follow the removal of the spaces, or they would count among the 64 pixels.
    expected.resize(64, '.');
    // Half of the side to the left and above puts the origin of the projection at the corner
    // between the four middle cells.
    const auto cells = MakeRaster({.columns = 8,
                                   .rows = 8,
                                   .bands = {Values(64, 0)},
                                   .left = -c.side / 2,
                                   .top = c.side / 2,
                                   .cellSize = c.side / 8,
                                   .reference = c.map});
    // The shape names its own system, which differs from that of the raster, so the function has
    // to project it.
    const String shape = u"{\"rings\":[" + String(c.ring) + u"],\"spatialReference\":{\"wkid\":" +
                         FromUtf8(std::to_string(c.reference)) + u"}}";
    std::string picture;
    // No field is given, so the feature gets its identifier. That is 1, the same as its value.
    for (const auto& value : Read(Apply(
             function, {{u"Raster", ValueOf(cells)},
                        {u"FeatureClass", Features({{shape.c_str(), 1.0}},
                                                   MakeSpatialReference("EPSG:" + std::to_string(c.reference)))}})))
      picture += value ? static_cast<char>('0' + static_cast<int>(*value)) : '.';
    EXPECT_EQ(picture, expected) << c.map << ToUtf8(View(c.ring));
  }
}

// The centres of larger cells would miss most features that are as small as a cell. Finer cells have the values of the
// output's own cells, like in a file.
TEST(RasterizeTest, KeepsPointsAndLinesOnLargerCells) {
  const auto cells = MakeRaster({.columns = 6, .rows = 2, .bands = {Values(12, 0)}, .top = 2});
  const Variant info(ParseJSONObject(uR"({"dx": 1, "dy": 1, "extent": {"xmin": 0, "ymin": 0, "xmax": 6, "ymax": 2}})"));
  // The values equal the identifiers 1 to 3, which are burnt because no field is named.
  const Variant features = Features(
      {{uR"({"x":0.5,"y":1.5})", 1.0}, {uR"({"x":3.5,"y":0.5})", 2.0}, {uR"({"paths":[[[4.5,0.1],[4.5,1.9]]]})", 3.0}});
  // The raster and the info describe the same 6 × 2 cells, so both must give the same pixels.
  for (const auto& like : Named{{u"Raster", ValueOf(cells)}, {u"RasterInfo", info}}) {
    SCOPED_TRACE(ToUtf8(like.first));
    const auto raster = Apply(function, {like, {u"FeatureClass", features}});
    ExpectValues(Read(raster), {1, hole, hole, hole, 3, hole, hole, hole, hole, 2, 3, hole});
    // Each cell now covers 2 × 2 of the former ones. The centre of the first is (1, 1), where
    // there is no feature, yet the point at (0.5, 1.5) has to appear.
    ExpectValues(Read(Resized(*raster, 3, 1)), {1, 2, 3});
    ExpectValues(Read(Resized(*raster, 2, 1)), {1, 2});
    ExpectValues(Read(Resized(*raster, 12, 2)), {1,    1,    hole, hole, hole, hole, hole, hole, 3, 3, hole, hole,  //
                                                 hole, hole, hole, hole, hole, hole, 2,    2,    3, 3, hole, hole});
  }
}

TEST(RasterizeTest, TheOverlapMethodAppliesToPointsButNotToPolygons) {
  // The corner first gets 9 from a point, then 5 from the polygon, which replaces it whatever the
  // method. The points 8, 2 and 4 then compete with 5. This is why Largest gives 8 and not 9.
  const std::pair<std::int32_t, char> cases[] = {{toviOverlapFirst, '5'},
                                                 {toviOverlapLast, '4'},
                                                 {toviOverlapSmallest, '2'},
                                                 {toviOverlapLargest, '8'},
                                                 {5, '5'}};  // unknown methods are like First
  // The second polygon replaces the first one in column 1 of the middle row for each method, even
  // for Largest, where 3 is less than 5.
  for (const auto& [method, stays] : cases)
    EXPECT_EQ(Draw({{corner, 9.0}, {left, 5.0}, {middle, 3.0}, {corner, 8.0}, {corner, 2.0}, {corner, 4.0}},
                   {{u"ResolveOverlapMethod", method}}),
              stays + std::string("5.. 5333 55.."));
}

TEST(RasterizeTest, ChoosesFeaturesAndValues) {
  // The value 0 must be burnt like any other, whereas the corner has no value and must leave the 0
  // below it, even if the last feature counts.
  const std::vector<Feature> features{{left, 0.0}, {middle, 7.0}, {corner, {}}};
  const auto identifiers = Make<IdentifierSet>();
  identifiers->values = {1, 3};
  // Both conditions apply: the clause admits the identifiers 1 and 2, the set admits 1 and 3, so
  // the feature with the value 0 remains.
  const Variant filter(MakeQueryFilter({.whereClause = u"ID < 3", .identifiers = identifiers})->Identity());
  EXPECT_EQ(Draw(features, {{u"ResolveOverlapMethod", toviOverlapLast}}), "00.. 0777 00..");
  // Without a field, features have their identifiers.
  EXPECT_EQ(Draw(features, {{u"ResolveOverlapMethod", toviOverlapLast}, {u"ClassIndexField", u""}}), "31.. 1222 11..");
  EXPECT_EQ(Draw(features, {{u"QueryFilter", u"Class > 1"}}), ".... .777 ....");
  EXPECT_EQ(Draw(features, {{u"QueryFilter", filter}}), "00.. 00.. 00..");
}

TEST(RasterizeTest, BurnsFractionsIntoFloats) {
  // A single fraction among the values is enough for the whole output to become floating point,
  // and then it is not thematic.
  const auto roughness = Apply(function, Arguments({{left, 2.0}, {middle, 0.035}}));
  EXPECT_EQ(roughness->view.pixelType, rstF64);
  EXPECT_NE(To<String>(roughness->Property(c_name_DataType)), u"Thematic");
  ExpectValues(Read(roughness), {2, 2, hole, hole, 2, 0.035, 0.035, 0.035, 2, 2, hole, hole});
  // Each cell is split into 4 × 4. Interpolation would give numbers between 0.035 and 2 along the
  // border, and these are not allowed.
  for (const auto& value : Read(Resized(*roughness, 16, 12)))  // there is no gap between the two areas
    EXPECT_TRUE(!value || *value == 2 || *value == 0.035) << *value;
}

TEST(RasterizeTest, RefusesValuesThatDoNotFit) {
  constexpr HRESULT outsidePixelType = ResultCode(0x80040202);
  const struct {
    double value;
    rstPixelType type;
    HRESULT expected;
  } cases[] = {{255, rstU8, S_OK},
               {300, rstU8, outsidePixelType},
               {3e9, rstS32, outsidePixelType},
               {1e16, rstF64, E_VALUE_32BIT},
               {1e30, rstF64, E_VALUE_32BIT}};
  // Binding succeeds for all of these values, and the refusal comes from reading the pixels. 3e9
  // is above 2147483647, the largest number of 32 bits with a sign. 1e16 and 1e30 are refused with
  // another code although a double can hold them.
  for (const auto& [value, type, expected] : cases) {
    const auto raster = ComputedInType(Apply(function, Arguments({{left, value}})), type);
    EXPECT_EQ(raster->Read(0, 0, *PixelBlock::Create(4, 3, 1, type)), expected) << value;
  }
}

// Like columns of files that do not declare types.
TEST(RasterizeTest, BurnsNumbersFromAColumnOfTexts) {
  struct Case {
    std::vector<const char16_t*> texts;
    rstPixelType type;
    Values expected;
  };
  // Whole numbers give integers, and one fraction turns the column into doubles. A text that is
  // not a number leaves its pixel empty and does not affect the type. Each column has at least one
  // number, unlike the field Name in Features, which is refused.
  const Case cases[] = {{{u"7", u"12"}, rstS32, {7, 12}},
                        {{u"0.25", u"3"}, rstF64, {0.25, 3}},
                        {{u"-", u"3"}, rstS32, {hole, 3}},
                        {{u"wood", u"3"}, rstS32, {hole, 3}}};
  constexpr const char16_t* places[] = {uR"({"x":0.5,"y":0.5})", uR"({"x":1.5,"y":0.5})"};
  for (const Case& c : cases) {
    SCOPED_TRACE(ToUtf8(c.texts.front()));
    // Features cannot be used here, because its field Class is declared as a double.
    RowMap rows;
    for (std::size_t i = 0; i < c.texts.size(); ++i) {
      ComPtr<IGeometry> shape;
      ReadGeometry(ParseJSONObject(places[i]), toviGeometryPoint, shape);
      rows.emplace(i + 1, std::make_shared<const RowValues>(RowValues{{}, c.texts[i], shape}));
    }
    const auto fields = MakeFields({{.name = u"ID", .type = toviFieldOID},
                                    {.name = u"Class"},
                                    {.name = u"Shape", .type = toviFieldGeometry, .geometryType = toviGeometryPoint}});
    const Variant features(MakeMemoryTable(fields, u"Features", std::move(rows))->Identity());
    const auto raster = Apply(function, {{u"Raster", ValueOf(MakeRaster({2, 1, rstU8, {{0, 0}}, 0, 1}))},
                                         {u"FeatureClass", features},
                                         {u"ClassIndexField", u"Class"}});
    EXPECT_EQ(raster->view.pixelType, c.type);
    ExpectValues(Read(raster), c.expected);
  }
}

TEST(RasterizeTest, ErrorsNameTheWrongArgument) {
  // Each value replaces a valid one, so that a single argument is wrong. The second table has
  // neither shapes nor an identifier field, and the clause of the query contains a second
  // statement.
  const std::tuple<const char16_t*, Variant, const char16_t*> cases[] = {
      {u"FeatureClass", Variant(), u"FeatureClass"},
      {u"FeatureClass", Variant(MakeMemoryTable(MakeFields({{.name = u"Class"}}))->Identity()), u"FeatureClass"},
      {u"ClassIndexField", u"None", u"ClassIndexField"},
      {u"ClassIndexField", u"Name", u"ClassIndexField: Field type must be numeric."},
      {u"QueryFilter", u"1 = 1; DROP TABLE Features", u"QueryFilter"},
      {u"Raster", Variant(), u"Raster:"},
  };
  for (const auto& [name, value, message] : cases) {
    ComPtr<BasicRasterDataset> dataset;
    // Otherwise the text of the case before could satisfy the search below.
    ClearErrors();
    EXPECT_TRUE(Failed(Bind(function, Arguments({{left, 1.0}}, {{name, value}}), dataset)));
    EXPECT_NE(ErrorText().find(message), String::npos) << ToUtf8(ErrorText());
  }
}

TEST(RasterizeTest, TakesItsCellsFromARasterOrAnInfo) {
  const auto likeRaster = Apply(function, Arguments({{left, 1.0}}));
  // The defining raster has two bands of bytes, but gives the output just its cells.
  EXPECT_EQ(likeRaster->BandCount(), 1);
  EXPECT_EQ(likeRaster->view.pixelType, rstS32);
  EXPECT_EQ(To<String>(likeRaster->Property(c_name_DataType)), u"Thematic");

  // The info has a cell size of 2 × 1 and no extent, so the extent comes from the features: (0, 0)
  // to (4, 3), which makes 2 columns and 3 rows.
  const auto info = Create<IRasterInfo3>(CLSID_RasterInfo);
  info->put_CellSize(Make<Pnt>(2, 1));
  // Table and ValueField are accepted in place of FeatureClass and ClassIndexField.
  const auto arguments =
      CreateArguments(function, {{u"Table", Features({{left, 6.0}, {middle, 7.0}})}, {u"ValueField", u"Class"}});
  const auto typed = arguments.Query<IRasterizeFeatureClassFunctionArguments3>();
  ComPtr<IUnknown> cells;
  // The property takes an info as well as a raster, and files it under the name RasterInfo.
  ASSERT_EQ(typed->put_Raster(info), S_OK);
  EXPECT_EQ(typed->get_Raster(&cells), S_OK);
  EXPECT_TRUE(arguments.Query<BasicFunctionArguments>()->Has(u"RasterInfo"));

  const auto rasterizer = CreateFunction(function);
  ComPtr<ITable> table;
  ComPtr<BasicRasterDataset> dataset;
  // The table is known after binding, so the same call has to succeed once the dataset is made.
  EXPECT_EQ(rasterizer.Query<IRasterizingRasterFunction>()->get_SourceTable(&table), E_PENDING);
  ASSERT_EQ(MakeFunctionDataset(rasterizer, arguments, dataset), S_OK);
  EXPECT_EQ(rasterizer.Query<IRasterizingRasterFunction>()->get_SourceTable(&table), S_OK);
  // Here the type is a double although 6 and 7 are whole, unlike the raster above.
  EXPECT_EQ(dataset->About().pixelType, rstF64);
  // The centre of the middle row's first cell is (1, 1.5), on the edge of the second polygon, and
  // it gets 7.
  ExpectValues(Read(dataset->FullRaster()), {6, hole, 7, 7, 6, hole});
  const auto far = PixelBlock::Create(2, 2, 1, rstF64);
  // Column 50 is far beyond the two columns of the dataset. Such a read is no error, but it must
  // mark each pixel as invalid.
  EXPECT_EQ(rasterizer->Read(Make<Pnt>(50, 0), dataset->FullRaster(), far), S_FALSE);
  EXPECT_FALSE(far->Mask(0).AnyValid());
}

}  // namespace
}  // namespace tovi::test
