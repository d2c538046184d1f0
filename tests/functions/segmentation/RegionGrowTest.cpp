/*
 * Grows regions of similar pixels from seed points in small rasters and compares the painted
 * pixels with values worked out by hand. Most tests describe seeds as structs, which become an
 * in-memory point table, then function arguments, then an output raster whose reads are also
 * checked for consistency. The later tests fill an arguments object from JSON or a file instead,
 * and run it on one fixed row of four pixels. That object keeps its state between calls, so the
 * order of steps within those tests matters.
 */
#include <algorithm>
#include <cmath>

#include "functions/segmentation/RegionGrowFunctionArguments.h"
#include "platform/host/tables/MemoryTable.h"
#include "tests/Folders.h"
#include "tests/functions/display/OneRow.h"

namespace tovi::test {
namespace regionGrow {

constexpr const char* name = "RegionGrowFunction";

// A seed at the centre of a cell of MakeRaster. The fill value replaces the pixels of the region. -1, or none, is the
// value of the seed's pixel.
struct Seed {
  // The radius is in map units, which equal cells in rasters with the default cell size. A pixel
  // joins if it differs from the seed's pixel by less than the threshold.
  double column, row, radius, threshold;
  Variant fillValue = {};
  Variant isActive = {};
};

// `type` is only the geometry type that the table declares. The rows hold points whatever it says,
// so another type is useful just for testing the refusal.
Variant Seeds(const std::vector<Seed>& seeds, toviGeometryType type = toviGeometryPoint) {
  RowMap rows;
  // Object IDs count up from 1 in the order of `seeds`, which matters where regions overlap. The
  // values of a row must be in the order of the fields below, and the empty first one stands in
  // the place of the ID. Rows of the raster go down from y = 0, so row 0 has its centre at y =
  // -0.5.
  for (const auto& [column, row, radius, threshold, fillValue, isActive] : seeds)
    rows.emplace(rows.size() + 1,
                 std::make_shared<const RowValues>(
                     RowValues{{}, radius, threshold, fillValue, isActive, MakePoint(column + 0.5, -row - 0.5)}));
  const auto fields = MakeFields({{.name = u"ID", .type = toviFieldOID},
                                  {.name = u"Radius", .type = toviFieldDouble},
                                  {.name = u"Threshold", .type = toviFieldDouble},
                                  {.name = u"Fill", .type = toviFieldDouble},
                                  {.name = u"IsActive", .type = toviFieldInteger},
                                  {.name = u"Shape", .type = toviFieldGeometry, .geometryType = type}});
  return Variant(MakeMemoryTable(fields, u"Seeds", std::move(rows))->Identity());
}

// The defaults go in front of `more`, so an argument that a caller repeats there comes later and
// replaces the default. The table's IsActive field is not passed by name; the function finds it
// without that.
Named With(const ComPtr<Raster>& input, const Variant& seeds, Named more = {}) {
  more.insert(more.begin(), {{u"Raster", ValueOf(input)},
                             {u"PointFeatureClass", seeds},
                             {u"MaxGrowthRadiusField", u"Radius"},
                             {u"SimilarityThresholdField", u"Threshold"},
                             {u"FillValueField", u"Fill"}});
  return more;
}

// The extra check runs for each raster grown here, so these tests also cover reads in parts, where
// a region may cross the border of a block.
ComPtr<Raster> Grow(const ComPtr<Raster>& input, const std::vector<Seed>& seeds, const Named& more = {}) {
  const auto grown = Apply(name, With(input, Seeds(seeds), more));
  ExpectConsistentReads(grown);
  return grown;
}

TEST(RegionGrowTest, StaysInsideTheRadius) {
  // The seed has at least five pixels on each side, so the edge of the raster cuts off nothing up
  // to the radius 5. The values are equal, which leaves the radius as the only limit.
  const auto flat = MakeRaster({.columns = 13, .rows = 12, .type = rstU8, .bands = {Values(13 * 12, 7)}});
  for (const auto& [radius, pixels] :
       {std::pair{0.4, 0}, {0.5, 1}, {1.0, 1}, {2.0, 9}, {3.0, 25}, {4.0, 49}, {5.0, 77}}) {
    // Half a cell is the smallest radius that takes the seed's own pixel. The counts are not those
    // of pixel centres within the radius: 13 centres are at most 2 away from the seed, but the
    // radius 2 gives 9 pixels.
    const Values grown = Read(Grow(flat, {{6, 5, radius, 1, 1}}, {{u"NoDataValue", 0}}));
    EXPECT_EQ(std::ranges::count(grown, 1.0), pixels) << radius;
    EXPECT_EQ(std::count(grown.begin(), grown.end(), hole), 13 * 12 - pixels) << radius;
  }
}

TEST(RegionGrowTest, TakesConnectedPixelsThatAreLikeTheSeed) {
  // Pixels are compared with the seed, not with their neighbour: 13 is only 1 above the 12 beside
  // it, and still ends the region that began at 10. A threshold of 0 still fills the seed's own
  // pixel, as the 2 in the last case shows.
  const auto input = MakeRaster({.columns = 6,
                                 .rows = 3,
                                 .type = rstS16,
                                 .bands = {{10, 11, 12, 13, 12, 50,  //
                                            99, 99, 99, 99, 99, 10,  //
                                            10, hole, 10, 99, 10, 99}}});
  // 13 differs from 10 by the threshold, so the region ends there, although the next pixel is 12.
  ExpectValues(Read(Grow(input, {{0, 0, 9, 3, 1}})), {1, 1, 1, 13, 12, 50,  //
                                                      99, 99, 99, 99, 99, 10, 10, hole, 10, 99, 10, 99});
  // Pixels that touch at a corner are connected. Invalid pixels separate regions.
  ExpectValues(Read(Grow(input, {{5, 1, 9, 3, 1}, {0, 2, 9, 3, 2}})),
               {10, 11, 12, 13, 1, 50, 99, 99, 99, 99, 99, 1, 2, hole, 10, 99, 1, 99});
  // Regions do not grow from an invalid pixel, or without a threshold.
  ExpectValues(Read(Grow(input, {{1, 2, 9, 99, 1}, {0, 0, 9, 0, 2}})),
               {2, 11, 12, 13, 12, 50, 99, 99, 99, 99, 99, 10, 10, hole, 10, 99, 10, 99});
}

// From the corner, the region must follow one diagonal to the centre and then turn into both arms
// of the other one, so growth has to go up as well as down. The radius of 2200 exceeds the
// diagonal of about 1556 cells.
TEST(RegionGrowTest, GrowsAlongBothDiagonals) {
  constexpr std::int32_t side = 1100;
  Values cross(side * side, 0);
  for (std::int32_t i = 0; i < side; ++i) cross[i * side + i] = cross[i * side + side - 1 - i] = 7;
  const auto input = MakeRaster({.columns = side, .rows = side, .type = rstU8, .bands = {cross}});
  const Values grown = Read(Grow(input, {{0, 0, 2 * side, 1, 9}}));
  // The side is even, so the diagonals share no pixel, and the cross has exactly 2 * 1100 of them.
  // They meet in the 2 × 2 pixels at the centre.
  EXPECT_EQ(std::ranges::count(grown, 9.0), 2 * side);
  EXPECT_EQ(std::ranges::count(grown, 0.0), side * side - 2 * side);
}

// In the colour space of the three bands, the pixels are 3, 5 and 0.5 away from the seed. 5 is the threshold, at which
// the region ends, so the last pixel is not connected.
TEST(RegionGrowTest, ComparesTheColoursOfAllBands) {
  // The third pixel differs by 3 and 4 in two bands, so its distance is sqrt(9 + 16) = 5. Compared
  // band by band, it would be below the threshold and let the region through to the last pixel.
  const auto input =
      MakeRaster({.columns = 4, .rows = 1, .type = rstF32, .bands = {{0, 3, 3, 0}, {0, 0, 4, 0}, {0, 0, 0, 0.5}}});
  const auto grown = Grow(input, {{0, 0, 9, 5, 8}}, {{u"NoDataValue", 0}});
  // The one fill value is written to the three bands, and pixels outside the region become invalid
  // in each of them.
  for (std::int32_t band = 0; band < 3; ++band) ExpectValues(Read(grown, band), {8, 8, hole, hole});
}

TEST(RegionGrowTest, TheLastSeedWinsWhereRegionsOverlap) {
  const auto input = MakeRaster({.columns = 6, .rows = 1, .type = rstU8, .bands = {{1, 2, 3, 4, 5, 6}}});
  // The first region keeps the value of its seed, although the second region covers the seed.
  ExpectValues(Read(Grow(input, {{2, 0, 3, 9, -1}, {1, 0, 2, 9, 9}})), {9, 9, 9, 3, 3, 6});
  // The second seed lies on a pixel that the first region has filled with 9, but its fill value is
  // the 3 of the input. Seeds thus read the original pixels, not those already painted.
  ExpectValues(Read(Grow(input, {{1, 0, 2, 9, 9}, {2, 0, 3, 9}})), {3, 3, 3, 3, 3, 6});
}

TEST(RegionGrowTest, ConvertsFillValuesToThePixelType) {
  const auto bytes = MakeRaster({.columns = 2, .rows = 1, .type = rstU8, .bands = {{1, 2}}});
  // With a threshold of 0, each seed fills one pixel. In a byte, 300 wraps around to 300 - 256 =
  // 44 instead of being clamped to 255, and 2.9 loses its fraction.
  const std::vector<Seed> seeds{{0, 0, 1, 0, 300}, {1, 0, 1, 0, 2.9}};
  ExpectValues(Read(Grow(bytes, seeds)), {44, 2});
  const Named arguments = With(bytes, Seeds(seeds));
  EXPECT_NE(one_row::WarningsOf(name, arguments).find("above 255 do not fit"), std::string::npos);
  // The warning depends on the output type, not on that of the input: 300 fits rstS16.
  EXPECT_EQ(one_row::WarningsOf(name, arguments, rstS16), "");
  const auto asked = CreateFunction(name);
  // The type must be set before the function is bound to its arguments, as binding decides how
  // fill values are converted.
  asked->put_PixelType(rstS16);
  ExpectValues(Read(one_row::Output(asked, CreateArguments(name, arguments))), {300, 2});
}

// With two bands, pixels outside the regions get the NoData value, but stay valid.
TEST(RegionGrowTest, NoDataNeedsOneOrThreeBands) {
  for (const std::int32_t bands : {1, 2, 3}) {
    const auto input =
        MakeRaster({.columns = 2, .rows = 1, .type = rstU8, .bands = std::vector<Values>(bands, {5, 90})});
    // The seed has no fill value, so its pixel keeps the 5. 90 is outside the region: it turns
    // into a hole with one or three bands, and into the number 7 with two.
    const Values expected = bands == 2 ? Values{5, 7} : Values{5, hole};
    ExpectValues(Read(Grow(input, {{0, 0, 3, 1}}, {{u"NoDataValue", 7}}), bands - 1), expected);
  }
}

TEST(RegionGrowTest, OnlyActiveSeedsGrow) {
  const auto input = MakeRaster({.columns = 3, .rows = 1, .type = rstU8, .bands = {{1, 5, 9}}});
  const Named noData = {{u"NoDataValue", 0}};
  // Only 0 makes a seed inactive. A missing value and numbers other than 1, such as 7, leave it
  // active.
  ExpectValues(Read(Grow(input, {{0, 0, 1, 1, 2, 0}, {1, 0, 1, 1, 2}, {2, 0, 1, 1, 2, 7}}, noData)), {hole, 2, 2});
  // Without active seeds, the input is returned unchanged. Seeds outside the raster are ignored.
  ExpectValues(Read(Grow(input, {{0, 0, 1, 1, 2, 0}, {3, 0, 9, 9, 2}}, noData)), {1, 5, 9});
}

// The same part of the map is filled, whatever cells and units the caller uses.
TEST(RegionGrowTest, GrowsOnTheReadersGrid) {
  constexpr std::int32_t side = 60;
  const auto input = MakeRaster({.columns = side,
                                 .rows = side,
                                 .type = rstU8,
                                 .bands = {Values(side * side, 7)},
                                 .left = 500'000,
                                 .top = 5'000'000,
                                 .cellSize = 20,
                                 .reference = "EPSG:32633"});
  // The raster is 1200 m wide, and the seed is 605 m from its left and top edges. The extra 5 m
  // keep it off the centre, where cells meet in the grids of 60 and 30 cells.
  const auto seeds = ParseJSONObject(
      uR"({"features": [{"attributes": {"Radius": 300, "Threshold": 1, "Fill": 1},
                         "geometry": {"x": 500605, "y": 4999395}}]})");
  const auto grown =
      Apply(name, With(input, GetPlainValue(ArgumentKind::Table, Variant(seeds)), {{u"NoDataValue", 0}}));
  // A circle of 300 m covers about 0.196 of the square of 1200 m. Since the radius is in metres,
  // it must also hold for a reader whose cells are in degrees.
  const double share = std::acos(-1) * 300 * 300 / (1200 * 1200);
  for (const char* reference : {"EPSG:32633", "EPSG:4326"})
    for (const std::int32_t cells : {side, 3 * side / 4, side / 2}) {
      const auto view = grown->Copy();
      ASSERT_EQ(view->putref_SpatialReference(MakeSpatialReference(reference)), S_OK);
      view->view.grid.columns = view->view.grid.rows = cells;
      view->view.resampling = rstNearest;
      ExpectConsistentReads(view);
      const Values painted = Read(view);
      // Coarse cells follow a circle only roughly, hence the tolerance of 15 percent of the share.
      EXPECT_NEAR(static_cast<double>(std::ranges::count(painted, 1.0)) / (cells * cells), share, 0.15 * share)
          << reference << " " << cells;
    }
}

TEST(RegionGrowTest, ResamplingDoesNotAverageCounts) {
  const auto pixels = MakeRaster({.columns = 4, .rows = 1, .type = rstU8, .bands = {{9, 9, 9, 1}}});
  // The region sizes are 3, 3, 3 and 1, and the seed then turns the first into 7. Bilinear
  // resampling to 8 columns would give numbers between them, which are the sizes of no region.
  const auto counts = Apply("RegionPixelCountFunction", {{u"Raster", ValueOf(pixels)}, {u"MaxRegionSize", 9}});
  const auto view = Grow(counts, {{0, 0, 1, 1, 7}})->Copy();
  view->view.grid.columns = 8;
  view->view.resampling = rstBilinear;
  ExpectValues(Read(view), {7, 7, 3, 3, 3, 3, 1, 1});
}

TEST(RegionGrowTest, RefusesTablesWithoutSeeds) {
  struct Case {
    const char16_t* argument;
    Variant value;
    HRESULT result;
    const char* named;
  };
  const auto input = MakeRaster({.columns = 1, .rows = 1, .type = rstU8, .bands = {{1}}});
  // The argument of each case replaces the valid one from With. The first case succeeds, because
  // the field of fill values is optional; its empty name is found in whatever text there is.
  for (const auto& [argument, value, result, named] :
       {Case{u"FillValueField", Variant(), S_OK, ""},
        {u"PointFeatureClass", Variant(), E_INVALIDARG, "PointFeatureClass"},
        {u"PointFeatureClass", Variant(u"/no/such.gpkg"), E_INVALIDARG, "PointFeatureClass"},
        {u"PointFeatureClass", Seeds({}, toviGeometryPolygon), E_SHAPE_TYPE, "PointFeatureClass"},
        {u"MaxGrowthRadiusField", Variant(), E_INVALIDARG, "MaxGrowthRadiusField"},
        {u"SimilarityThresholdField", Variant(u"Similarity"), E_INVALIDARG, "SimilarityThresholdField"},
        {u"FillValueField", Variant(u"Colour"), E_INVALIDARG, "FillValueField"}}) {
    ComPtr<BasicRasterDataset> out;
    EXPECT_EQ(Bind(name, With(input, Seeds({{0, 0, 1, 1}}), {{argument, value}}), out), result) << named;
    EXPECT_NE(ToUtf8(ErrorText()).find(named), std::string::npos) << ToUtf8(ErrorText());
    // Without this, the message of one case could satisfy the check of the next.
    ClearErrors();
  }
}

TEST(RegionGrowTest, AMultipointIsNotASeed) {
  const auto input = MakeRaster({.columns = 1, .rows = 1, .type = rstU8, .bands = {{1}}});
  const auto json = ParseJSONObject(
      uR"({"features": [{"attributes": {"Radius": 3, "Threshold": 1, "Fill": 1}, "geometry": {"points": [[0.5, -0.5]]}}]})");
  const auto grown = Apply(name, With(input, GetPlainValue(ArgumentKind::Table, Variant(json))));
  const auto block = PixelBlock::Create(1, 1, 1, rstU8);
  // The geometry is noticed only when pixels are read. The second attempt must fail too, instead
  // of treating the seeds as already loaded and returning the input.
  for (int attempt = 0; attempt < 2; ++attempt) EXPECT_EQ(grown->Read(0, 0, *block), E_FAIL);
}

// ---- arguments

// Without a value for NoData, pixels outside the regions are not changed, although hosts get 0.
TEST(RegionGrowTest, TheNoDataValueIsUnsetByDefault) {
  // 9 is there to be overwritten: the getter stores 0 even when it reports S_FALSE.
  double number = 9;
  const auto arguments = CreateArguments(name, {}).Query<IBackgroundRegionGrowArguments>();
  EXPECT_EQ(arguments->get_NoDataValue(&number), S_FALSE);
  EXPECT_EQ(number, 0);
}

// Text that is not valid JSON gives E_UNEXPECTED, so a typing error in a test cannot pass for a
// refusal with E_INVALIDARG.
HRESULT FromJSON(const ComPtr<IRasterFunctionArguments>& arguments, const String& text) {
  const auto json = ParseJSONObject(text);
  return json ? arguments.Query<IRasterFunctionArguments2>()->FromJSON(json, /*mapper=*/nullptr) : E_UNEXPECTED;
}

// Puts its own raster into `arguments`, which keep it afterwards, and builds a new function on
// each call. With a threshold of 2, the row falls into the groups 1, 2 and 8, 9. If binding fails,
// the result is empty.
Values GrowBy(const ComPtr<IRasterFunctionArguments>& arguments) {
  const auto input = MakeRaster({.columns = 4, .rows = 1, .type = rstU8, .bands = {{1, 2, 8, 9}}});
  arguments->PutValue(u"Raster", ValueOf(input));
  ComPtr<BasicRasterDataset> dataset;
  EXPECT_EQ(MakeFunctionDataset(CreateFunction(name), arguments, dataset), S_OK) << ToUtf8(ErrorText());
  return dataset ? Read(dataset->FullRaster()) : Values();
}

TEST(RegionGrowTest, ReadsSeedsFromJSON) {
  const auto arguments = CreateArguments(name, {}), fromFullJSON = CreateArguments(name, {});
  // The first seed has no fill value, but a later one has.
  const String seeds =
      uR"({"SeedPoints": [
      {"geometry": {"x": 0.5, "y": -0.5}, "MaxGrowthRadius": 3, "SimilarityThreshold": 2},
      {"geometry": {"x": 3.5, "y": -0.5}, "MaxGrowthRadius": 3, "SimilarityThreshold": 2, "FillValue": 5}]})";
  EXPECT_EQ(FromJSON(arguments, seeds), S_OK);
  ExpectValues(GrowBy(arguments), {1, 1, 5, 5});
  EXPECT_EQ(
      fromFullJSON.Query<IJSONObjectSerialize>()->DeserializeJSONObject(/*options=*/nullptr, ParseJSONObject(seeds)),
      S_OK);
  ExpectValues(GrowBy(fromFullJSON), {1, 1, 5, 5});

  // The wrong inputs have no seeds, an empty list, a seed without geometry, and a second seed
  // without a threshold. One bad seed is enough to refuse the list.
  for (const char16_t* wrong :
       {u"{}", uR"({"SeedPoints": []})", uR"({"SeedPoints": [{"MaxGrowthRadius": 3, "SimilarityThreshold": 2}]})",
        uR"({"SeedPoints": [{"geometry": {"x": 0.5, "y": -0.5}, "MaxGrowthRadius": 3, "SimilarityThreshold": 2},
                            {"geometry": {"x": 0.5, "y": -0.5}, "MaxGrowthRadius": 3}]})"})
    EXPECT_EQ(FromJSON(arguments, wrong), E_INVALIDARG) << ToUtf8(wrong);
  // The refused texts have left the earlier seeds in place.
  ExpectValues(GrowBy(arguments), {1, 1, 5, 5});
}

TEST(RegionGrowTest, NamesOfFieldsRenameTheMembersOfSeeds) {
  const auto arguments = CreateArguments(name, {});
  const String names = uR"("MaxGrowthRadiusField": "R", "SimilarityThresholdField": "T", "FillValueField": "F")";
  const String seeds = uR"("SeedPoints": [{"geometry": {"x": 0.5, "y": -0.5}, "R": 3, "T": 2}])";
  EXPECT_EQ(FromJSON(arguments, u"{" + names + u"," + seeds + u"}"), S_OK);
  ExpectValues(GrowBy(arguments), {1, 1, 8, 9});
  // A table has priority over seeds.
  EXPECT_EQ(FromJSON(arguments, u"{" + seeds + uR"(, "PointFeatureClass": {"features": [
      {"attributes": {"R": 3, "T": 2, "F": 7}, "geometry": {"x": 3.5, "y": -0.5}}]}})"),
            S_OK);
  // The names R, T and F still apply, although only the first text gave them. The seed at x = 0.5
  // is ignored, so 1 and 2 stay unchanged.
  ExpectValues(GrowBy(arguments), {1, 2, 7, 7});
}

class SeedFiles : public FolderTest {};

// The document may be opened where the file does not exist.
TEST_F(SeedFiles, AreCopiedIntoDocuments) {
  const String path = PathOf(u"seeds.csv");
  ASSERT_EQ(WriteFile(path, std::string_view("x,y,R,T,F\n0.5,-0.5,3,2,6\n")), S_OK);
  const auto arguments = CreateArguments(name, {{u"PointFeatureClass", path},
                                                {u"MaxGrowthRadiusField", u"R"},
                                                {u"SimilarityThresholdField", u"T"},
                                                {u"FillValueField", u"F"}});
  ComPtr<IUnknown> copy;
  // The copy must be made while the file exists, since the rows are read from it and stored in the
  // stream. The copy then works after the file is deleted.
  ASSERT_EQ(CloneThroughStream(arguments.Query<IUnknown>(), copy), S_OK);
  ExpectValues(GrowBy(arguments), {6, 6, 8, 9});
  EXPECT_EQ(DeleteFile(path), S_OK);
  const auto read = copy.Query<IRasterFunctionArguments>();
  ExpectValues(GrowBy(read), {6, 6, 8, 9});
  // The rows belong to the table, and are removed with it.
  EXPECT_EQ(read->PutValue(u"pointfeatureclass", Variant()), S_OK);
  Variant rows;
  // The table was cleared under a name in lower case, so argument names do not depend on case.
  // S_FALSE means that no value is left.
  EXPECT_EQ(read->GetValue(u"AttributeTableAsRecordSet", &rows), S_FALSE);
}

}  // namespace regionGrow
}  // namespace tovi::test
