/*
 * Tests the mean of each raster band over the polygons of a class, with classes and names read
 * from a table of areas. Rectangles become polygons in a table in memory, and the raster has cells
 * of 1, so the expected means can be worked out by hand. Names and means are outputs in the same
 * order of classes, with the means of all bands of a class side by side. The names of the table's
 * fields are parameters, as they decide where classes and names come from.
 */
#include "platform/toolkit/catalogs/ClassMeans.h"

#include "platform/host/geometry/JsonGeometry.h"
#include "platform/host/tables/MemoryTable.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

struct Area {
  WKSEnvelope box;
  Variant classValue, name = {};
};

// Builds a table with one polygon per area. The caller chooses the names of the class and name
// fields, so that a test can hide them from the code that looks for them.
ComPtr<ITable> MakeAreas(const std::vector<Area>& areas, const char16_t* classField, const char16_t* nameField) {
  RowMap rows;
  for (const auto& [box, classValue, name] : areas) {
    const auto text = [](double number) { return To<String>(Variant(number)); };
    const String left = text(box.xmin), low = text(box.ymin), right = text(box.xmax), high = text(box.ymax);
    // The ring repeats its first corner at the end to close the polygon.
    const String json = u"{\"rings\":[[[" + left + u"," + low + u"],[" + left + u"," + high + u"],[" + right + u"," +
                        high + u"],[" + right + u"," + low + u"],[" + left + u"," + low + u"]]]}";
    ComPtr<IGeometry> shape;
    ReadGeometry(ParseJSONObject(json.c_str()), toviGeometryPolygon, shape);
    // The values are in the order of the fields below: ID, class, "Value", name and shape. "Value"
    // is 1 in every row, and the keys of the rows begin at 1.
    rows.emplace(rows.size() + 1, std::make_shared<const RowValues>(RowValues{{}, classValue, 1, name, shape}));
  }
  const auto fields = MakeFields({{.name = u"ID", .type = toviFieldOID},
                                  {.name = classField, .type = toviFieldDouble},
                                  {.name = u"Value", .type = toviFieldInteger},
                                  {.name = nameField},
                                  {.name = u"Shape", .type = toviFieldGeometry, .geometryType = toviGeometryPolygon}});
  return MakeMemoryTable(fields, u"Areas", std::move(rows)).Query<ITable>();
}

TEST(ClassMeansTest, AveragesEachBandInsideTheAreasOfAClass) {
  const auto raster = MakeRaster({4,
                                  3,
                                  rstS8,
                                  {{-1, 2, 3, 4, -5, 6, hole, 8, -9, 10, 11, 12},  //
                                   {10, 20, 30, hole, 50, 60, 70, 80, 90, 100, 110, 120}},
                                  0,
                                  3});
  // Class 12 has two areas, which are averaged together: (3 + 4 + 8 + 12) / 4 = 27 / 4 in band 0.
  // In band 1, the hole at the upper right leaves (30 + 80 + 120) / 3.
  const std::vector<Area> areas{{{2, 2, 3, 3}, 12.0, u"Soil"},    // 3
                                {{0, 0, 1, 3}, 3.0, u"Water"},    // -1, -5, -9
                                {{3, 0, 4, 3}, 12.0, u"Ground"},  // 4, 8, 12
                                {{2, 1, 3, 2}, 7.0, u"Gap"}};
  // Old contents of the outputs have to be replaced and not extended.
  std::vector<String> names{u"old"};
  std::vector<double> means{1};
  ASSERT_EQ(ComputeClassMeanSpectra(raster, MakeAreas(areas, u"Classvalue", u"Classname"), names, means), S_OK);
  // Classes are sorted by value, 3, 7 and 12, and not by row. Class 12 takes the name of its first
  // area, "Soil".
  EXPECT_EQ(names, (std::vector<String>{u"Water", u"Gap", u"Soil"}));
  const double none = std::nan("");
  // The only pixel of "Gap" is a hole in band 0. Band 1 has 70 there, and still no mean is
  // expected for either band.
  ExpectValues({means.begin(), means.end()}, {-5, 50, none, none, 27 / 4.0, 230 / 3.0});

  // Without a field "Classname", the class values serve as names.
  ASSERT_EQ(ComputeClassMeanSpectra(raster, MakeAreas(areas, u"Classvalue", u"Label"), names, means), S_OK);
  EXPECT_EQ(names, (std::vector<String>{u"3", u"7", u"12"}));
  // Without a field "Classvalue", the field "Value" contains the classes.
  ASSERT_EQ(ComputeClassMeanSpectra(raster, MakeAreas(areas, u"Other", u"Label"), names, means), S_OK);
  // "Value" is 1 in all rows, so the four areas form a single class.
  EXPECT_EQ(names, (std::vector<String>{u"1"}));
  ASSERT_EQ(ComputeClassMeanSpectra(raster, MakeAreas({}, u"Classvalue", u"Classname"), names, means), S_OK);
  EXPECT_TRUE(names.empty() && means.empty());
}

TEST(ClassMeansTest, FollowsAreasAcrossALargeRaster) {
  constexpr std::int32_t columns = 700, rows = 530;
  // A value is 1000 × row + column, at most 529699, which a 32-bit float holds exactly. The means
  // can therefore be compared without a tolerance.
  Picture picture{columns, rows, rstF32, {{}}, 0, rows};
  for (std::int32_t row = 0; row < rows; ++row)
    for (std::int32_t column = 0; column < columns; ++column) picture.bands[0].emplace_back(1000.0 * row + column);
  // Columns 500 to 699 of rows 510 to 529, and columns 0 to 129 of rows 0 to 128.
  const auto areas = MakeAreas({{{500, 0, 700, 20}, 1.0}, {{0, 401, 130, 530}, 0.0}}, u"Classvalue", u"Label");
  std::vector<String> names;
  std::vector<double> means;
  ASSERT_EQ(ComputeClassMeanSpectra(MakeRaster(picture), areas, names, means), S_OK);
  // Class 0 comes first, although its row is the second: 1000 × 64 + 64.5. Class 1 has the mean
  // row 519.5 and the mean column 599.5.
  EXPECT_EQ(means, (std::vector<double>{64064.5, 519500 + 599.5}));
}

TEST(ClassMeansTest, RefusesTablesWithoutClasses) {
  const auto raster = MakeRaster({1, 1, rstU8, {{1}}, 0, 1});
  const WKSEnvelope box{0, 0, 1, 1};
  std::vector<String> names;
  std::vector<double> means;
  // Computes the means for a single area. By default there is a name field, so an area without a
  // name is refused.
  const auto compute = [&](const Area& area, const char16_t* nameField = u"Classname") {
    return ComputeClassMeanSpectra(raster, MakeAreas({area}, u"Classvalue", nameField), names, means);
  };
  // A negative class value and a missing one both fail.
  EXPECT_EQ(compute({box, -1.0}, u"Label"), E_FAIL);
  EXPECT_EQ(compute({box, {}}, u"Label"), E_FAIL);
  EXPECT_EQ(compute({box, 1.0}), E_FAIL);  // a name field without a name
  EXPECT_EQ(ComputeClassMeanSpectra(raster, nullptr, names, means), E_INVALIDARG);
  EXPECT_EQ(ComputeClassMeanSpectra(nullptr, MakeAreas({}, u"Classvalue", u"Label"), names, means), E_INVALIDARG);
  // The table has neither a field "Classvalue" nor a field "Value".
  const auto noClasses = MakeMemoryTable(MakeFields({{.name = u"Shape", .type = toviFieldGeometry}}));
  EXPECT_EQ(ComputeClassMeanSpectra(raster, noClasses.Query<ITable>(), names, means), E_FAIL);
}

}  // namespace
}  // namespace tovi::test
