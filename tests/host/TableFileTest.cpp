#include "platform/host/tables/TableFile.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "platform/host/geometry/Shape.h"
#include "tests/Queries.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

class TableFileTest : public ::testing::Test {
 protected:
  TableFileTest() {
    char name[] = "/tmp/tables-XXXXXX";
    folder = mkdtemp(name);
  }
  ~TableFileTest() override { std::filesystem::remove_all(folder); }
  String Path(const char* name) { return FromUtf8((folder / name).string()); }

  std::filesystem::path folder;
};

Variant ValueAt(ITable* table, std::int64_t identifier, const char16_t* field) {
  ComPtr<IRow> row;
  std::int32_t index = -1;
  Variant value;
  EXPECT_EQ(table->GetRow(identifier, &row), S_OK);
  table->FindField(field, &index);
  if (row) row->get_Value(index, &value);
  return value;
}

std::int64_t CountOf(ITable* table, QueryFilter::Terms terms) {
  std::int64_t rows = -1;
  EXPECT_EQ(table->RowCount(MakeQueryFilter(std::move(terms)), &rows), S_OK);
  return rows;
}

TEST_F(TableFileTest, CreatesNoFilesBesideTheTable) {
  std::ofstream(folder / "a.gml") << R"(<a xmlns:gml="http://www.opengis.net/gml"><gml:featureMember><b><c>1</c></b>
    </gml:featureMember></a>)";
  EXPECT_TRUE(HasTable(Path("a.gml")));
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 1);
}

TEST_F(TableFileTest, ReadsGeoJSON) {
  std::ofstream(folder / "places.geojson") << R"({"type": "FeatureCollection", "features": [
    {"type": "Feature", "id": 4, "geometry": {"type": "Point", "coordinates": [8.5, 50]},
     "properties": {"name": "Köln", "height": 53, "area": 405.5, "seen": "2020-01-01T12:00:00.250Z"}},
    {"type": "Feature", "id": 9, "geometry": null, "properties": {"name": null, "height": -1, "area": 2}}]})";
  ComPtr<BasicTable> table;
  ASSERT_EQ(OpenTableFile(Path("places.geojson"), table), S_OK);
  EXPECT_EQ(ToUtf8(table->Name()), "places");
  EXPECT_TRUE(IsEqual(ValueAt(table, 4, u"name"), Variant(u"Köln")));
  EXPECT_TRUE(IsEqual(ValueAt(table, 4, u"height"), Variant(53)));
  EXPECT_TRUE(IsEqual(ValueAt(table, 4, u"area"), Variant(405.5)));
  EXPECT_NEAR(ValueAt(table, 4, u"seen").date, 43831.5 + 0.25 / 86400, 1e-9);
  EXPECT_TRUE(IsEmpty(ValueAt(table, 9, u"name")));
  ComPtr<IFeatureRow> feature;
  ComPtr<IGeometry> shape;
  ASSERT_EQ(table->GetFeature(4, &feature), S_OK);
  ASSERT_EQ(feature->get_ShapeCopy(&shape), S_OK);
  double x = 0;
  shape.Query<IMapPoint>()->get_X(&x);
  EXPECT_EQ(x, 8.5);
  toviGeometryType type;
  EXPECT_EQ(table->get_ShapeType(&type), S_OK);
  EXPECT_EQ(type, toviGeometryPoint);
}

// Between semicolons, numbers may have decimal commas, and points between their thousands.
TEST_F(TableFileTest, FindsTheTypesOfColumnsInTexts) {
  const struct {
    const char* text;
    toviFieldType type;  // of the column v
    Variant value;       // in the second row
  } cases[] = {{"v,name\n3,ash\n-7,elm\n", toviFieldInteger, -7},
               {"v,name\n\"0.5\",ash\n2,elm\n", toviFieldDouble, 2.0},
               {"v;name\n0,5;ash\n1,25;elm\n", toviFieldDouble, 1.25},
               {"v;name\n980,2;ash\n1.250,5;elm\n", toviFieldDouble, 1250.5},
               {"v;name\n0,5;ash\n1.250;elm\n", toviFieldDouble, 1250.0},
               {"v;name\n0.5;ash\n1.250;elm\n", toviFieldDouble, 1.25},
               // A number among texts also gets a decimal point.
               {"v;name\nk.A.;ash\n12,40;elm\n", toviFieldText, u"12.40"},
               {"v,name\n5,ash\n\"1,234\",elm\n", toviFieldText, u"1,234"},
               {"v,name\n3,ash\n,elm\n", toviFieldInteger, Variant()},
               {"v,name\n3,ash\n-,elm\n", toviFieldInteger, Variant()},
               {"v,name\n007,ash\n012,elm\n", toviFieldText, u"012"},
               {"v,name\n10\",ash\n\"a \"\"b\"\",\nc\",elm\n", toviFieldText, u"a \"b\",\nc"},
               {"v;name\n31.12.2019;ash\n02.01.2020;elm\n", toviFieldDate, Variant::Date(43832)},
               {"v,name\n2020-01-01,ash\n2020-01-02,elm\n", toviFieldDate, Variant::Date(43832)},
               {"v,name\n4,ash\nTotal,elm\n", toviFieldText, u"Total"},
               {"v,name\n1,ash\nL\xE4rche \x96 5 \x80,elm\n", toviFieldText, u"L\u00E4rche \u2013 5 \u20AC"}};
  for (const auto& [text, type, value] : cases) {
    std::ofstream(folder / "column.csv") << text;
    ComPtr<BasicTable> table;
    ASSERT_EQ(OpenTableFile(Path("column.csv"), table), S_OK);
    EXPECT_EQ((*table->TableFields())[0].type, type) << text;
    EXPECT_TRUE(IsEqual(ValueAt(table, 2, u"v"), value)) << text;
  }
  std::ofstream(folder / "column.csv") << "v,name\n1,ash\n2,\"elm\n3,oak\n";
  ComPtr<BasicTable> table;
  EXPECT_EQ(OpenTableFile(Path("column.csv"), table), E_FAIL);
  EXPECT_NE(ToUtf8(ErrorText()).find("A quote has no end"), std::string::npos) << ToUtf8(ErrorText());
}

// Titles above the header are skipped. Files of soundings have no column names.
TEST_F(TableFileTest, FindsPointsInTexts) {
  const struct {
    const char *file, *text;
    double x, y, z;
    bool areDegrees;
  } cases[] = {{"a.csv", "t,Lat,Lon\n20,50.5,7\n", 7, 50.5, noCoordinate, true},
               {"a.csv", "t;x;y\n20;500000,5;7\n", 500000.5, 7, noCoordinate, false},
               {"a.csv", "Stations, by height;;\n\nt;Long;Lat\n20;7;50,5\n", 7, 50.5, noCoordinate, true},
               {"a.csv", ",lon,lat,v\n0,7,50.5,20\n", 7, 50.5, noCoordinate, true},  // an index without a name
               {"a.csv", "#,lon,lat,v\n1,7,50.5,20\n", 7, 50.5, noCoordinate, true},
               {"a.xyz", "# x y z\n500000.5  52.25 -1.5 \n", 500000.5, 52.25, -1.5, false},
               {"a.txt", "stop_id\tstop_lat\tstop_lon\n4\t50.5\t7\n", 7, 50.5, noCoordinate, true},
               {"a.xyz", "500000.5 52.25 -1.5\n1 2 3\n", 500000.5, 52.25, -1.5, false},
               {"a.xyz", "x y z\n500000.5 52.25 -1.5\n", 500000.5, 52.25, -1.5, false}};
  for (const auto& [file, text, x, y, z, areDegrees] : cases) {
    std::ofstream(folder / file) << text;
    ComPtr<BasicTable> table;
    ComPtr<IFeatureRow> feature;
    ComPtr<IGeometry> shape;
    ASSERT_EQ(OpenTableFile(Path(file), table), S_OK) << text;
    ASSERT_EQ(table->GetFeature(1, &feature), S_OK);
    ASSERT_EQ(feature->get_ShapeCopy(&shape), S_OK);
    const auto point = shape.Query<IMapPoint>();
    ASSERT_TRUE(point) << text;
    double place[] = {0, 0, 0};
    point->get_X(&place[0]);
    point->get_Y(&place[1]);
    point->get_Z(&place[2]);
    EXPECT_EQ(place[0], x) << text;
    EXPECT_EQ(place[1], y) << text;
    EXPECT_TRUE(std::isnan(z) ? std::isnan(place[2]) : place[2] == z) << text;
    EXPECT_EQ(IsGeographic(ReferenceOf(shape)), areDegrees) << text;
  }
}

// Shapes are stored as texts in the column WKT.
TEST_F(TableFileTest, FindsShapesInTexts) {
  std::ofstream(folder / "a.csv") << "v,WKT\n7,\"LINESTRING (0 0,5 11)\"\n";
  ComPtr<BasicTable> table;
  WKSEnvelope extent;
  ASSERT_EQ(OpenTableFile(Path("a.csv"), table), S_OK);
  EXPECT_EQ(table->QueryExtent(extent), S_OK);
  EXPECT_EQ(extent.ymax, 11);
}

// Catalogs may contain years and dates as numbers.
TEST_F(TableFileTest, ReadsTimesInDigits) {
  for (const char* const text : {"StdTime,name\n2018,ash\n2020,elm\n", "StdTime,name\n20180101,ash\n20200101,elm\n",
                                 "StdTime,name\n2018-01,ash\n2020-01,elm\n", "StdTime,name\n43101,ash\n43831,elm\n"}) {
    std::ofstream(folder / "times.csv") << text;
    ComPtr<BasicTable> table;
    ASSERT_EQ(OpenTableFile(Path("times.csv"), table), S_OK);
    EXPECT_TRUE(IsEqual(ValueAt(table, 2, u"StdTime"), Variant::Date(43831))) << text;
    EXPECT_EQ(CountOf(table, {.whereClause = u"StdTime > 2018"}), 1) << text;
  }
}

// A large table is read in parts, but behaves as if it were in memory, and can be edited.
TEST_F(TableFileTest, ReadsLargeTablesInPartsAndEditsThem) {
  std::ofstream file(folder / "many.csv");
  file << "x,y,name,v\n";
  for (int i = 1; i <= 3000; ++i) file << i << ",0.5,\"p, " << i << "\"," << (i == 7 ? "" : std::to_string(i)) << '\n';
  file.close();
  ComPtr<BasicTable> table;
  WKSEnvelope extent;
  std::int64_t rows = 0;
  ASSERT_EQ(OpenTableFile(Path("many.csv"), table), S_OK);
  EXPECT_TRUE(IsEqual(ValueAt(table, 2999, u"name"), Variant(u"p, 2999")));
  EXPECT_TRUE(IsEmpty(ValueAt(table, 7, u"v")));
  EXPECT_EQ(table->QueryExtent(extent), S_OK);
  EXPECT_EQ(extent.xmax, 3000);
  for (int time = 0; time < 10; ++time) {  // first from the file, and later from memory
    EXPECT_EQ(CountOf(table, {.whereClause = u"v > 2990 AND name LIKE '%5'"}), 1);
    EXPECT_EQ(CountOf(table, {.geometry = MakePoint(12, 0.5)}), 1);
  }
  ComPtr<IRow> row;
  ASSERT_EQ(table->GetRow(3000, &row), S_OK);
  EXPECT_EQ(row->put_Value(3, Variant(-1)), S_OK);
  EXPECT_EQ(row->Store(), S_OK);
  EXPECT_EQ(CountOf(table, {.whereClause = u"v < 0"}), 1);
  EXPECT_EQ(table->RowCount(/*filter=*/nullptr, &rows), S_OK);
  EXPECT_EQ(rows, 3000);
}

TEST_F(TableFileTest, KeepsSeveralTablesInOneFile) {
  RowMap rows;
  for (const RowValues& values : QueryRows()) rows.emplace(values[0].lVal, std::make_shared<const RowValues>(values));
  const String path = Path("all.zdb");  // a GeoPackage
  ASSERT_EQ(WriteTableFile(path, u"T", *QueryFields(), rows), S_OK);
  const auto areas = MakeFields({{.name = u"Shape", .type = toviFieldGeometry, .geometryType = toviGeometryPolygon}});
  const auto area =
      std::make_shared<const RowValues>(RowValues{Variant(MakePolygon({0, 0, 2, 1}, /*reference=*/nullptr))});
  for (int time = 0; time < 2; ++time)  // the second call replaces the first table
    ASSERT_EQ(WriteTableFile(path, u"areas", *areas, {{7, area}}), S_OK);
  ComPtr<BasicTable> table;
  ASSERT_EQ(OpenTableFile(path + u"/T", table), S_OK);
  ExpectAnswers(table);
  ASSERT_EQ(OpenTableFile(path + u"/areas", table), S_OK);
  std::int64_t count = 0;
  EXPECT_EQ(table->RowCount(MakeQueryFilter({.geometry = MakePoint(1, 0.5)}), &count), S_OK);
  EXPECT_EQ(count, 1);
  EXPECT_EQ(table->RowCount(MakeQueryFilter({.geometry = MakePoint(1, 1.5)}), &count), S_OK);
  EXPECT_EQ(count, 0);
  EXPECT_EQ(OpenTableFile(path + u"/none", table), E_FILE_NOT_FOUND);
  EXPECT_EQ(OpenTableFile(Path("none.shp"), table), E_FILE_NOT_FOUND);
}

}  // namespace
}  // namespace tovi::test
