/*
 * Checks which pixels SelectionFunction keeps when it is given a list of values, a filter on the
 * raster's attribute table, or numbers of cells in another raster. The tests build tiny rasters,
 * apply the function by its name and compare the result, in which pixels that are not selected are
 * holes. The three ways give different results: listed values become 1, pixels of selected rows
 * keep their values, and cells of another raster give a new band of 1 and 2. WithTable supplies
 * the rasters that filters need.
 */
#include "platform/host/tables/MemoryTable.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

// The type of the list decides how pixels are compared: with integers the pixel is truncated
// first, with doubles it has to be equal. Tests therefore choose between these two helpers on
// purpose.
Variant Integers(std::vector<std::int32_t> values) { return MakeLongArray(values); }
Variant Doubles(std::vector<double> values) { return MakeDoubleArray(values); }

TEST(SelectionTest, SelectsListedValues) {
  // The same pixels are stored in each case's type before the selection. A listed value that the
  // type cannot hold, such as 2000000000 in 16 bits, matches nothing and is no error. A NaN
  // matches nothing either, neither in the list nor in the pixels, and does not disturb the other
  // values. A list may also be text, in any order, and is then compared like doubles: 5.9 is not
  // selected by "5 1".
  const Values pixels{0, 1, 5, 5.9, hole, 300, -1, NAN};
  struct Case {
    rstPixelType type;
    Variant values;
    Values expected;
  };
  const Case cases[] = {
      {rstF32, Doubles({1, 5}), {hole, 1, 1, hole, hole, hole, hole, hole}},
      {rstF32, Integers({1, 5}), {hole, 1, 1, 1, hole, hole, hole, hole}},  // fractions are truncated
      {rstF64, Doubles({5.9, 1e300}), {hole, hole, hole, 1, hole, hole, hole, hole}},
      {rstS16, Integers({-1, 2000000000}), {hole, hole, hole, hole, hole, hole, 1, hole}},
      {rstU16, Integers({300, 0}), {1, hole, hole, hole, hole, 1, 1, 1}},  // -1 and NaN are stored as 0
      {rstF32, u"5 1", {hole, 1, 1, hole, hole, hole, hole, hole}},
      {rstF32, Doubles({5, NAN, 1, NAN}), {hole, 1, 1, hole, hole, hole, hole, hole}},
  };
  for (const Case& c : cases) {
    const auto raster = MakeRaster({.columns = 8, .rows = 1, .type = c.type, .bands = {pixels}});
    ExpectValues(Read(Apply("SelectionFunction", {{u"Raster", ValueOf(raster)}, {u"UniqueValues", c.values}})),
                 c.expected);
  }
}

TEST(SelectionTest, AListOfIntegersInJSONAlsoSelectsFractions) {
  const auto raster = MakeRaster({.columns = 3, .rows = 1, .type = rstF32, .bands = {{5, 5.5, 6}}});
  // JSON has one kind of number, so the spelling decides: if all are written as integers, 5.5 is
  // truncated to 5 and selected. A single 5.0 makes the whole list one of doubles, and 5.5 no
  // longer matches.
  for (const auto& [values, expected] : {std::pair(u"[5, 1]", Values{1, 1, hole}), {u"[5.0, 1]", {1, hole, hole}}}) {
    const auto arguments = CreateArguments("SelectionFunction", {});
    const auto json = ParseJSONObject(FormatString(u"{\"UniqueValues\": %s}", values));
    ASSERT_EQ(arguments.Query<IRasterFunctionArguments2>()->FromJSON(json, /*mapper=*/nullptr), S_OK);
    // The JSON holds nothing but the list, so the raster is added before the function is bound.
    arguments->PutValue(u"Raster", ValueOf(raster));
    ComPtr<BasicRasterDataset> selected;
    ASSERT_EQ(MakeFunctionDataset(CreateFunction("SelectionFunction"), arguments, selected), S_OK);
    ExpectValues(Read(selected->FullRaster()), expected);
  }
}

// Selected values become 1. The other band of the pixel keeps its value.
TEST(SelectionTest, APixelIsSelectedByAnyBand) {
  // The pixels are (3, 7), (4, 3), (3, hole) and (5, 6). The third one is selected by its first
  // band, but its second band stays a hole. The last one has no 3 and is a hole in both bands.
  const auto raster = MakeRaster({.columns = 4, .rows = 1, .type = rstU8, .bands = {{3, 4, 3, 5}, {7, 3, hole, 6}}});
  const auto selected = Apply("SelectionFunction", {{u"Raster", ValueOf(raster)}, {u"UniqueValues", Integers({3})}});
  ExpectValues(Read(selected, 0), {1, 4, 1, hole});
  ExpectValues(Read(selected, 1), {7, 1, hole, hole});
}

TEST(SelectionTest, ReadsConsistently) {
  for (const std::int32_t bands : {1, 3})
    ExpectConsistentReads(Apply("SelectionFunction", {{u"Raster", ValueOf(MakeRandomRasterWithHoles(bands, rstU8))},
                                                      {u"UniqueValues", Integers({0, 3, 20, 21, 22, 57, 90})}}));
}

TEST(SelectionTest, AnInvalidPixelSelectsNothing) {
  // If the hole counted as 0, the first pixel would be selected and its second band would show 7.
  // The second pixel has a real 0, so its 5 is kept.
  const auto raster = MakeRaster({.columns = 2, .rows = 1, .type = rstU8, .bands = {{hole, 0}, {7, 5}}});
  const auto selected = Apply("SelectionFunction", {{u"Raster", ValueOf(raster)}, {u"UniqueValues", Integers({0})}});
  ExpectValues(Read(selected, 1), {hole, 5});
}

// Returns a raster with an attribute table, which the function Table adds.
Variant WithTable(toviFieldType type) {
  const auto table = MakeMemoryTable(
      MakeFields({{.name = u"OID", .type = toviFieldOID}, {.name = u"Value", .type = type}, {.name = u"Name"}}));
  // Column 0 is the OID, so the value and the name go to columns 1 and 2. The raster's last pixel,
  // 9, has no row here, and no filter can select it.
  for (const auto& [value, name] : {std::pair(3, u"ash"), {7, u"oak"}, {8, u"elm"}}) {
    ComPtr<IRow> row;
    table->CreateRow(&row);
    row->put_Value(1, Variant(value));
    row->put_Value(2, Variant(name));
    row->Store();
  }
  const auto raster = MakeRaster({.columns = 4, .rows = 1, .type = rstU8, .bands = {{3, 7, 8, 9}}});
  return ValueOf(
      Apply("TableFunction", {{u"Raster", ValueOf(raster)}, {u"AttributeTable", Variant(table->Identity())}}));
}

// Unlike listed values, pixels of selected rows keep their values.
TEST(SelectionTest, SelectsRowsOfTheAttributeTable) {
  // The letter occurs in ash and oak, which belong to 3 and 7, but not in elm.
  const auto filter = MakeQueryFilter({.whereClause = u"Name LIKE '%a%'"});
  // The pixels are bytes, and must find their rows whether the column Value holds integers or
  // doubles.
  for (const toviFieldType type : {toviFieldInteger, toviFieldDouble}) {
    const auto selected =
        Apply("SelectionFunction", {{u"Raster", WithTable(type)}, {u"QueryFilter", Variant(filter->Identity())}});
    ExpectValues(Read(selected), {3, 7, hole, hole});
  }
}

TEST(SelectionTest, RefusesMissingTablesAndColumns) {
  const auto raster = MakeRaster({.columns = 1, .rows = 1, .type = rstU8, .bands = {{3}}});
  // No table in these tests has a column Height. The first call fails earlier, because its raster
  // has no table at all, and the second one because the column is unknown. The last call has no
  // filter, but a list whose text is not a number.
  const auto filter = Variant(MakeQueryFilter({.whereClause = u"Height = 3"})->Identity());
  ComPtr<BasicRasterDataset> out;
  EXPECT_EQ(Bind("SelectionFunction", {{u"Raster", ValueOf(raster)}, {u"QueryFilter", filter}}, out), E_INVALIDARG);
  EXPECT_NE(ErrorText().find(u"no attribute table"), String::npos) << ToUtf8(ErrorText());
  EXPECT_EQ(Bind("SelectionFunction", {{u"Raster", WithTable(toviFieldInteger)}, {u"QueryFilter", filter}}, out),
            E_UNKNOWN_COLUMN);
  EXPECT_EQ(Bind("SelectionFunction", {{u"Raster", ValueOf(raster)}, {u"UniqueValues", u"none"}}, out), E_INVALIDARG);
}

TEST(SelectionTest, ShowsSelectedCellsOfAnotherRaster) {
  // The source has 10 x 10 cells of one unit, numbered from 1: 24 is the fourth cell of the third row, and 100 the
  // last.
  const auto source = MakeRaster({.columns = 10, .rows = 10, .type = rstU8, .bands = {Values(100, 0)}, .top = 10});
  const auto info = Create<IRasterInfo3>(CLSID_RasterInfo);
  ASSERT_EQ(info->InitFromRaster(static_cast<IRaster*>(source)), S_OK);
  // The output's cells are half as large, and extend beyond the source's edge.
  const auto raster = MakeRaster({.columns = 4,
                                  .rows = 2,
                                  .type = rstF32,
                                  .bands = {Values(8, 9), Values(8, 9)},
                                  .left = 2.5,
                                  .top = 8,
                                  .cellSize = 0.5});
  // Selected cells are 1, and cells in MaxValOIDs are 2.
  const auto shown = Apply("SelectionFunction", {{u"Raster", ValueOf(raster)},
                                                 {u"TableSourceRasterInfo", Variant(info)},
                                                 {u"UniqueValues", Integers({24, 25, 100})},
                                                 {u"MaxValOIDs", Integers({25})}});
  EXPECT_EQ(shown->BandCount(), 1);
  EXPECT_EQ(shown->view.pixelType, rstU8);
  ExpectConsistentReads(shown);
  // The columns have their centres at 2.75, 3.25, 3.75 and 4.25, which lie in the cells 23, 24, 24
  // and 25. Both rows lie in the source's third row, so they are equal. Cell 25 is in both lists,
  // and there the 2 prevails. The pixels' own value, 9, has no influence.
  ExpectValues(Read(shown), {hole, 1, 1, 2, hole, 1, 1, 2});
}

TEST(SelectionTest, FindsCellsInAnotherReference) {
  const auto degrees = MakeRaster(
      {.columns = 10, .rows = 2, .type = rstU8, .bands = {Values(20, 0)}, .top = 1, .reference = "EPSG:4326"});
  // Cells of one degree at the equator; their centres lie at 2.5, 3.5 and 4.5 degrees.
  constexpr double degree = 111319.49079327357;
  const auto metres = MakeRaster({.columns = 3,
                                  .rows = 1,
                                  .type = rstU8,
                                  .bands = {{0, 0, 0}},
                                  .left = 2 * degree,
                                  .top = degree,
                                  .cellSize = degree,
                                  .reference = "EPSG:3857"});
  // The raster itself is accepted in place of a raster info. Its cell 4 reaches from 3 to 4
  // degrees, which contains the centre of the second pixel.
  const auto shown = Apply(
      "SelectionFunction",
      {{u"Raster", ValueOf(metres)}, {u"TableSourceRasterInfo", ValueOf(degrees)}, {u"UniqueValues", Integers({4})}});
  ExpectConsistentReads(shown);
  ExpectValues(Read(shown), {hole, 1, hole});
}

}  // namespace
}  // namespace tovi::test
