#include "platform/host/tables/TableFile.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "platform/host/geometry/Shape.h"
#include "platform/host/tables/Numbers.h"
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

TEST_F(TableFileTest, LeavesNothingBesideWhatItReads) {
  std::ofstream(folder / "a.gml") << R"(<a xmlns:gml="http://www.opengis.net/gml"><gml:featureMember><b><c>1</c></b>
    </gml:featureMember></a>)";
  EXPECT_TRUE(HasTable(Path("a.gml")));
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 1);
}

TEST_F(TableFileTest, ReadsWhatOthersWrote) {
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

TEST_F(TableFileTest, FindsWhatColumnsOfTextsHold) {
  const struct {
    std::vector<const char*> texts;
    toviFieldType type;
    std::vector<Variant> values;
  } cases[] = {
      {{"3", "-7"}, toviFieldInteger, {3, -7}},
      {{"\"3\"", "\"0\""}, toviFieldInteger, {3, 0}},
      {{"\"0.5\"", "2"}, toviFieldDouble, {0.5, 2.0}},
      {{"5000000000", "1e3"}, toviFieldDouble, {5e9, 1e3}},
      {{"-", "4"}, toviFieldInteger, {Variant(), 4}},
      {{".", ".5", "", "n/a"}, toviFieldDouble, {Variant(), 0.5, Variant(), Variant()}},
      {{"2020-01-02", "NULL"}, toviFieldDate, {Variant::Date(43832), Variant()}},
      {{"\"2020/01/02 12:00:00\"", "2020-01-01"}, toviFieldDate, {Variant::Date(43832.5), Variant::Date(43831)}},
      // Codes, whose zeros count, identifiers too long for numbers, and words.
      {{"\"007\"", "\"012\""}, toviFieldText, {u"007", u"012"}},
      {{"00", "12"}, toviFieldText, {u"00", u"12"}},
      {{"1E5", "12"}, toviFieldText, {u"1E5", u"12"}},
      {{"1E+05", "-2.5E1"}, toviFieldDouble, {1e5, -25.0}},
      {{"12345678901234567", "1"}, toviFieldText, {u"12345678901234567", u"1"}},
      {{"4", "Total", "-"}, toviFieldText, {u"4", u"Total", u"-"}},
      {{"<1.5", "2"}, toviFieldText, {u"<1.5", u"2"}},
  };
  for (const auto& [texts, type, values] : cases) {
    std::ofstream file(folder / "column.csv");
    file << "v,name\n";
    for (const char* const text : texts) file << text << ",ash\n";
    file.close();
    ComPtr<BasicTable> table;
    ASSERT_EQ(OpenTableFile(Path("column.csv"), table), S_OK);
    EXPECT_EQ((*table->TableFields())[0].type, type) << texts[0];
    for (std::size_t i = 0; i < values.size(); ++i)
      EXPECT_TRUE(IsEqual(ValueAt(table, static_cast<std::int64_t>(i) + 1, u"v"), values[i])) << texts[i];
  }
}

TEST_F(TableFileTest, FindsPointsInTexts) {
  const struct {
    const char* header;
    int x, y;  // their places
    bool areDegrees = false;
    std::string other = "20";  // in the third column
  } cases[] = {
      {"Lon,Lat,t", 0, 1, true},
      {"x,y,t", 0, 1},
      {"t,latitude,longitude", 2, 1, true},
      {"decimalLatitude,t,decimalLongitude", 2, 0, true},
      {"long,t,lat", 0, 2, true},
      {"POINT_X,POINT_Y,t", 0, 1},
      {"t,X_COORD,Y_COORD", 1, 2},
      {"Northing,Easting,t", 1, 0},
      {"id,x_mp_100m,y_mp_100m", 1, 2},
      {"Breite,t,Länge", 2, 0, true},
      {"Easting,lat,lon", 2, 1, true},  // of one pair, wherever the others stand
      {"LAT,LON,E/W", 1, 0, true, "W"},
      {"latitude,Lat_Dir,longitude", 2, 0, true, "south"},
      {"latitude,longitude,side", 1, 0, true, "W"},
  };
  for (const auto& [header, xPlace, yPlace, areDegrees, other] : cases) {
    std::string numbers[] = {other, other, other};
    numbers[xPlace] = "7";
    numbers[yPlace] = "50.5";
    std::ofstream(folder / "stations.csv") << header << "\n"
                                           << numbers[0] << ',' << numbers[1] << ',' << numbers[2] << "\n";
    ComPtr<BasicTable> table;
    ComPtr<IFeatureRow> feature;
    ComPtr<IGeometry> shape;
    ASSERT_EQ(OpenTableFile(Path("stations.csv"), table), S_OK);
    ASSERT_EQ(table->GetFeature(1, &feature), S_OK);
    ASSERT_EQ(feature->get_ShapeCopy(&shape), S_OK);
    double x = 0, y = 0;
    ASSERT_TRUE(shape.Query<IMapPoint>()) << header;
    shape.Query<IMapPoint>()->get_X(&x);
    shape.Query<IMapPoint>()->get_Y(&y);
    EXPECT_EQ(x, std::string_view(header).ends_with("E/W") ? -7 : 7) << header;
    EXPECT_EQ(y, other == "south" ? -50.5 : 50.5) << header;
    EXPECT_EQ(IsGeographic(ReferenceOf(shape)), areDegrees) << header;
  }
}

// Shapes as texts stand in the column WKT, or in one that the file .csvt tells.
TEST_F(TableFileTest, FindsShapesInTexts) {
  std::ofstream(folder / "a.csv") << "v,WKT\n7,\"LINESTRING (0 0,5 11)\"\n";
  std::ofstream(folder / "b.csv") << "v,geom\n7,\"LINESTRING (0 0,5 11)\"\n";
  std::ofstream(folder / "b.csvt") << "Integer,WKT\n";
  for (const char* const name : {"a.csv", "b.csv"}) {
    ComPtr<BasicTable> table;
    WKSEnvelope extent;
    ASSERT_EQ(OpenTableFile(Path(name), table), S_OK);
    EXPECT_EQ(table->QueryExtent(extent), S_OK);
    EXPECT_EQ(extent.ymax, 11) << name;
  }
}

// Without names, as soundings come: columns of numbers with blanks between them, or with commas.
TEST_F(TableFileTest, ReadsSoundingsAsPointsWithHeights) {
  for (const char* const text :
       {"  500000.5  52.25   -1.5\n 500001.0  52.25  -12.25\n", "500000.5,52.25,-1.5,9\n1,2,3,4\n",
        "x y z\n500000.5 52.25 -1.5\n1 2 3\n", "# x y z\n500000.5 52.25 -1.5\n1 2 3\n"}) {
    std::ofstream(folder / "a.xyz") << text;
    ComPtr<BasicTable> table;
    ComPtr<IFeatureRow> feature;
    ComPtr<IGeometry> shape;
    std::int64_t rows = 0;
    ASSERT_EQ(OpenTableFile(Path("a.xyz"), table), S_OK);
    EXPECT_EQ(table->RowCount(nullptr, &rows), S_OK);
    EXPECT_EQ(rows, 2) << text;
    EXPECT_TRUE(IsEqual(ValueAt(table, 1, u"z"), Variant(-1.5))) << text;
    ASSERT_EQ(table->GetFeature(1, &feature), S_OK);
    ASSERT_EQ(feature->get_ShapeCopy(&shape), S_OK);
    const auto point = shape.Query<IMapPoint>();
    ASSERT_TRUE(point) << text;
    double x = 0, y = 0, z = 0;
    point->get_X(&x);
    point->get_Y(&y);
    point->get_Z(&z);
    EXPECT_EQ(x, 500000.5);
    EXPECT_EQ(y, 52.25);
    EXPECT_EQ(z, -1.5);
  }
}

// Only a quote at the beginning of a value stands around it. One without a partner would take rows into the value.
TEST_F(TableFileTest, KeepsRowsWithStrayQuotes) {
  const struct {
    const char* text;
    std::vector<const char16_t*> values;  // of the column t
    const char* refusal = "";
  } cases[] = {
      {"t,v\n12\",1\n10\",2\n8\",3\n", {u"12\"", u"10\"", u"8\""}},
      {"\xEF\xBB\xBF\"t\",v\r\n\"a \"\"b\"\", c\",1\r\n \"d, e\" ,2\r\n8\",3\r\n", {u"a \"b\", c", u" d, e ", u"8\""}},
      {"t,v\n\"12 Main St\nSpringfield, IL\",1\n8\",2\n", {u"12 Main St\nSpringfield, IL", u"8\""}},
      {"id,t,v\n1,a,7\n\n2,\"5 km N,7\n3,\"a, b\",8\n4,c,9\n", {}, "Line 4 "},
      {"t,v\n\"an \"old\" oak, dry\",1\n", {}, "Line 2 "},
      {"t,v\n1,2\n3,\"5 km N\n", {}, "Line 3 "},
  };
  for (const auto& [text, values, refusal] : cases) {
    std::ofstream(folder / "quotes.csv") << text;
    ComPtr<BasicTable> table;
    std::int64_t rows = 0;
    if (*refusal) {
      EXPECT_EQ(OpenTableFile(Path("quotes.csv"), table), E_FAIL) << text;
      EXPECT_NE(ToUtf8(ErrorText()).find(refusal), std::string::npos) << ToUtf8(ErrorText());
      continue;
    }
    ASSERT_EQ(OpenTableFile(Path("quotes.csv"), table), S_OK);
    EXPECT_EQ(table->RowCount(nullptr, &rows), S_OK);
    ASSERT_EQ(rows, std::ssize(values)) << text;
    for (std::int64_t i = 0; i < rows; ++i)
      EXPECT_TRUE(IsEqual(ValueAt(table, i + 1, u"t"), Variant(values[static_cast<std::size_t>(i)]))) << text;
  }
}

// Numbers of a time are days, unless all are years or dates without signs.
TEST_F(TableFileTest, ReadsTimesInDigits) {
  const struct {
    std::vector<const char*> texts;
    const char16_t* clause;  // that the second row satisfies alone
    std::vector<Variant> values;
  } cases[] = {
      {{"2018", "2020"}, u"StdTime > 2018", {Variant::Date(43101), Variant::Date(43831)}},
      {{"20200131", "20200201"}, u"StdTime = 20200201", {Variant::Date(43861), Variant::Date(43862)}},
      {{"1850", "201801"}, u"StdTime > 201712", {Variant::Date(-18260), Variant::Date(43101)}},
      {{"20200120000000", "202002011200"}, u"StdTime = 202002", {Variant::Date(43850), Variant::Date(43862.5)}},
      {{"43101", "43831"}, u"StdTime > 43101", {43101, 43831}},
      {{"201801", "201813"}, u"StdTime > 201801", {201801, 201813}},
      {{"2018", "2101"}, u"StdTime > 2018", {2018, 2101}},
  };
  for (const auto& [texts, clause, values] : cases) {
    std::ofstream file(folder / "times.csv");
    file << "StdTime,name\n";
    for (const char* const text : texts) file << text << ",ash\n";
    file.close();
    ComPtr<BasicTable> table;
    ASSERT_EQ(OpenTableFile(Path("times.csv"), table), S_OK);
    for (std::size_t i = 0; i < values.size(); ++i)
      EXPECT_TRUE(IsEqual(ValueAt(table, static_cast<std::int64_t>(i) + 1, u"StdTime"), values[i])) << texts[i];
    std::int64_t rows = 0;
    EXPECT_EQ(table->RowCount(MakeQueryFilter({.whereClause = clause}), &rows), S_OK);
    EXPECT_EQ(rows, 1) << texts[0];
  }
}

TEST_F(TableFileTest, ReadsTextsOfOffices) {
  std::ofstream(folder / "a.csv") << "Erl\xF6s;Name\n3;L\xE4rche \x96 5 \x80\n4;Gr\xC3\xBCn\n";
  ComPtr<BasicTable> table;
  ASSERT_EQ(OpenTableFile(Path("a.csv"), table), S_OK);
  EXPECT_TRUE(IsEqual(ValueAt(table, 1, u"Erl\u00F6s"), Variant(3)));
  EXPECT_TRUE(IsEqual(ValueAt(table, 1, u"Name"), Variant(u"L\u00E4rche \u2013 5 \u20AC")));
  EXPECT_TRUE(IsEqual(ValueAt(table, 2, u"Name"), Variant(u"Gr\u00FCn")));
}

// The decimal mark of one number tells that of all, but for degrees.
TEST_F(TableFileTest, ReadsNumbersOfAllCountries) {
  const struct {
    const char* text;
    std::vector<Variant> values;  // of the column v
  } cases[] = {
      {"v;w\n128.450;31,4\n850;2\n", {128450, 850}},
      {"v;w\n12.000;0,5\n", {12000}},
      {"v;w\n128.450;31.4\n", {128.45}},
      {"v\tw\n1.250,5\t5\n980,2\t5\n1.250\t5\n", {1250.5, 980.2, 1250.0}},
      {"v;w\n850;5\n1.250;5\n", {850, 1250}},
      {"v;w\n4.573;5\n1.250;5\n", {4.573, 1.25}},
      {"v,w\n\"1,234\",5\n1.5,5\n", {1234.0, 1.5}},
      {"v,w\n\"1,234\",5\n\"1,5\",5\n", {1.234, 1.5}},
      {"v,w\n1'250'000.5,5\n\"12,34,567\",5\n", {1250000.5, 1234567.0}},
      {"v;w\n1 250,5;5\n−5 %;5\n1.250,50-;5\n", {1250.5, -5.0, -1250.5}},
      {"lon;lat;v\n7,125;50.125;1,234\n", {1.234}},
      {"lon;lat;v\n7.5;50.25;1.250\n8;50;850\n", {1250, 850}},
      {"v;w\n1.2.3;5\n2;5\n", {u"1.2.3", u"2"}},
      {"v,w\n812.125,\"2,5\"\n799.250,new\n803,\n", {812.125, 799.25, 803.0}},
      {"v,w\n12.000,\"0,5\"\n", {12000}},
      {"v\tw\n12.000\t3,05\n", {12000}},
      {"v\tw\n812.125\t4,3\n799.250\t2\n", {812.125, 799.25}},
      {"v\tw\n812.125\t4,3\n799.250\t4,3,7\n803\t\n", {812.125, 799.25, 803.0}},
  };
  for (const auto& [text, values] : cases) {
    std::ofstream(folder / "a.csv") << text;
    ComPtr<BasicTable> table;
    ASSERT_EQ(OpenTableFile(Path("a.csv"), table), S_OK);
    for (std::size_t i = 0; i < values.size(); ++i)
      EXPECT_TRUE(IsEqual(ValueAt(table, static_cast<std::int64_t>(i) + 1, u"v"), values[i])) << text << i;
  }
  // One word makes a column of texts, which stay as they are. Who asks for a number reads the right one.
  ComPtr<BasicTable> table;
  std::ofstream(folder / "c.csv") << "t;list\n12,40;1,2\nk.A.;3\n1.250;1,2,3\n13;4\n";
  ASSERT_EQ(OpenTableFile(Path("c.csv"), table), S_OK);
  EXPECT_TRUE(IsEqual(ValueAt(table, 1, u"t"), Variant(u"12,40")));
  EXPECT_TRUE(IsEqual(ValueAt(table, 2, u"t"), Variant(u"k.A.")));
  EXPECT_EQ(CountOf(table, {.whereClause = u"t = 12.4 OR t = 1250"}), 2);
  EXPECT_TRUE(IsEqual(ValueAt(table, 1, u"list"), Variant(u"1,2")));
  // Squares of maps are none.
  for (const auto& [text, number] : std::initializer_list<std::pair<const char16_t*, std::optional<double>>>{
           {u"42E2", std::nullopt}, {u"4E2", 400}, {u"42E+2", 4200}, {u"4,2e3", 4200}, {u"-1.5E-1", -0.15}})
    EXPECT_EQ(NumberIn(Variant(text)), number) << ToUtf8(text);
}

// What people write around a table is no row of it.
TEST_F(TableFileTest, FindsTheTableInAText) {
  for (const char* const text :
       {"code,2019\n1,5\n2,6\n", "code,2019\n,t/ha\n1,5\n,\n2,6\n\nSource: the office, 2020\n",
        "Yields, by year\ncode,2019,\n1,5,\n2,6,\n", "Yields, by year\ncode,2019\n1,5\n2,6\n",
        "Yields,\n,\ncode,2019\n1,5\n2,6\n\"Source: a, b\",\n", "# by hand\ncode,2019\n1,5\n2,6\n",
        "#code,2019\n1,5\n2,6\n", "sep=;\r\ncode;2019\r\n1;5\r\n2;6\r\n", "code,2019\n1,5\ncode,2019\n2,6\n",
        "code,2019\n1,5,\n2,6,\n", "code\t2019\n=\"1\"\t5\n=\"2\"\t6\n"}) {
    std::ofstream(folder / "a.csv") << text;
    ComPtr<BasicTable> table;
    ASSERT_EQ(OpenTableFile(Path("a.csv"), table), S_OK) << text;
    EXPECT_EQ(CountOf(table, {}), 2) << text;
    EXPECT_TRUE(IsEqual(ValueAt(table, 2, u"code"), Variant(2))) << text;
    EXPECT_TRUE(IsEqual(ValueAt(table, 2, u"2019"), Variant(6))) << text;
  }
}

// Days, months and years of a column have one order, and conditions compare them with dates, whatever they are kept as.
TEST_F(TableFileTest, ComparesDatesAsPeopleWriteThem) {
  for (const char* const text : {"v,since\n1,12/31/2019\n2,1/15/2021\n", "v;since\n1;1/12/2019\n2;2/1/2021\n",
                                 "v,since\n1,31-12-2019\n2,15-01-2021\n", "v,since\n1,20191231\n2,20210115\n",
                                 "v,since\n1,2019\n2,2021\n", "v,since\n1,2019-12-31\n2,2021-01-15\n3,soon\n"}) {
    std::ofstream(folder / "a.csv") << text;
    ComPtr<BasicTable> table;
    ASSERT_EQ(OpenTableFile(Path("a.csv"), table), S_OK);
    EXPECT_EQ(CountOf(table, {.whereClause = u"since > date '2020-12-31'"}), 1) << text;
    EXPECT_EQ(CountOf(table, {.whereClause = u"since > date '2020-12-31' AND v = 2"}), 1) << text;
  }
}

// A large table gives its rows as it would all at once, and can be changed.
TEST_F(TableFileTest, ReadsFewOfManyRows) {
  std::ofstream file(folder / "many.csv");
  file << "x,y,name,v\n";
  for (int i = 1; i <= 3000; ++i)
    file << i << ",0.5,\"p, " << i << "\"," << (i == 7 ? "NA" : std::to_string(i)) << '\n';
  file.close();
  ComPtr<BasicTable> table;
  WKSEnvelope extent;
  std::int64_t rows = 0;
  ASSERT_EQ(OpenTableFile(Path("many.csv"), table), S_OK);
  EXPECT_TRUE(IsEqual(ValueAt(table, 2999, u"name"), Variant(u"p, 2999")));
  EXPECT_TRUE(IsEmpty(ValueAt(table, 7, u"v")));
  EXPECT_EQ(table->QueryExtent(extent), S_OK);
  EXPECT_EQ(extent.xmax, 3000);
  for (int time = 0; time < 10; ++time) {  // from the text, and later from memory
    EXPECT_EQ(CountOf(table, {.whereClause = u"v > 2990 AND name LIKE '%5'"}), 1);
    EXPECT_EQ(CountOf(table, {.geometry = MakePoint(12, 0.5)}), 1);
  }
  ComPtr<IRow> row;
  ASSERT_EQ(table->GetRow(3000, &row), S_OK);
  EXPECT_EQ(row->put_Value(3, Variant(-1)), S_OK);
  EXPECT_EQ(row->Store(), S_OK);
  EXPECT_EQ(CountOf(table, {.whereClause = u"v < 0"}), 1);
  EXPECT_EQ(table->RowCount(nullptr, &rows), S_OK);
  EXPECT_EQ(rows, 3000);
}

TEST_F(TableFileTest, KeepsSeveralTablesInOneFile) {
  RowMap rows;
  for (const RowValues& values : QueryRows()) rows.emplace(values[0].lVal, std::make_shared<const RowValues>(values));
  const String path = Path("all.zdb");
  ASSERT_EQ(WriteTableFile(path, u"T", *QueryFields(), rows), S_OK);
  const auto areas = MakeFields({{.name = u"Shape", .type = toviFieldGeometry, .geometryType = toviGeometryPolygon}});
  const auto area = std::make_shared<const RowValues>(RowValues{Variant(MakePolygon({0, 0, 2, 1}, nullptr))});
  for (int time = 0; time < 2; ++time)  // the second one takes the place of the first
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
