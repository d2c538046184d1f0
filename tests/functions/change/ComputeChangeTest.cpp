/*
 * Applies ComputeChangeFunction to rows of a few pixels whose results can be worked out by hand.
 * Change turns the name of a method into its number, and ReadAs reads the result in a given pixel
 * type, since rounding and overflow depend on that type. The first tests compare numbers and
 * vectors of bands. Those for classes attach attribute tables through WithTable and check both the
 * pixel codes and the table of the output. Refused input and the output grid come last.
 */
#include <cmath>
#include <numbers>
#include <numeric>

#include "platform/host/products/ProductFacts.h"
#include "platform/host/rasters/Colormap.h"
#include "platform/host/tables/MemoryTable.h"
#include "platform/names/Names.h"
#include "tests/AttributeTables.h"
#include "tests/functions/bands/Bands.h"

namespace tovi::test {
namespace {

// NaN is a value that a pixel holds, while a hole is a pixel without a value. A difference in
// floating point keeps NaN, but a relative difference turns it into a hole.
constexpr double nan = std::numeric_limits<double>::quiet_NaN();

// Makes one row of pixels, with a list for each band.
ComPtr<Raster> Pixels(std::vector<Values> bands, rstPixelType type = rstF64) {
  // The width must be read before the bands are moved away. It comes from the first band, so there
  // has to be one, and the others must be as long.
  const auto columns = static_cast<std::int32_t>(bands.front().size());
  return MakeRaster({.columns = columns, .rows = 1, .type = type, .bands = std::move(bands)});
}

ComPtr<Raster> Change(const char16_t* method, const ComPtr<Raster>& before, const ComPtr<Raster>& after,
                      Named more = {}) {
  // The lookup with at() throws for a misspelt name, so a typing error cannot select another
  // method.
  static const std::map<String, std::int32_t> methods = {{u"Difference", 0},      {u"RelativeDifference", 1},
                                                         {u"ClassTransition", 2}, {u"EuclideanDistance", 3},
                                                         {u"Angle", 4},           {u"BandOfLargestChange", 5}};
  more.insert(more.end(),
              {{u"Raster", ValueOf(before)}, {u"Raster2", ValueOf(after)}, {u"Method", methods.at(method)}});
  return Apply("ComputeChangeFunction", more);
}

Values ReadAs(const ComPtr<Raster>& raster, rstPixelType type) { return Read(ComputedInType(raster, type)); }

TEST(ComputeChangeTest, EveryMethodReadsConsistently) {
  const auto before = MakeRandomRasterWithHoles(3, rstU8, /*seed=*/1),
             after = MakeRandomRasterWithHoles(3, rstF32, /*seed=*/2);
  for (const char16_t* method :
       {u"Difference", u"RelativeDifference", u"EuclideanDistance", u"Angle", u"BandOfLargestChange"})
    ExpectConsistentReads(Change(method, before, after));
}

TEST(ComputeChangeTest, DifferencesAreRoundedAndWrapInIntegers) {
  const auto before = Pixels({{200, 0, 0, 0, 0, nan, hole, 1}});
  const auto after = Pixels({{199, 2.5, -2.5, 70000, 4294967295.0, 3, 1, hole}});
  const auto change = Change(u"Difference", before, after);
  EXPECT_EQ(change->view.pixelType, rstF32);
  const Values exact = ReadAs(change, rstF64);
  ASSERT_EQ(exact.size(), 8u);
  // NaN is unequal to itself, so it is tested alone, and the list below ends before it.
  EXPECT_TRUE(exact[5] && std::isnan(*exact[5]));
  ExpectValues({exact.begin(), exact.begin() + 5}, {-1, 2.5, -2.5, 70000, 4294967295.0});
  // Halves are rounded up: 2.5 gives 3, and -2.5 gives -2, which is stored as 65534. Values
  // outside the range wrap, so 70000 - 65536 leaves 4464. An integer cannot hold NaN, which
  // becomes a hole.
  ExpectValues(ReadAs(change, rstU16), {65535, 3, 65534, 4464, 0, hole, hole, hole});
  // The function itself computes U16 and floating-point pixels. Other types get the nearest value that they can hold.
  const Values limited = ReadAs(change, rstS16);
  ExpectValues({limited.begin(), limited.begin() + 5}, {-1, 3, -2, 32767, 32767});
}

TEST(ComputeChangeTest, WholeNumbersOnOtherCellsKeepTheirFractions) {
  const auto coarse = MakeRaster({.columns = 2, .rows = 1, .type = rstS16, .bands = {{0, 0}}, .cellSize = 2});
  // Four fine cells meet at the centre of each coarse cell, and bilinear resampling takes their
  // mean: 10.5 from 10 and 11, and 13 from 12 and 14. Rounding to the type of the inputs would
  // lose the half.
  const auto fine = MakeRaster({.columns = 4, .rows = 2, .type = rstS16, .bands = {{10, 11, 12, 14, 10, 11, 12, 14}}});
  fine->view.resampling = rstBilinear;
  ExpectValues(Read(Change(u"Difference", coarse, fine)), {10.5, 13});
}

TEST(ComputeChangeTest, RelativeDifferencesAreSharesOfTheLargerValue) {
  // The difference is divided by the larger magnitude, regardless of signs: -4 to -2 gives 2 / 4 =
  // 0.5, and 5 to -5 gives -10 / 5 = -2. Results therefore lie between -2 and 2. Two zeros count
  // as no change, although the division would be 0 / 0.
  const auto change = Change(u"RelativeDifference", Pixels({{0, 0, 8, 5, -5, -4, 4, 3, nan, 3, nan}}),
                             Pixels({{0, 7, 0, -5, 5, -2, 2, 1, 3, nan, 0}}));
  ExpectValues(ReadAs(change, rstF64), {0, 1, -1, -2, 2, 0.5, -0.5, -2.0 / 3, hole, hole, hole});
  ExpectValues(ReadAs(change, rstU16), {0, 1, 65535, 65534, 2, 1, 0, 65535, hole, hole, hole});
}

TEST(ComputeChangeTest, ComparesTheVectorsOfAllBands) {
  // Each number becomes a band of its own, so both lists are vectors at a single pixel.
  const auto pair = [](const char16_t* method, std::vector<double> before, std::vector<double> after,
                       rstPixelType type = rstF64) {
    std::vector<Values> a, b;
    for (const double value : before) a.push_back({value});
    for (const double value : after) b.push_back({value});
    return ReadAs(Change(method, Pixels(a), Pixels(b)), type).front();
  };
  EXPECT_EQ(pair(u"EuclideanDistance", {1, 1}, {2, 3}), 2.23606797749979);
  EXPECT_EQ(pair(u"EuclideanDistance", {1, 1}, {2, 3}, rstU16), 2);
  // A distance loses its fraction where a difference is rounded: 70000.7 becomes 70000, and 70000
  // - 65536 is 4464. Rounding would give 4465.
  EXPECT_EQ(pair(u"EuclideanDistance", {0, 0}, {70000.7, 0}, rstU16), 4464);
  EXPECT_EQ(pair(u"EuclideanDistance", {0, nan}, {1, 2}), hole);

  constexpr double right = std::numbers::pi / 2;
  EXPECT_EQ(pair(u"Angle", {1, 0}, {0, 1}), right);
  EXPECT_EQ(pair(u"Angle", {3, 4}, {6, 8}), 0);
  EXPECT_EQ(pair(u"Angle", {1, 0}, {-1, 0}), std::numbers::pi);
  // A vector of length 0 has no direction, and the usual formula would divide by 0. The expected
  // result is a right angle.
  EXPECT_EQ(pair(u"Angle", {0, 0}, {1, 2}), right);
  // The arc cosine of a number above 1 is NaN, so the cosine has to be limited first.
  EXPECT_EQ(pair(u"Angle", {0.2, 0.3}, {0.6, 0.9}), 0);  // rounding makes the cosine larger than 1
  EXPECT_EQ(pair(u"Angle", {1, nan}, {1, 2}), hole);

  // Bands count from 0 and signs are ignored. The first of several equal changes wins, as with 3
  // and -3, so a pixel without any change gives 0 as well.
  EXPECT_EQ(pair(u"BandOfLargestChange", {0, 0, 0}, {3, -3, 0}), 0);
  EXPECT_EQ(pair(u"BandOfLargestChange", {0, 0, 0}, {1, 2, -2}), 1);
  EXPECT_EQ(pair(u"BandOfLargestChange", {5, 5}, {5, 5}), 0);
  EXPECT_EQ(pair(u"BandOfLargestChange", {0, 0}, {nan, 5}), hole);
}

// The two images mark different bands as bad. The bands with the largest difference are noise.
TEST(ComputeChangeTest, ComparesSpectraWithoutBadBands) {
  // A band is left out if either image marks it, here bands 0 and 3. What remains is (1, 3) and
  // (2, 6), with the distance sqrt(1 + 9) and the angle 0. The largest change is in band 2: its
  // number still counts the band that was left out before it.
  const auto before = Described(Pixels({{900}, {1}, {3}, {70}}), {{c_name_IsBadBand, {1, {}, {}, {}}}});
  const auto after = Described(Pixels({{0}, {2}, {6}, {5}}), {{c_name_IsBadBand, {{}, {}, {}, 1}}});
  ExpectValues(Read(Change(u"EuclideanDistance", before, after)), {std::sqrt(10.0)}, 1e-6);
  ExpectValues(Read(Change(u"Angle", before, after)), {0}, 1e-6);
  ExpectValues(Read(Change(u"BandOfLargestChange", before, after)), {2});
  ExpectValues(Read(Change(u"Difference", before, after)), {-900});  // of the first bands
}

// ---- classes

struct Column {
  const char16_t* name;
  toviFieldType type;
  std::vector<Variant> values;
};

ComPtr<Raster> WithTable(const ComPtr<Raster>& pixels, const std::vector<Column>& columns) {
  const auto fields = MakeFields({{.name = u"OID", .type = toviFieldOID}});
  RowMap rows;
  for (const Column& column : columns) fields->Add({.name = column.name, .type = column.type});
  for (std::size_t i = 0; i < columns.front().values.size(); ++i) {
    // The empty value holds the place of the OID field, so that the values of the columns line up
    // with their fields. All columns need as many values as the first.
    RowValues values(1);
    for (const Column& column : columns) values.push_back(column.values[i]);
    rows.emplace(i + 1, std::make_shared<const RowValues>(std::move(values)));
  }
  const auto table = MakeMemoryTable(fields, u"Classes", std::move(rows));
  return Apply("TableFunction", {{u"Raster", ValueOf(pixels)}, {u"AttributeTable", Variant(table.Query<IUnknown>())}});
}
ComPtr<Raster> Classes(Values pixels, const std::vector<Column>& columns) {
  return WithTable(Pixels({std::move(pixels)}, rstS32), columns);
}

Column Numbers(const char16_t* name, const std::vector<std::int32_t>& values) {
  return {name, toviFieldInteger, {values.begin(), values.end()}};
}
Column Texts(const char16_t* name, const std::vector<const char16_t*>& values) {
  return {name, toviFieldText, {values.begin(), values.end()}};
}

using Rows = std::vector<std::string>;

// Makes a raster in which class 1 is Forest and green, and class 2 is Water and blue.
ComPtr<Raster> Landscape(Values pixels) {
  return Classes(std::move(pixels),
                 {Numbers(u"Value", {1, 2}), Texts(u"Class_name", {u"Forest", u"Water"}), Numbers(u"Red", {0, 255}),
                  Numbers(u"Green", {200, 0}), Numbers(u"Blue", {0, 255})});
}

// KeepMethod selects the pairs with a class of their own: 0 all, 1 (default) changed ones, 2 unchanged ones.
// UseColorMethod gives them the average colour (0, default), or that of the earlier class (1). Rows of the table: code,
// class value, name, earlier and later class, red, green, blue, alpha.
TEST(ComputeChangeTest, GivesPairsOfClassesNamesAndColours) {
  // The pixels show the four possible pairs, then a value without a row in the table, and a hole.
  const auto before = Landscape({1, 1, 2, 2, 7, hole}), after = Landscape({1, 2, 1, 2, 1, 1});
  // A code is the position of the earlier class times the number of later classes, plus the
  // position of the later class: Water to Forest is 1 * 2 + 0 = 2. Unchanged pairs keep their
  // class value, 1 or 2, and the changes continue with 3 and 4.
  const auto all = Change(u"ClassTransition", before, after, {{u"KeepMethod", 0}});
  ExpectConsistentReads(all);
  EXPECT_EQ(all->view.pixelType, rstU16);
  ExpectValues(Read(all), {0, 1, 2, 3, hole, hole});
  EXPECT_EQ(TableOf(all),
            (Rows{"0|1|Forest|Forest|Forest|0|200|0|255", "1|3|Forest->Water|Forest|Water|127|100|127|255",
                  "2|4|Water->Forest|Water|Forest|127|100|127|255", "3|2|Water|Water|Water|255|0|255|255"}));
  EXPECT_EQ(To<String>(all->Property(c_name_DataType)), c_value_Thematic);

  // Changed pairs are numbered from 0 here. All unchanged pairs share the code after them, which
  // is fully transparent in the table.
  const auto changed = Change(u"ClassTransition", before, after, {{u"UseColorMethod", 1}});
  ExpectValues(Read(changed), {2, 0, 1, 2, hole, hole});
  EXPECT_EQ(TableOf(changed),
            (Rows{"0|3|Forest->Water|Forest|Water|0|200|0|255", "1|4|Water->Forest|Water|Forest|255|0|255|255",
                  "2|5|No Change|Same|Same|255|255|255|0"}));

  // Colours are not required if no class needs them.
  const auto unchanged = Change(u"ClassTransition", before, after, {{u"KeepMethod", 2}, {u"UseColorMethod", 5}});
  ExpectValues(Read(unchanged), {0, 2, 2, 1, hole, hole});
  EXPECT_EQ(TableOf(unchanged), (Rows{"0|1|Forest|Forest|Forest|0|200|0|255", "1|2|Water|Water|Water|255|0|255|255",
                                      "2|3|Changed|Any|Any|255|255|255|0"}));

  // A raster of another year may use other numbers for the same classes.
  const auto renumbered =
      Classes({2, 1, 2, 1, 2, 2}, {Numbers(u"Value", {1, 2}), Texts(u"Class_name", {u"Water", u"Forest"})});
  // Codes follow the order of the class values in each table and not the names. Forest is first in
  // one table and second in the other, so Forest that stays Forest gets 0 * 2 + 1 = 1.
  ExpectValues(Read(Change(u"ClassTransition", before, renumbered, {{u"KeepMethod", 0}})), {1, 0, 3, 2, hole, hole});

  // The output is a classified raster itself. Its pixels are codes; the class values identify equal classes.
  const auto again = Change(u"ClassTransition", all, all, {{u"KeepMethod", 0}, {u"ToClassValues", u"2"}});
  // By class value, the earlier classes are Forest, Water, Forest->Water and Water->Forest. With
  // Water as the only later class they get the codes 0 to 3, and 4 is left for the rest. Only the
  // last pixel is Water in the later raster, with the code 1 * 1 + 0 = 1.
  ExpectValues(Read(again), {4, 4, 4, 1, hole, hole});
  EXPECT_EQ(TableOf(again)[1], "1|2|Water|Water|Water|255|0|255|255");
  EXPECT_EQ(TableOf(Change(u"Difference", before, after)), Rows{"no table"});
}

TEST(ComputeChangeTest, ReadsTablesOfManyKinds) {
  // All later pixels are Forest, the first of two classes, so a code is twice the position of the
  // earlier class.
  const auto compare = [](const ComPtr<Raster>& from, Named more = {}) {
    more.emplace_back(u"KeepMethod", 0);
    return Change(u"ClassTransition", from, Landscape(Values(5, 1)), more);
  };
  // Several pixel values share a class, which has the name of the first row. A row with count 0 is not a class.
  auto change = compare(
      Classes({10, 11, 12, 13, 14}, {Numbers(u"Value", {13, 10, 11, 12}), Numbers(u"Classvalue", {9, 5, 5, 4}),
                                     Numbers(u"Count", {0, 1, 1, 1}), Texts(u"Kind", {u"d", u"a", u"b", u"c"})}));
  // Pixel value 12 has the class value 4, which sorts before the 5 that 10 and 11 share. Of the
  // other two, 13 has the count 0 and 14 has no row, so both become holes.
  ExpectValues(Read(change), {2, 2, 0, hole, hole});
  EXPECT_EQ(TableOf(change)[0].substr(0, 20), "0|6|c->Forest|c|Fore");
  EXPECT_EQ(TableOf(change)[2].substr(0, 20), "2|8|a->Forest|a|Fore");

  // Classes without names are called by their numbers, which may be far apart.
  change = compare(Classes({7, 2000000000, 1, 2, 3}, {Numbers(u"Value", {2000000000, 7, -4})}));
  // 7 comes first although the table lists it later. Numbers for changes start after the largest
  // class value, hence 2000000001.
  ExpectValues(Read(change), {0, 2, hole, hole, hole});
  EXPECT_EQ(TableOf(change)[0].substr(0, 30), "0|2000000001|7->Forest|7|Fores");

  // If the table has no colours, classes have those of the raster's colormap.
  const auto coloured = Apply(
      "ColormapFunction", {{u"Raster", ValueOf(Pixels({{3, 2, 2, 3, 2}}, rstU8))},
                           {u"Colormap", MakeColormap({noColour, noColour, MakeEntry(9, 8, 7), MakeEntry(0, 0, 0)})}});
  change = compare(WithTable(coloured, {Numbers(u"Value", {2, 3})}), {{u"UseColorMethod", 1}});
  ExpectValues(Read(change), {2, 0, 0, 2, 0});
  EXPECT_EQ(TableOf(change)[0], "0|4|2->Forest|2|Forest|9|8|7|255");
  // Black with an alpha of 255 is a colour like any other and not a missing one.
  EXPECT_EQ(TableOf(change)[2], "2|5|3->Forest|3|Forest|0|0|0|255");

  // A field that is given by name has priority over the usual ones. Classes that are not selected are "other".
  const auto three = Classes({1, 2, 3, 4, hole}, {Numbers(u"Value", {1, 2, 3}), Texts(u"Classname", {u"a", u"b", u"c"}),
                                                  Texts(u"Long", {u"aa", u"bb", u"cc"})});
  change = compare(three, {{u"FromClassValues", u"3 1 9"}, {u"FromClassNameFieldName", u"Long"}});
  // The classes aa and cc make 2 * 2 pairs, so 4 is the code for the rest. It also takes pixel
  // value 4, which has no row in the table. The 9 in the selection matches no class and is passed
  // over.
  ExpectValues(Read(change), {0, 4, 2, 4, hole});
  EXPECT_EQ(TableOf(change).back(), "4|7|Other|Other|Other|255|255|255|0");
  EXPECT_EQ(TableOf(change)[2].substr(0, 16), "2|5|cc->Forest|c");
}

TEST(ComputeChangeTest, RefusesWhatItCannotCompare) {
  constexpr std::int32_t difference = 0, classTransition = 2, euclideanDistance = 3, angle = 4, unknown = 6;
  const auto bind = [](std::int32_t method, const ComPtr<Raster>& before, const ComPtr<Raster>& after,
                       Named more = {}) {
    more.insert(more.end(), {{u"Raster", ValueOf(before)}, {u"Raster2", ValueOf(after)}, {u"Method", method}});
    ComPtr<BasicRasterDataset> out;
    return Bind("ComputeChangeFunction", more, out);
  };
  const auto one = Pixels({{1}}), two = Pixels({{1}, {2}}), three = Pixels({{1}, {2}, {3}});
  EXPECT_EQ(bind(difference, one, three), S_OK);
  EXPECT_EQ(bind(unknown, one, one), E_INVALIDARG);
  EXPECT_EQ(bind(-1, one, one), E_INVALIDARG);
  EXPECT_EQ(bind(classTransition, two, two), E_BAND_COUNT);
  EXPECT_EQ(bind(classTransition, one, one), E_NO_ATTRIBUTE_TABLE);
  EXPECT_EQ(bind(euclideanDistance, two, three), E_BAND_COUNTS_DIFFER);
  EXPECT_EQ(bind(angle, one, one), E_TOO_FEW_BANDS);

  const auto classes = Landscape({1});
  const auto gap = Classes({1}, {Numbers(u"Value", {1, 3})});
  // 2 lies between the classes 1 and 3 without being one, which is an error of its own. The 9
  // further down lies beyond the last class and leaves an empty selection.
  EXPECT_EQ(bind(classTransition, gap, classes, {{u"FromClassValues", u"1 2"}}), E_CLASS_VALUE);
  EXPECT_NE(ErrorText().find(u"FromClassValues"), String::npos);
  EXPECT_EQ(bind(classTransition, classes, classes, {{u"ToClassValues", u"9"}}), E_INVALIDARG);
  EXPECT_EQ(bind(classTransition, classes, classes, {{u"ToClassNameFieldName", u"Naem"}}), E_INVALIDARG);
  EXPECT_NE(ErrorText().find(u"no field Naem"), String::npos);
  // The same colour method is accepted above where only unchanged pairs are kept. By default,
  // changed pairs need a colour, so it is refused here.
  EXPECT_EQ(bind(classTransition, classes, classes, {{u"UseColorMethod", 5}}), E_NOTIMPL);
  EXPECT_EQ(bind(classTransition, Classes({1}, {Numbers(u"Code", {1})}), classes), E_FAIL);
  EXPECT_EQ(bind(classTransition, Classes({1}, {Numbers(u"Value", {1}), {u"Classname", toviFieldText, {Variant()}}}),
                 classes),
            E_FAIL);

  // 16 bits are enough for 65535 classes and NoData.
  std::vector<std::int32_t> values(256);
  std::iota(values.begin(), values.end(), 0);
  const auto many = Classes({1}, {Numbers(u"Value", values)});
  EXPECT_EQ(bind(classTransition, many, many, {{u"KeepMethod", 0}}), E_INVALIDARG);
  EXPECT_EQ(bind(classTransition, many, many), S_OK);
}

TEST(ComputeChangeTest, SnapsTheCommonExtentToWholeCells) {
  const auto grid = [](double cellSize) {
    const auto fine =
        MakeRaster({.columns = 10, .rows = 10, .type = rstU8, .bands = {Values(100, 1)}, .top = 100, .cellSize = 10});
    // The raster with the larger cells, which covers the other one.
    const auto coarse = MakeRaster({.columns = 9,
                                    .rows = 9,
                                    .type = rstU8,
                                    .bands = {Values(81, 3)},
                                    .left = -50,
                                    .top = 150,
                                    .cellSize = cellSize});
    const auto change = Change(u"Difference", fine, coarse);
    // Aligning the two rasters must leave the grid of the input as it was.
    EXPECT_EQ(fine->view.grid.columns, 10);
    EXPECT_EQ(Read(change).front(), 2);
    return change->view.grid;
  };
  // The common extent is 100 wide and high, and the output takes the larger cells, counted from
  // the top left corner. 100 / 30 = 3.33 gives 3 cells, down to 100 - 90 = 10. 100 / 40 = 2.5
  // gives 3 cells, which reach beyond the extent to 100 - 120 = -20.
  const Grid thirty = grid(30), forty = grid(40);
  EXPECT_EQ(thirty.columns, 3);
  EXPECT_EQ(thirty.extent.ymin, 10);
  EXPECT_EQ(thirty.extent.xmax, 90);
  EXPECT_EQ(forty.rows, 3);
  EXPECT_EQ(forty.extent.ymin, -20);
  EXPECT_EQ(forty.extent.xmax, 120);
}

}  // namespace
}  // namespace tovi::test
