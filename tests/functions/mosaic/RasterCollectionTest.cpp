/*
 * Tests how a collection of rasters, given as a table of items or as a cube, is filtered, changed
 * item by item, joined into slices and processed at the end. A small table and a few JSON
 * templates serve many of the cases: settings are merged with the table, the function is bound,
 * and single slices of the result are compared cell by cell with values worked out by hand.
 * Refusals are checked by error code and by message. The last tests turn to the arguments object,
 * to storing the function in streams and JSON, and to the catalog interface behind a mosaic.
 */
#include "functions/collections/RasterCollectionFunctionArguments.h"
#include "platform/host/documents/Json.h"
#include "platform/host/gdal/OpenedFileLog.h"
#include "platform/toolkit/arguments/AggregationFunction.h"
#include "platform/toolkit/arguments/Template.h"
#include "platform/toolkit/catalogs/ImageCatalog.h"
#include "tests/Cubes.h"
#include "tests/Folders.h"
#include "tests/Images.h"
#include "tests/functions/display/OneRow.h"
#include "tests/functions/mosaic/Catalogs.h"

namespace tovi::test {
namespace rasterCollection {

// Three items at the same place, with identifiers 1 to 3.
ComPtr<BasicTable> ThreeItems() {
  // The values are chosen so that the items can be told apart: item 1 has a hole in its third
  // cell, items 1 and 3 share the sensor, and items 2 and 3 share the time. A change here alters
  // the expected numbers of many tests below.
  const auto item = [](const Values& values, const char16_t* sensor, double time) {
    return CatalogItem{MakeRaster({.columns = 3, .rows = 2, .type = rstS16, .bands = {values}}),
                       {{u"Sensor", Variant(sensor)}, {u"StdTime", time}}};
  };
  // The position in this list gives the identifier, which the tests with OBJECTID and GetItemIDs
  // rely on.
  return MakeCatalog(
      {item({1, 2, hole, 4, 5, 6}, u"b", 10), item({3, 5, 7, 3, 5, 7}, u"a", 20), item({5, 9, 9, 0, 0, 0}, u"b", 20)});
}

// In these templates, "$$" stands for the input, "@0" for the current slice, and "@-1" for the previous one. Operation
// 1 adds, 2 subtracts; MosaicType 4 is the maximum.
constexpr const char16_t* plusTen =
    uR"({"rasterFunction":"Arithmetic","rasterFunctionArguments":{"Raster":"$$","Raster2":10,"Operation":1}})";
// Gives the change from the previous slice to the current one, for example 5 - 1 = 4 for the
// values 1 and 5.
constexpr const char16_t* sinceBefore =
    uR"({"rasterFunction":"Arithmetic","rasterFunctionArguments":{"Raster":"$$","Raster2":"@-1","Operation":2}})";
// Both operands are the same slice here, so a correct result is exactly double the input. A wrong
// choice of "@0" shows up as another sum.
constexpr const char16_t* twice =
    uR"({"rasterFunction":"Arithmetic","rasterFunctionArguments":{"Raster":"$$","Raster2":"@0","Operation":1}})";
// The whole input is the list of rasters, so this template can combine any number of slices. That
// makes it suitable as an aggregation.
constexpr const char16_t* largest =
    uR"({"rasterFunction":"MosaicRasters","rasterFunctionArguments":{"Rasters":"$$","MosaicType":4}})";
// Names its two rasters one by one, so it yields one result for each slice and serves as an item
// function, not as an aggregation.
constexpr const char16_t* largestOfTwo =
    uR"({"rasterFunction":"MosaicRasters","rasterFunctionArguments":{"Rasters":["$$","@-1"],"MosaicType":4}})";

// Selects the slice through the view of a copy, so the given raster keeps its own view and several
// slices of it can be read in turn. The range starts and ends at the same value, which asks for
// that value alone.
ComPtr<Raster> SliceOf(const ComPtr<Raster>& raster, const char16_t* dimension, double value) {
  const ComPtr<Raster> slice = raster->Copy();
  slice->view.slices = {.entries = {{.variable = {}, .dimension = dimension, .values = {{value, value}}}}};
  return slice;
}

// Expects Bind to fail with the given code and a message that contains the words in any case.
// Errors are cleared first, since text left by an earlier failure could otherwise satisfy the
// search.
void ExpectRefusal(const Named& values, HRESULT code, TextView words) {
  ComPtr<BasicRasterDataset> dataset;
  ClearErrors();
  EXPECT_EQ(Bind("RasterCollectionFunction", values, dataset), code);
  EXPECT_GE(FindNoCase(ErrorText(), words), 0) << ToUtf8(ErrorText());
}

// Adds a fresh table to a copy of the settings, so a clause or function used in one case cannot
// affect the table of another. The settings must not contain a RasterCollection themselves.
Named Collection(const Named& settings) {
  Named arguments = settings;
  arguments.emplace_back(u"RasterCollection", ValueOf(ThreeItems()));
  return arguments;
}

TEST(RasterCollectionTest, MapsAggregatesAndProcesses) {
  // The expected values are the six cells of the result, row by row, three to a row.
  struct Case {
    Named settings;
    Values expected;
  };
  // Without functions the first item with a value wins: the third cell of item 1 is a hole, so the
  // 7 of item 2 shows. In the last case the order of the functions can be followed in the first
  // cell: the items become 11, 13 and 15, the largest is 15, and the final function makes it 25.
  const Case cases[] = {
      {{}, {1, 2, 7, 4, 5, 6}},
      {{{u"WhereClause", u"Sensor = 'a'"}}, {3, 5, 7, 3, 5, 7}},
      {{{u"ProcessingFunction", plusTen}}, {11, 12, 17, 14, 15, 16}},
      // By default, all images are joined, also those of the same time.
      {{{u"AggregationFunction", largest}}, {5, 9, 9, 4, 5, 7}},
      {{{u"AggregationFunction", largest}, {u"WhereClause", u"StdTime > 10"}}, {5, 9, 9, 3, 5, 7}},
      {{{u"ItemFunction", plusTen}, {u"AggregationFunction", largest}, {u"ProcessingFunction", plusTen}},
       {25, 29, 29, 24, 25, 27}},
  };
  // The settings are bound from the start for each case, and the result is also tested for
  // consistent reads before its values are compared.
  for (const Case& each : cases) {
    const ComPtr<Raster> result = Apply("RasterCollectionFunction", Collection(each.settings));
    ExpectConsistentReads(result);
    ExpectValues(Read(result), each.expected);
  }
}

TEST(RasterCollectionTest, SlicesAreMosaicsOfTheirItems) {
  // The three items have two distinct times, so there are two slices. At time 20 items 2 and 3
  // overlap, and item 2 hides item 3 because it comes first and has no holes.
  const ComPtr<Raster> raster = Apply("RasterCollectionFunction", Collection({{u"IsMultidimensional", true}}));
  EXPECT_EQ(raster->SliceCount(), 2);
  EXPECT_EQ(raster->Slices()->cube.variables[0].name, u"Items");  // like the table
  ExpectValues(Read(SliceOf(raster, u"StdTime", 10)), {1, 2, hole, 4, 5, 6});
  ExpectValues(Read(SliceOf(raster, u"StdTime", 20)), {3, 5, 7, 3, 5, 7});
  // Naming the dimension gives the same two slices as asking for a multidimensional result.
  EXPECT_EQ(Apply("RasterCollectionFunction", Collection({{u"Dimensions", u"StdTime"}}))->SliceCount(), 2);
  // No item has the time 15, which lies between the two slices. The result is all holes: it is
  // neither interpolated nor taken from a neighbour.
  ExpectValues(Read(SliceOf(raster, u"StdTime", 15)), {hole, hole, hole, hole, hole, hole});

  // The first slice has no previous one, so it is compared with itself.
  const ComPtr<Raster> change = Apply("RasterCollectionFunction", Collection({{u"ItemFunction", sinceBefore}}));
  // The hole stays a hole, even when a slice is subtracted from itself.
  ExpectValues(Read(SliceOf(change, u"StdTime", 10)), {0, 0, hole, 0, 0, 0});
  // Worked cell by cell, item 2 minus item 1 is 3 - 1 = 2, 5 - 2 = 3, a hole because item 1 has
  // none to subtract, 3 - 4 = -1, 5 - 5 = 0 and 7 - 6 = 1.
  ExpectValues(Read(SliceOf(change, u"StdTime", 20)), {2, 3, hole, -1, 0, 1});
  const ComPtr<Raster> joined = Apply("RasterCollectionFunction", Collection({{u"ItemFunction", largestOfTwo}}));
  // Unlike the subtraction, the maximum skips holes: the third cell is 7 although the previous
  // slice has no value there. The fourth cell is 4, which comes from the previous slice.
  ExpectValues(Read(SliceOf(joined, u"StdTime", 20)), {3, 5, 7, 4, 5, 7});
}

// Tiles of the same day form a single image, even if they overlap, but two images of the same place are separate. Date
// columns may have any name.
TEST(RasterCollectionTest, CountsEachImageOfADay) {
  // Each image is three cells wide with a single value. Images at left 0 and left 2 therefore
  // share one column, the third of the five that they cover together.
  const auto image = [](double left, double value, double day) {
    Variant date(day);
    // Marks the number as a date, since the Variant was made from a plain double.
    date.vt = VT_DATE;
    return CatalogItem{
        MakeRaster({.columns = 3, .rows = 1, .type = rstF32, .bands = {Values(3, value)}, .left = left, .top = 1}),
        {{u"AcqDate", date}}};
  };
  // Dates are counted in days, so adding 31 to the first of January gives the first of February.
  constexpr double january = 43831, february = january + 31;  // 2020
  // January holds three images: the tiles with 1 and 100 form the first, the 3 on the same day and
  // place is the second, and the 8 on a later day is the third. February holds only the 20.
  const Variant catalog =
      ValueOf(MakeCatalog({image(0, 1, january + 4), image(2, 100, january + 4), image(0, 3, january + 4),
                           image(0, 8, january + 20), image(0, 20, february + 3)}));
  // The settings are inserted as they are behind "Rasters", so they must be JSON members without
  // braces around them.
  const auto join = [](const char16_t* function, const char16_t* settings) {
    return FormatString(uR"({"rasterFunction": "%s", "rasterFunctionArguments": {"Rasters": "$$", %s}})", function,
                        settings);
  };
  // First and second are the results for January and February, each a row of five cells. In the
  // third column the 1 hides the 100 of its neighbour, so the sum is 1 + 3 + 8 = 12 and not 112.
  // The mean after adding ten is (11 + 13 + 18) / 3 = 14. In the last two columns only the tile
  // with 100 counts, and February has no image there.
  const struct {
    String aggregation;
    const char16_t* item;
    Values first, second;
  } cases[] = {
      {join(u"MosaicRasters", uR"("MosaicType": "Sum")"), nullptr, {12, 12, 12, 100, 100}, {20, 20, 20, hole, hole}},
      {join(u"MosaicRasters", uR"("MosaicType": "Mean")"), plusTen, {14, 14, 14, 110, 110}, {30, 30, 30, hole, hole}},
      // "@0" is each of the images, and "@-1" the first image of the previous day or, if there is none, of the same
      // day. So the first result is (1 - 1) + (3 - 1) + (8 - 1).
      {join(u"MosaicRasters", uR"("MosaicType": "Sum")"), twice, {24, 24, 24, 200, 200}, {40, 40, 40, hole, hole}},
      {join(u"MosaicRasters", uR"("MosaicType": "Sum")"), sinceBefore, {9, 9, 9, 0, 0}, {12, 12, 12, hole, hole}},
      {join(u"ArgStatistics", uR"("ArgStatisticsType": "ArgMinValue", "IgnoreNoData": true)"),
       nullptr,
       {january + 4, january + 4, january + 4, january + 4, january + 4},
       {february + 3, february + 3, february + 3, hole, hole}},
  };
  // The change for February is 20 - 8 = 12, as the image before it is the last one of January. The
  // previous image is thus found across the border between months.
  for (const auto& [aggregation, item, first, second] : cases) {
    SCOPED_TRACE(ToUtf8(aggregation));
    Named arguments{
        {u"RasterCollection", catalog},
        {u"AggregationDefinition", uR"({"dimension": "AcqDate", "intervalUnits": "months", "intervalValue": 1})"},
        {u"AggregationFunction", Variant(aggregation)}};
    // Cases without an item function leave the argument out altogether instead of passing a null
    // value.
    if (item) arguments.emplace_back(u"ItemFunction", item);
    const ComPtr<Raster> months = Apply("RasterCollectionFunction", arguments);
    // Stops here on a wrong count, because the two slices are accessed by index below.
    ASSERT_EQ(months->SliceCount(), 2);
    const std::vector<ComPtr<Raster>> slices = SlicesOf(months);
    ExpectValues(Read(slices[0]), first);
    ExpectValues(Read(slices[1]), second);
  }

  // Of two images of the same day and place, a series shows only one, and warns of it. Tiles are not such images, even
  // if their edges overlap.
  const Variant tiles = ValueOf(MakeCatalog({image(0, 1, january), image(2, 100, january), image(0, 8, february)}));
  // In the catalog, the image with 3 lies under the one with 1 on the same day, so one image is
  // hidden. The tiles at 0 and 2 overlap in a single column and give no warning.
  for (const auto& [images, count] : {std::pair(catalog, 1u), {tiles, 0u}}) {
    // The function is created and bound by hand, because the warnings are read from the function
    // object itself.
    const auto series = CreateFunction("RasterCollectionFunction");
    const Named arguments{{u"RasterCollection", images}, {u"Dimensions", u"AcqDate"}};
    ASSERT_EQ(series->Bind(CreateArguments("RasterCollectionFunction", arguments)), S_OK) << ToUtf8(ErrorText());
    const std::vector<String> warnings = series.Query<BasicFunction>()->Warnings();
    ASSERT_EQ(warnings.size(), count);
    if (count > 0) EXPECT_NE(warnings[0].find(u"1 images"), String::npos) << ToUtf8(warnings[0]);
  }
}

// A fixture of its own, as these tests write files to a folder.
class FilesOfACollection : public FolderTest {};

// Functions over a series read all of its files for each part of the map.
TEST_F(FilesOfACollection, AreOpenedOnce) {
  std::vector<CatalogItem> items;
  // Each file gets its day as first value, so a slice read from the wrong file is noticed. There
  // must be enough files that keeping all of them open is a real demand.
  for (int day = 0; day < 150; ++day) {
    const Picture image{.columns = 2, .rows = 1, .bands = {{1.0 * day, 1}}};
    const String path = Store(FormatString(u"%d.tif", day), image);
    items.push_back({MakeRaster(image), {{u"Raster", Variant(path)}, {u"StdTime", 1.0 * day}}});
  }
  const ComPtr<Raster> series = Apply(
      "RasterCollectionFunction", {{u"RasterCollection", ValueOf(MakeCatalog(items))}, {u"Dimensions", u"StdTime"}});
  // Reads every slice in order and counts along. The final comparison makes sure that there were
  // as many slices as items, as an empty series would otherwise pass.
  const auto readAll = [&] {
    double day = 0;
    for (const ComPtr<Raster>& slice : SlicesOf(series)) ExpectValues(Read(slice), {day++, 1});
    EXPECT_EQ(day, std::ssize(items));
  };
  // The first pass may open files as it likes. Its only purpose here is to have everything open
  // before the log starts.
  readAll();
  // The log must be created between the two passes, so that it sees only what the second one
  // opens.
  const OpenedFileLog log;
  readAll();
  EXPECT_TRUE(log.Datasets().empty()) << log.Datasets().size();
}

TEST(RasterCollectionTest, JoinsSlicesOfACubeByIntervals) {
  // The second cell is ten times the first, so both must come from the same day to match the
  // expected pairs.
  const auto day = [](double value) { return MakeRaster({.columns = 2, .rows = 1, .bands = {{value, 10 * value}}}); };
  Named arguments{
      {u"RasterCollection", ValueOf(MakeCube({day(1), day(2), day(4), day(9)}))},
      {u"AggregationDefinition", uR"({"dimension": "StdTime", "intervalUnits": "days", "intervalValue": 2})"},
      {u"AggregationFunction", largest}};
  ComPtr<Raster> raster = Apply("RasterCollectionFunction", arguments);
  // Four days in intervals of two give two slices, with the larger of 1 and 2 in the first and the
  // larger of 4 and 9 in the second. A slice is addressed by the start of its interval.
  EXPECT_EQ(raster->SliceCount(), 2);
  ExpectValues(Read(SliceOf(raster, u"StdTime", 1)), {2, 20});
  ExpectValues(Read(SliceOf(raster, u"StdTime", 3)), {9, 90});

  // The day before the first day of an interval belongs to another interval.
  arguments.emplace_back(u"ItemFunction", sinceBefore);
  // Item functions run before the slices are joined. The changes are 0 and 1 in the first
  // interval, so 1 remains, and 4 - 2 = 2 and 9 - 4 = 5 in the second, so 5 remains.
  raster = Apply("RasterCollectionFunction", arguments);
  ExpectValues(Read(SliceOf(raster, u"StdTime", 1)), {1, 10});
  ExpectValues(Read(SliceOf(raster, u"StdTime", 3)), {5, 50});
}

// Metadata that describe temperatures are kept for their means, but not for other results.
TEST(RasterCollectionTest, VariablesKeepOnlyMetadataThatStillApply) {
  const auto day = [](double value) {
    return MakeRaster({.columns = 1, .rows = 1, .type = rstF32, .bands = {{value}}});
  };
  // The three days are given explicitly, since the date of the hottest one is an expected value
  // below.
  CubeInfo kelvins{.variables = {{u"tas", {{u"StdTime", {{1, 1}, {2, 2}, {3, 3}}}}}}};
  kelvins.variables[0].properties.Put(u"Unit", Variant(u"K"));
  kelvins.variables[0].properties.Put(u"standard_name", Variant(u"air_temperature"));
  const Variant series = ValueOf(MakeCube({day(273.15), day(303.15), day(283.15)}, kelvins));
  // Two of the three days, 303.15 and 283.15, reach 280, so the result is a number of days and no
  // longer a temperature.
  const char16_t* const hotDays =
      uR"({"rasterFunction": "ArgStatistics", "rasterFunctionArguments":
           {"Rasters": "$$", "ArgStatisticsType": "RangeCount", "MinValue": 280}})";
  // The largest value lies at time 2, so the result is a time and takes the unit of the time
  // dimension.
  const char16_t* const hottestDay =
      uR"({"rasterFunction": "ArgStatistics", "rasterFunctionArguments":
           {"Rasters": "$$", "ArgStatisticsType": "ArgMaxValue"}})";
  // Subtracts 273.15, so the three days become 0, 30 and 10. The result is still a temperature,
  // but the old unit would be wrong for it.
  const char16_t* const inCelsius =
      uR"({"rasterFunction": "UnitConversion", "rasterFunctionArguments":
           {"Raster": "$$", "FromUnit": "Kelvin", "ToUnit": "Celsius"}})";
  // Here "@0" stands in place of the input. The first day is compared with itself and gives 0, the
  // others give 30 and 283.15 - 303.15 = -20.
  const char16_t* const sinceDayBefore =
      uR"({"rasterFunction": "Arithmetic", "rasterFunctionArguments":
           {"Raster": "@0", "Raster2": "@-1", "Operation": "Difference"}})";
  // An empty unit or name means that the property must be gone from the result, not merely
  // changed.
  const struct {
    const char* what;
    Named settings;
    Values expected;  // of all slices
    TextView unit, name;
  } cases[] = {
      {"the largest", {{u"AggregationFunction", largest}}, {303.15}, u"K", u"air_temperature"},
      {"a count", {{u"AggregationFunction", hotDays}}, {2}, u"", u""},
      {"a date", {{u"AggregationFunction", hottestDay}}, {2}, unitOfStdTime, u""},
      {"another unit at the end",
       {{u"AggregationFunction", largest}, {u"ProcessingFunction", inCelsius}},
       {30},
       u"degree_Celsius",
       u""},
      {"another unit of each", {{u"ProcessingFunction", inCelsius}}, {0, 30, 10}, u"Celsius", u""},
      {"a difference of slices", {{u"ItemFunction", sinceDayBefore}}, {0, 30, -20}, u"", u""},
  };
  for (const auto& [what, settings, expected, unit, name] : cases) {
    SCOPED_TRACE(what);
    Named arguments = settings;
    arguments.emplace_back(u"RasterCollection", series);
    const ComPtr<Raster> result = Apply("RasterCollectionFunction", arguments);
    // Must hold before the loop, which uses the position in the expected values as index into the
    // dimension.
    ASSERT_EQ(result->SliceCount(), std::ssize(expected));
    const CubeVariable& variable = result->Slices()->cube.variables[0];
    // The slices are looked up by the values of the resulting dimension, because a joined slice
    // need not have the time of the day that it came from. The tolerance allows for 32-bit floats,
    // which cannot hold 303.15 exactly.
    for (std::size_t i = 0; i < expected.size(); ++i)
      EXPECT_NEAR(Read(SliceOf(result, u"StdTime", variable.dimensions[0].values[i].start))[0].value(),
                  expected[i].value(), 1e-4);
    EXPECT_EQ(variable.properties.Text(u"Unit"), unit);
    EXPECT_EQ(variable.properties.Text(u"standard_name"), name);
  }
}

// The previous slice is the previous one in time, whatever the order of dimensions in the file.
TEST(RasterCollectionTest, ThePreviousSliceHasTheSameVariableAndMember) {
  // The steps have hours as their unit, while the dimension of members has none. Values 0 and 1 of
  // the latter number the members and do not form a series.
  CubeDimension step{u"step", {{3, 3}, {6, 6}}}, days{u"StdTime", {{1, 1}, {2, 2}}};
  step.properties.Put(u"Unit", Variant(u"hours"));
  const CubeDimension member{u"number", {{0, 0}, {1, 1}}}, depth{u"depth", {{5, 5}, {10, 10}}},
      one{u"height", {{2, 2}}};
  // In "members of steps" the order is step 3 with members 0 and 1, then step 6 with both, so the
  // previous slice is two places back: 5 - 1 = 4 and 9 - 2 = 7. In "variables", the first rain is
  // compared with itself and not with the last snow, giving 0 instead of 1 - 300.
  const struct {
    const char* what;
    CubeInfo cube;
    std::vector<double> values, sinceBefore;  // in slice order
    std::size_t warnings;
  } cases[] = {
      {"variables", {.variables = {{u"snow", {days}}, {u"rain", {days}}}}, {100, 300, 1, 4}, {0, 200, 0, 3}, 0},
      {"steps of members", {.variables = {{u"rain", {member, step}}}}, {1, 5, 2, 9}, {0, 4, 0, 7}, 0},
      {"members of steps", {.variables = {{u"rain", {step, member}}}}, {1, 2, 5, 9}, {0, 0, 4, 7}, 0},
      {"days of depths", {.variables = {{u"salt", {depth, days, one}}}}, {1, 5, 2, 9}, {0, 4, 0, 7}, 0},
      {"depths", {.variables = {{u"salt", {depth}}}}, {1, 5}, {0, 4}, 0},
      {"no series, so nothing before", {.variables = {{u"rain03", {one}}, {u"rain06", {one}}}}, {1, 5}, {0, 0}, 1},
  };
  for (const auto& [what, cube, values, expected, warnings] : cases) {
    SCOPED_TRACE(what);
    std::vector<ComPtr<Raster>> layers;
    for (const double value : values)
      layers.push_back(MakeRaster({.columns = 1, .rows = 1, .type = rstF32, .bands = {{value}}}));
    // Bound once by hand to count the warnings. Only the case without any series, where each slice
    // can be compared just with itself, must give one.
    const auto function = CreateFunction("RasterCollectionFunction");
    const Named arguments{{u"RasterCollection", ValueOf(MakeCube(layers, cube))}, {u"ItemFunction", sinceBefore}};
    ASSERT_EQ(function->Bind(CreateArguments("RasterCollectionFunction", arguments)), S_OK) << ToUtf8(ErrorText());
    EXPECT_EQ(function.Query<BasicFunction>()->Warnings().size(), warnings);
    const ComPtr<Raster> result = Apply("RasterCollectionFunction", arguments);
    // Lists the slices in the same order as the values and expected changes, so one index serves
    // for all of them.
    const std::vector<Slice> slices = MatchSlices(cube, {}).Slices();
    for (std::size_t i = 0; i < slices.size(); ++i) {
      // The view is changed in place here, as each slice is read before the next is selected.
      result->view.slices = cube.DefinitionOf(slices[i]);
      ExpectValues(Read(result), {expected[i]});
    }
  }
}

TEST(RasterCollectionTest, RefusesContradictingArguments) {
  const Variant series = ValueOf(MakeRandomCubeWithHoles(3));
  // A definition says which slices belong together, but without a function there is nothing to
  // join them with.
  ExpectRefusal({{u"RasterCollection", series}, {u"AggregationDefinition", uR"({"dimension": "StdTime"})"}},
                E_INVALIDARG, u"AggregationFunction: It is missing.");
  // "@-1" is the previous slice, but the aggregation combines several slices.
  const char16_t* const higher =
      uR"({"rasterFunction": "ArgStatistics", "rasterFunctionArguments":
                                      {"Rasters": ["@0", "@-1"]}})";
  ExpectRefusal({{u"RasterCollection", series}, {u"AggregationFunction", largest}, {u"ItemFunction", higher}},
                E_INVALIDARG, u"ItemFunction: ");
  // The maximum of 0 is a day number far before December 1999, so the range would be empty.
  ExpectRefusal({{u"RasterCollection", series},
                 {u"AggregationFunction", largest},
                 {u"AggregationDefinition",
                  uR"({"dimension": "StdTime", "intervalUnits": "months", "intervalValue": 3,
                                                 "minimum": "1999-12-01", "maximum": 0})"}},
                E_INVALIDARG, u"AggregationDefinition: The maximum ");
}

TEST(RasterCollectionTest, RefusesIntervalsOfNoKnownUnit) {
  const Named series{{u"RasterCollection", ValueOf(MakeCube({MakeRaster({.columns = 1, .rows = 1, .bands = {{1}}})}))},
                     {u"AggregationFunction", largest}};
  const TextView json = uR"({"dimension": "StdTime", "intervalUnits": "seasons", "intervalValue": 1})";
  ComPtr<IAggregationDefinition> read;
  // Reading the definition accepts the unknown unit. The refusal comes only when the function is
  // bound, where the message can name the argument.
  ASSERT_EQ(ToAggregationDefinition(json, read), S_OK);
  // The same definition is passed as text, as a JSON object and as a definition object, and each
  // must lead to the same message.
  for (const Variant& definition : {Variant(json), Variant(ParseJSONObject(json)), Variant(read)}) {
    Named values = series;
    values.emplace_back(u"AggregationDefinition", definition);
    ExpectRefusal(values, E_INVALIDARG, u"AggregationDefinition: \"seasons\" is no unit of time. There are");
  }
}

// Three images side by side, each with a single value, and cells of size 1 from (0, 0) on.
TEST(RasterCollectionTest, GeometriesSelectTheImagesThatTheyTouch) {
  const auto image = [](double left, double value) {
    return CatalogItem{
        MakeRaster({.columns = 2, .rows = 2, .type = rstS16, .bands = {Values(4, value)}, .left = left, .top = 2})};
  };
  // The images cover x from 0 to 2, 2 to 4 and 4 to 6, all with y from 0 to 2.
  const ComPtr<BasicTable> items = MakeCatalog({image(0, 1), image(2, 2), image(4, 3)});
  const auto read = [&](const ComPtr<IGeometry>& geometry) {
    return Read(
        Apply("RasterCollectionFunction", {{u"RasterCollection", ValueOf(items)}, {u"QueryGeometry", geometry}}));
  };
  const auto area = [](const WKSEnvelope& box) { return MakePolygon(box, nullptr); };
  const ComPtr<IGeometry> first = MakePoint(0.5, 0.5, nullptr), last = MakePoint(5.5, 0.5, nullptr);
  // A point selects the whole image around it, so all four cells appear, and the result covers
  // only that image.
  ExpectValues(read(last), {3, 3, 3, 3});
  // The image in the middle is not touched, so its cells are holes between the two that are.
  ExpectValues(read(MakeBag({{first, last}})), {1, 1, hole, hole, 3, 3, 1, 1, hole, hole, 3, 3});
  // The area covers only part of the second image, yet the image appears whole: in a bag that also
  // has a point, areas select but do not clip.
  ExpectValues(read(MakeBag({{first, area({2.5, 0.2, 3.5, 0.8})}})), {1, 1, 2, 2, 1, 1, 2, 2});
  // Areas also clip the images.
  ExpectValues(read(MakeBag({{area({0, 0, 1, 2}), area({3, 0, 4, 2})}})), {1, hole, hole, 2, 1, hole, hole, 2});
  // The cells are not moved, so the centre of the first one is outside.
  ExpectValues(read(area({1.6, 0, 4, 1.95})), {hole, 2, 2, hole, 2, 2});
}

TEST(RasterCollectionTest, SlicesCanBeGiven) {
  // Describes time 20 only, although the table also has an item at time 10.
  CubeInfo cube{.variables = {{.name = u"V", .dimensions = {{u"StdTime"}}}}};
  cube.variables[0].dimensions[0].PutValues({{20, 20}});
  const auto information = Make<MultidimensionalInfo>(cube);
  const ComPtr<Raster> raster =
      Apply("RasterCollectionFunction",
            Collection({{u"IsMultidimensional", true}, {u"MultidimensionalInfo", Variant(information->Identity())}}));
  // The given description takes precedence over the times in the table, which alone would give two
  // slices.
  EXPECT_EQ(raster->SliceCount(), 1);
  ExpectValues(Read(SliceOf(raster, u"StdTime", 20)), {3, 5, 7, 3, 5, 7});
}

// Hosts show what is known of a collection even if its data are missing.
TEST(RasterCollectionTest, TemplatesDescribeACollectionThatDoesNotOpen) {
  const auto function = CreateFunction("RasterCollectionFunction");
  // Binds the same function again for each case, so what an earlier template described must not
  // remain in the next one. Bind fails every time, but the raster information must still be
  // available.
  const auto expect = [&](const Named& templates, rstPixelType expectedType, std::int32_t expectedBands) {
    Named arguments = templates;
    arguments.emplace_back(u"RasterCollection", u"/no/such.tif");
    EXPECT_EQ(function->Bind(CreateArguments("RasterCollectionFunction", arguments)), E_FILE_NOT_FOUND);
    EXPECT_GE(FindNoCase(ErrorText(), u"such.tif"), 0);
    VARIANT_BOOL isValid = VARIANT_TRUE;
    function->get_Valid(&isValid);
    EXPECT_FALSE(isValid);
    ComPtr<IRasterInfo3> info;
    rstPixelType type{};
    std::int32_t bands = -1;
    ASSERT_EQ(function->get_RasterInfo(&info), S_OK);
    info->get_PixelType(&type);
    info->get_BandCount(&bands);
    EXPECT_EQ(type, expectedType);
    EXPECT_EQ(bands, expectedBands);
  };
  // Builds a template whose input is a tiny raster of its own, so its pixel type and number of
  // bands are known without the collection.
  const auto bound = [](rstPixelType type, const std::vector<Values>& bands) {
    const auto made = Create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
    const auto identity = CreateFunction("IdentityFunction");
    identity->put_PixelType(type);
    made->put_Function(identity);
    made->put_Arguments(ValueOf(MakeRaster({.columns = 1, .rows = 1, .type = type, .bands = bands})).punkVal);
    return Variant(made);
  };
  // With no template there is nothing to go by, so the type is unknown and there are no bands.
  expect({}, rstUnknown, 0);
  // With both templates given, the description follows the item function, 32-bit floats in three
  // bands, and not the processing function.
  expect({{u"ProcessingFunction", bound(rstU8, {{1}, {2}})}}, rstU8, 2);
  expect({{u"ProcessingFunction", bound(rstU8, {{1}, {2}})}, {u"ItemFunction", bound(rstF32, {{1}, {2}, {3}})}}, rstF32,
         3);
}

TEST(RasterCollectionTest, GroupsItemsByAField) {
  ComPtr<IRasterFunctionTemplate> aggregation;
  ASSERT_EQ(LoadRasterFunction(largest, aggregation), S_OK);
  // The group is set on the template itself, as the text of the template does not contain it.
  aggregation->put_Group(u"Sensor");
  const Named settings{{u"AggregationFunction", Variant(aggregation)}};
  const ComPtr<Raster> raster = Apply("RasterCollectionFunction", Collection(settings));
  EXPECT_EQ(raster->SliceCount(), 2);
  // Groups are numbered in the order of their labels, not of the items: "a" is 0 although the
  // first item has "b".
  ExpectValues(Read(SliceOf(raster, u"Sensor", 0)), {3, 5, 7, 3, 5, 7});
  // Combines items 1 and 3, for example 4 from item 1 and 0 from item 3 in the fourth cell.
  ExpectValues(Read(SliceOf(raster, u"Sensor", 1)), {5, 9, 9, 4, 5, 6});
  const CubeDimension& sensors = raster->Slices()->cube.variables[0].dimensions[0];
  const auto labels = ObjectOf<IStringArray>(sensors.properties.Get(u"Labels"));
  EXPECT_EQ(ElementsOf(labels), (std::vector<String>{u"a", u"b"}));
  // The label can be used in place of the number, so "b" is read as 1.
  DimensionValue group{};
  EXPECT_EQ(ParseDimensionValue(sensors, u"b", group), S_OK);
  EXPECT_EQ(group.start, 1);

  // "@0" works with groups because it needs no order among them. "@-1" is refused below, since a
  // sensor has no previous sensor.
  const ComPtr<Raster> doubled = Apply("RasterCollectionFunction", Collection({settings[0], {u"ItemFunction", twice}}));
  ExpectValues(Read(SliceOf(doubled, u"Sensor", 1)), {10, 18, 18, 8, 10, 12});
  ExpectRefusal(Collection({settings[0], {u"ItemFunction", sinceBefore}}), E_INVALIDARG, u"none before or after them");

  // The settings refer to this same template, so the new group takes effect without building them
  // again.
  aggregation->put_Group(u"Nothing");
  ExpectRefusal(Collection(settings), E_INVALIDARG, u"Invalid group field name");
}

// Each Bind applies the clause of the arguments anew, and does not change the catalog.
TEST(RasterCollectionTest, BindsAfresh) {
  // The collection is a mosaic that keeps its own catalog here, so a clause that leaked into it
  // would show in later reads.
  const ComPtr<Raster> mosaic = Apply("MosaicFunction", {{u"Catalog", ValueOf(ThreeItems())}});
  const auto function = CreateFunction("RasterCollectionFunction");
  // Binds with the clause and returns the first cell, which is 1, 3 or 5 depending on the item and
  // so tells which one was selected. The cast relies on the block being made with 16-bit signed
  // pixels.
  const auto bound = [&](const char16_t* clause) {
    const auto arguments = CreateArguments("RasterCollectionFunction",
                                           {{u"RasterCollection", ValueOf(mosaic)}, {u"WhereClause", Variant(clause)}});
    EXPECT_EQ(function->Bind(arguments), S_OK);
    const auto block = PixelBlock::Create(3, 2, 1, rstS16);
    EXPECT_EQ(function->Read(/*topLeft=*/Make<Pnt>(), /*output=*/nullptr, block), S_OK);
    return reinterpret_cast<const std::int16_t*>(block->Pixels(0))[0];
  };
  // The clauses exclude each other. If the second were added to the first instead of replacing it,
  // no item would remain.
  EXPECT_EQ(bound(u"OBJECTID = 3"), 5);
  EXPECT_EQ(bound(u"OBJECTID = 2"), 3);
  ExpectValues(Read(mosaic), {1, 2, 7, 4, 5, 6});
  std::int32_t count = -1;
  // Without dimensions or an aggregation the result is a plain image, for which the count is 0 and
  // not 1.
  EXPECT_EQ(function.Query<IRasterAggregationFunction>()->get_SliceCount(&count), S_OK);
  EXPECT_EQ(count, 0);
}

TEST(RasterCollectionTest, Refuses) {
  ExpectRefusal({{u"RasterCollection", u"/no/such.tif"}}, E_FILE_NOT_FOUND, u"such.tif");
  // A clause that matches nothing is an error when binding and does not give an empty raster.
  ExpectRefusal(Collection({{u"WhereClause", u"Sensor = 'z'"}}), E_FAIL, u"no item");
  ExpectRefusal(Collection({{u"Dimensions", u"Sensor"}}), E_INVALIDARG, u"no numbers or dates");
  ExpectRefusal(Collection({{u"Dimensions", u"StdTime,Sensor"}}), E_INVALIDARG, u"Sensor: The selected items have");
  ExpectRefusal(Collection({{u"Dimensions", u"Depth"}}), E_INVALIDARG, u"The table has no column Depth.");
  // An aggregation produces slices, so switching them off at the same time is a contradiction.
  ExpectRefusal(Collection({{u"AggregationFunction", largest}, {u"IsMultidimensional", false}}), E_INVALIDARG,
                u"no slices");
  ExpectRefusal(Collection({{u"ItemFunction", u"NoSuchFunction"}}), E_FAIL, u"ItemFunction");
}

TEST(RasterCollectionTest, ArgumentsComeInSeveralForms) {
  const auto arguments = CreateArguments("RasterCollectionFunction", {}).Query<IRasterCollectionFunctionArguments>();
  const ComPtr<IUnknown> other = MakePropertySet().Query<IUnknown>();
  const auto json = [](const char16_t* text) { return ParseJSONObject(text).Query<IUnknown>(); };
  ComPtr<IAggregationDefinition> definition;
  ComPtr<IRasterFunction> function;
  ComPtr<IGeometry> geometry;
  BString clause;
  // Arguments that were never set are reported by S_FALSE, which is still a success code. Callers
  // have to compare with S_OK to know that there is a value.
  EXPECT_EQ(arguments->get_AggregationDefinition(&definition), S_FALSE);
  EXPECT_EQ(arguments->get_QueryGeometry(&geometry), S_FALSE);
  EXPECT_EQ(arguments->get_ItemFunction(&function), S_FALSE);
  EXPECT_GE(arguments->get_WhereClause(&clause), 0);
  EXPECT_EQ(clause.Get(), nullptr);

  // The key is written with a capital here and in small letters elsewhere, and both are
  // understood.
  arguments->put_AggregationDefinition(json(uR"({"Dimension": "StdTime"})"));
  EXPECT_EQ(arguments->get_AggregationDefinition(&definition), S_OK);
  EXPECT_EQ(ValuesOf(definition).dimension, u"StdTime");
  // An object of an unrelated kind gives S_OK but no definition, so the pointer must be tested as
  // well as the code. The definition from the step before is cleared.
  arguments->put_AggregationDefinition(other);
  EXPECT_EQ(arguments->get_AggregationDefinition(&definition), S_OK);
  EXPECT_FALSE(definition);
  // A definition of type "All" counts as none at all, even if it names a dimension.
  arguments->put_AggregationDefinition(json(uR"({"definitionType": "All", "Dimension": "StdTime"})"));
  EXPECT_EQ(arguments->get_AggregationDefinition(&definition), S_FALSE);

  arguments->put_ItemFunction(other);
  EXPECT_EQ(arguments->get_ItemFunction(&function), S_OK);
  EXPECT_FALSE(function);

  // The kind of geometry is told from the keys of the JSON object, as it has no explicit type.
  const std::pair<const char16_t*, toviGeometryType> geometries[] = {
      {uR"({"rings": [[[0, 0], [0, 2], [2, 2], [0, 0]]]})", toviGeometryPolygon},
      {uR"({"xmin": 0, "ymin": 0, "xmax": 2, "ymax": 3})", toviGeometryEnvelope},
      {uR"({"geometries": [{"x": 1, "y": 2}, {"x": 1, "y": 3}]})", toviGeometryBag}};
  for (const auto& [text, expected] : geometries) {
    toviGeometryType type = toviGeometryNull;
    arguments->put_QueryGeometry(json(text));
    ASSERT_EQ(arguments->get_QueryGeometry(&geometry), S_OK) << ToUtf8(text);
    geometry->get_GeometryType(&type);
    EXPECT_EQ(type, expected) << ToUtf8(text);
  }
  // The geometry still holds the result of the loop above, so this also checks that a failing call
  // clears it.
  for (const ComPtr<IUnknown>& wrong : {other, json(uR"({"colour": 1})")}) {
    arguments->put_QueryGeometry(wrong);
    EXPECT_LT(arguments->get_QueryGeometry(&geometry), 0);
    EXPECT_FALSE(geometry);
  }
}

TEST(RasterCollectionTest, TemplatesPersist) {
  const auto function = CreateFunction("RasterCollectionFunction").Query<IRasterCollectionFunction>();
  ComPtr<IRasterFunctionTemplate> item;
  ASSERT_EQ(LoadRasterFunction(plusTen, item), S_OK);
  function->put_ItemFunction(item.Query<IRasterFunction>());
  function->put_Definition(u"Sensor = 'a'");
  function->put_MosaicOperation(Variant(4));
  // The function is written to a stream and read back before it was ever bound, so only its stored
  // settings can be in the copy.
  ComPtr<IUnknown> copy;
  ASSERT_EQ(CloneThroughStream(function.Query<IUnknown>(), copy), S_OK);
  const auto read = copy.Query<IRasterCollectionFunction>();
  ComPtr<IRasterFunction> found;
  BString clause;
  Variant operation;
  EXPECT_EQ(read->get_ItemFunction(&found), S_OK);
  // What was not set must be absent in the copy too, and not turn into an empty template.
  EXPECT_EQ(read->get_AggregationFunction(&found), S_FALSE);
  EXPECT_EQ(read->get_Definition(&clause), S_OK);
  EXPECT_EQ(clause.Text(), u"Sensor = 'a'");
  read->get_MosaicOperation(&operation);
  EXPECT_EQ(To<std::int32_t>(operation), 4);

  // The arguments hold nothing but the table. The clause and the item function therefore come from
  // the stored settings, and with a single item left the mosaic operation makes no difference.
  ASSERT_EQ(copy.Query<IRasterFunction>()->Bind(CreateArguments("RasterCollectionFunction", Collection({}))), S_OK);
  const auto block = PixelBlock::Create(3, 2, 1, rstS16);
  ASSERT_EQ(copy.Query<IRasterFunction>()->Read(/*topLeft=*/Make<Pnt>(), /*output=*/nullptr, block), S_OK);
  // The item with Sensor = 'a' has a 3 there, and its function adds 10.
  EXPECT_EQ(reinterpret_cast<const std::int16_t*>(block->Pixels(0))[0], 13);
}

TEST(RasterCollectionTest, JsonContainsTemplatesAsText) {
  // Reads the JSON into an existing function, so what happens to its earlier settings can be
  // observed.
  const auto read = [](const char16_t* text, const ComPtr<IUnknown>& function) {
    return function.Query<IJSONObjectSerialize>()->DeserializeJSONObject(nullptr,
                                                                         ParseJSONObject(text).Query<IJSONObjectEx>());
  };
  const ComPtr<IUnknown> function = CreateFunction("RasterCollectionFunction").Query<IUnknown>();
  const auto collection = function.Query<IRasterCollectionFunction>();
  ComPtr<IRasterFunction> item;
  // The template is a JSON text inside a JSON string, hence the escaped quotes.
  EXPECT_EQ(read(uR"({"ItemFunction": "{\"rasterFunction\":\"Slope\"}", "Definition": "A = 1"})", function), S_OK);
  EXPECT_EQ(collection->get_ItemFunction(&item), S_OK);
  EXPECT_TRUE(item.Query<IRasterFunctionTemplate>());
  // A number is no template. The call fails and removes the earlier item function, while the
  // definition, which this JSON does not mention, stays as it was.
  EXPECT_EQ(read(uR"({"ItemFunction": 5})", function), E_INVALIDARG);
  EXPECT_EQ(collection->get_ItemFunction(&item), S_FALSE);
  BString clause;
  collection->get_Definition(&clause);
  EXPECT_EQ(clause.Text(), u"A = 1");
}

// Properties that a catalog provides for its items.
TEST(ImageCatalogTest, AnswersForItsItems) {
  // The interface is obtained from the dataset behind the mosaic, not from the raster.
  const ComPtr<Raster> mosaic = Apply("MosaicFunction", {{u"Catalog", ValueOf(ThreeItems())}});
  const auto catalog = Query<IImageCatalog>(mosaic->view.Dataset()->Identity());
  ASSERT_TRUE(catalog);
  std::int32_t number = 0;
  EXPECT_EQ(catalog->get_CatalogType(&number), S_OK);
  EXPECT_EQ(number, 7);  // has a table of items
  const auto filter = MakeQueryFilter({.whereClause = u"Sensor = 'b'"});
  EXPECT_EQ(catalog->GetItemCount(filter, &number), S_OK);
  EXPECT_EQ(number, 2);
  ComPtr<ILongArray> identifiers;
  EXPECT_EQ(catalog->GetItemIDs(filter, &identifiers), S_OK);
  EXPECT_EQ(ElementsOf(identifiers), (std::vector<std::int32_t>{1, 3}));
  // Sorting is passed as options of the filter. In descending order of time, item 3 with 20 comes
  // before item 1 with 10.
  const ComPtr<IPropertySet> options = MakePropertySet();
  options->SetProperty(u"_order_by", Variant(u"StdTime"));
  options->SetProperty(u"_ascending", Variant(0));
  EXPECT_EQ(catalog->GetItemIDs(MakeQueryFilter({.whereClause = u"Sensor = 'b'", .options = options}), &identifiers),
            S_OK);
  EXPECT_EQ(ElementsOf(identifiers), (std::vector<std::int32_t>{3, 1}));
  ComPtr<IVariantArray> times;
  // Two items match the filter, with times 10 and 20, but the limit of one keeps just the first.
  EXPECT_EQ(catalog->GetFieldValues(filter, u"StdTime", /*maximum=*/1, &times), S_OK);
  ASSERT_EQ(ElementsOf(times).size(), 1u);
  EXPECT_EQ(To<double>(ElementsOf(times)[0]), 10);
  EXPECT_EQ(catalog->GetFieldValues(nullptr, u"Nothing", 0, &times), E_INVALIDARG);
  ComPtr<IPropertySet> properties;
  EXPECT_EQ(catalog->GetItemProperties(2, &properties), S_OK);
  EXPECT_EQ(To<String>(PropertyOf(properties, u"Sensor")), u"a");
  // Unlike the filters above, which apply to a single call, this clause changes the mosaic itself,
  // as the next read shows.
  EXPECT_EQ(catalog->put_WhereClause(u"Sensor = 'a'"), S_OK);
  ExpectValues(Read(mosaic), {3, 5, 7, 3, 5, 7});

  // Functions pass on the catalog of their input. Other datasets have none.
  const ComPtr<Raster> same = Apply("IdentityFunction", {{u"Raster", ValueOf(mosaic)}});
  const auto passed = Query<IImageCatalog>(same->view.Dataset()->Identity());
  ASSERT_TRUE(passed);
  // Replaces the clause for sensor "a". Of the items at time 20, the filter for sensor "b" leaves
  // item 3, so the count is 1. Had the old clause remained, it would be 0.
  EXPECT_EQ(passed->put_WhereClause(u"StdTime = 20"), S_OK);
  EXPECT_EQ(passed->GetItemCount(filter, &number), S_OK);
  EXPECT_EQ(number, 1);
  // The slices are those of the items.
  EXPECT_TRUE(mosaic.Query<IRasterCollectionMarker>());
  ASSERT_TRUE(same->Slices());
  EXPECT_EQ(same->Slices()->cube.variables[0].dimensions[0].name, u"StdTime");
  const ComPtr<Raster> plain = Apply("IdentityFunction", {{u"Raster", ValueOf(MakeRandomRasterWithHoles())}});
  EXPECT_FALSE(plain.Query<IRasterCollectionMarker>());
  EXPECT_FALSE(Query<IImageCatalog>(plain->view.Dataset()->Identity()));
}

}  // namespace rasterCollection
}  // namespace tovi::test
