/*
 * Runs raster functions as tables of features and checks the rows, errors and descriptions that
 * callers get through the table interfaces. A test collects a raster, a table and settings with
 * Features, MakeTable hands them to Init together with a function, and the resulting object is
 * then queried for ITable, IFeatureClass, IDataset or IRasterFunctionTable. Find turns a search
 * into a text of row identifiers, so that an expected result is a short literal. The classes of
 * the test library have to be loaded before the first table is made, which the fixture does once
 * for the whole suite.
 */
#include <filesystem>

#include "platform/host/tables/MemoryWorkspace.h"
#include "platform/host/tables/TableFile.h"
#include "platform/parallel/Threads.h"
#include "platform/toolkit/catalogs/Vectorization.h"
#include "tests/Queries.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

// Tables of features that functions find. Here, the features are the rows of a table, and no point lies on the border
// of two cells. TestTileFunction searches them tile by tile. TestQueryFunction answers queries itself, so only it
// implements IVectorizationFunction2.
class FunctionTableTest : public ::testing::Test {
 protected:
  // GoogleTest calls this once before the first test of the suite, not before each test, so the
  // library is loaded a single time and the tests share it.
  static void SetUpTestSuite() { ASSERT_EQ(LoadClassLibrary(BuiltFile("libquarnel_test_functions.so")), S_OK); }

  // Builds the arguments that Init needs: the raster whose grid is searched, the table with the
  // rows, and the settings. A new property set is made on each call, so no table shares its
  // settings with another.
  static ComPtr<IRasterFunctionArguments> Features(const Named& more = {}) {
    const auto settings = MakePropertySet();
    // One size is given as a text and the other as a number, so whoever reads the settings has to
    // convert them. With 11 columns and rows, tiles of 4 by 3 do not divide the raster evenly: 3
    // columns and 2 rows are left over.
    settings->SetProperty(u"tx", Variant(u"4"));  // columns and rows of a tile
    settings->SetProperty(u"ty", Variant(3));
    // The grid begins at -0.1 and ends at -0.1 + 11 = 10.9 in both directions. Cell borders
    // therefore lie at -0.1, 0.9, 1.9 and so on, and a point with whole coordinates is 0.1 away
    // from the nearest one.
    const char16_t* raster =
        u"<VRTDataset rasterXSize='11' rasterYSize='11'><GeoTransform>-0.1, 1, 0, 10.9, 0, -1</GeoTransform>"
        u"<VRTRasterBand dataType='Byte' band='1'/></VRTDataset>";
    Named values{{u"Raster", raster}, {u"Table", Variant(QueryTable()->Identity())}, {u"Settings", settings}};
    // The values of a test come after the defaults. A test that passes "Raster" or "Settings"
    // again relies on the later of two equal names winning, so this order must stay. A replaced
    // property set is not merged: tx and ty are then missing.
    values.insert(values.end(), more.begin(), more.end());
    return CreateArguments("RasterFunction", values);
  }
  // Returns the table even if Init failed, because a fatal assertion cannot be used in a function
  // that returns a value. The failed expectation then shows the error text, and the later failures
  // of the test follow from it.
  static ComPtr<IRasterFunctionTable> MakeTable(const char* function, const Named& more = {},
                                                const char16_t* name = u"T") {
    const auto table = Create<IRasterFunctionTable>(CLSID_RasterFunctionTable);
    EXPECT_EQ(table->Init(name, CreateFunction(function), Features(more), /*properties=*/nullptr), S_OK)
        << ToUtf8(ErrorText());
    return table;
  }
  // Runs a search and lists the identifiers of the rows, separated by spaces. A search that finds
  // nothing gives an empty text, while a search that returns no cursor gives "no cursor", so the
  // two cannot be confused in a comparison.
  static std::string Find(ITable* table, QueryFilter::Terms terms) {
    ComPtr<ICursor> cursor;
    EXPECT_EQ(table->Search(MakeQueryFilter(std::move(terms)), /*recycling=*/VARIANT_TRUE, &cursor), S_OK);
    return cursor ? IdentifiersOf(cursor) : "no cursor";
  }
  static std::string Find(ITable* table, const char16_t* clause) { return Find(table, {.whereClause = clause}); }
};

// Holds the two kinds of function to the same answers: one whose tiles are searched by the table,
// and one that answers queries itself. A difference between them shows up as a failure of only one
// of these lines.
TEST_F(FunctionTableTest, AnswersQueriesLikeSqlite) {
  ExpectAnswers(MakeTable("TestTileFunction").Query<ITable>());
  ExpectAnswers(MakeTable("TestQueryFunction").Query<ITable>());
  // Cursors read a copy of the rows instead of running the function.
  const auto copy = MakePropertySet();
  // This set takes the place of the default settings, so the function gets COPY but no tile size.
  copy->SetProperty(u"COPY", Variant(true));
  ExpectAnswers(MakeTable("TestQueryFunction", {{u"Settings", copy}}).Query<ITable>());
}

// Looks up rows by identifier for both kinds of function, since they reach a row in different
// ways.
TEST_F(FunctionTableTest, FindsSingleRows) {
  for (const char* function : {"TestTileFunction", "TestQueryFunction"}) {
    const auto table = MakeTable(function).Query<ITable>();
    ComPtr<IRow> row;
    std::int64_t identifier = 0;
    ASSERT_EQ(table->GetRow(41, &row), S_OK);
    EXPECT_EQ(row->get_OID(&identifier), S_OK);
    EXPECT_EQ(identifier, 41);
    // An identifier without a row is not an error. The call returns S_FALSE and the row is null
    // afterwards, although the variable held row 41 before.
    EXPECT_EQ(table->GetRow(1000, &row), S_FALSE);
    EXPECT_FALSE(row);
  }
}

// The rows have no shapes, so only the cells are compared with the filter's geometry.
TEST_F(FunctionTableTest, ReadsOnlyTheCellsInsideTheFilter) {
  // The same grid as the default one, but with a spatial reference in metres, so that a filter in
  // degrees has to be projected before it can be compared with the cells.
  const char16_t* metres =
      u"<VRTDataset rasterXSize='11' rasterYSize='11'><SRS>EPSG:3857</SRS><GeoTransform>-0.1, 1, 0, 10.9, 0, -1"
      u"</GeoTransform><VRTRasterBand dataType='Byte' band='1'/></VRTDataset>";
  const auto bare = MakeTable("TestTileFunction", {{u"Raster", metres}, {u"HidesFields", true}}).Query<ITable>();
  constexpr double degree = 111319.49079327357;  // in metres, at the equator
  const auto degrees = MakeSpatialReference("EPSG:4326");
  // In metres this box reaches from 0.2 to 2.7. It touches the cells from -0.1 to 0.9, from 0.9 to
  // 1.9 and from 1.9 to 2.9 in each direction, so 3 by 3 cells are read. Rows at coordinate 0 are
  // found too, although 0 lies outside the box, because whole cells are compared.
  const WKSEnvelope corner{0.2 / degree, 0.2 / degree, 2.7 / degree, 2.7 / degree};
  EXPECT_EQ(Find(bare, {.geometry = MakeEnvelope(corner, degrees)}), "4 8 10 16 21 32 47 49");
  // One to two degrees are more than 100 km from the origin, while the raster is 11 m wide. The
  // result has to be an empty table and not a failure.
  const WKSEnvelope elsewhere{1, 1, 2, 2};
  EXPECT_EQ(Find(bare, {.geometry = MakeEnvelope(elsewhere, degrees)}), "");

  // This grid starts at whole numbers, against the rule of the other tests, so that points do lie
  // on cell borders. At x = 3 columns 2 and 3 meet, and at y = 5 rows 5 and 6 meet, counted from 0
  // at the upper left. The row must be neither missed nor repeated.
  const char16_t* whole =
      u"<VRTDataset rasterXSize='11' rasterYSize='11'><GeoTransform>0, 1, 0, 11, 0, -1</GeoTransform>"
      u"<VRTRasterBand dataType='Byte' band='1'/></VRTDataset>";
  const auto table = MakeTable("TestTileFunction", {{u"Raster", whole}}).Query<ITable>();
  EXPECT_EQ(Find(table, {.geometry = MakePoint(3, 5)}), "1") << "at the corner of four cells";
}

TEST_F(FunctionTableTest, CombinesItsOwnClauseWithThatOfAQuery) {
  const auto table = MakeTable("TestTileFunction");
  EXPECT_EQ(table->put_WhereClause(u"OBJECTID IN (3, 4, 5)"), S_OK);
  // The OR tests that the two clauses are put in parentheses before they are joined. Rows 4 and 5
  // fulfil both clauses. Joined without parentheses, AND would bind more tightly than OR, and row
  // 1 would be selected as a third row.
  const auto filter = MakeQueryFilter({.whereClause = u"OBJECTID > 3 OR OBJECTID = 1"});
  ComPtr<ISelectedRows> selection;
  std::int64_t count = 0;
  ASSERT_EQ(table.Query<ITable>()->Select(filter, /*type=*/1, /*option=*/1, /*workspace=*/nullptr, &selection), S_OK);
  EXPECT_EQ(selection->get_Count(&count), S_OK);
  EXPECT_EQ(count, 2);
  // The filter belongs to the caller, who may use it again, so the table must not write the
  // combined clause into it.
  EXPECT_EQ(filter->terms.whereClause, u"OBJECTID > 3 OR OBJECTID = 1");
  ComPtr<ICursor> all;
  // The table's own clause also holds when there is no filter at all.
  ASSERT_EQ(table.Query<ITable>()->Search(/*filter=*/nullptr, /*recycling=*/VARIANT_TRUE, &all), S_OK);
  // Three identifiers of one digit and two spaces give five characters in whatever order the rows
  // come, so comparing the length is enough here.
  EXPECT_EQ(IdentifiersOf(all).size(), std::string("3 4 5").size());  // in any order
}

TEST_F(FunctionTableTest, FailuresDoNotLookLikeEmptyTables) {
  for (const char* function : {"TestTileFunction", "TestQueryFunction"}) {
    const auto table = MakeTable(function).Query<ITable>();
    ComPtr<ICursor> cursor;
    // The unknown column has to be reported by Search itself. If it only came up while reading
    // rows, a caller could take the cursor for that of an empty table.
    EXPECT_EQ(table->Search(MakeQueryFilter({.whereClause = u"none = 1"}), /*recycling=*/VARIANT_TRUE, &cursor),
              E_UNKNOWN_COLUMN);
    EXPECT_FALSE(cursor);
  }
  const auto table = Create<IRasterFunctionTable>(CLSID_RasterFunctionTable);
  // Both calls have one wrong part: first a function that finds no features with usable arguments,
  // then a suitable function without its arguments.
  EXPECT_EQ(table->Init(u"", CreateFunction("ArithmeticFunction"), Features(), /*properties=*/nullptr), E_INVALIDARG);
  EXPECT_EQ(table->Init(u"", CreateFunction("TestTileFunction"), CreateArguments("RasterFunction", {}),
                        /*properties=*/nullptr),
            E_INVALIDARG);
  ComPtr<ICursor> cursor;
  ComPtr<IRowValues> row;
  // Neither Init succeeded, so the table still has no function. It says so with E_PENDING instead
  // of returning a cursor without rows.
  EXPECT_EQ(table.Query<ITable>()->Search(/*filter=*/nullptr, /*recycling=*/VARIANT_TRUE, &cursor), E_PENDING);
  EXPECT_EQ(table.Query<ITable>()->CreateRowBuffer(&row), E_PENDING);
}

TEST_F(FunctionTableTest, StopsWhenCancelled) {
  const auto table = MakeTable("TestTileFunction").Query<ITable>();
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  ASSERT_EQ(table->Search(/*filter=*/nullptr, /*recycling=*/VARIANT_TRUE, &cursor), S_OK);
  // The callback is set only after Search has succeeded, so it is the reading of a row that
  // notices the cancellation.
  SetCancelCallback([](void*) { return true; }, nullptr);
  EXPECT_EQ(cursor->Next(&row), E_CANCELLED);
  // The callback is not bound to this test and has to be removed again. The check before it is not
  // fatal, so this line also runs if that check fails. The same cursor then goes on, which shows
  // that a cancellation does not use it up.
  SetCancelCallback(nullptr, nullptr);
  EXPECT_EQ(cursor->Next(&row), S_OK);
}

TEST_F(FunctionTableTest, CursorsHaveTheirOwnFunctions) {
  const auto table = MakeTable("TestQueryFunction");
  ComPtr<IRasterFunction> first, second, again;
  ASSERT_EQ(table->AcquireFunction(&first), S_OK);
  // While the first function is in use, a second request must give another object, so that two
  // cursors never share the state of one function.
  ASSERT_EQ(table->AcquireFunction(&second), S_OK);
  EXPECT_NE(first.Get(), second.Get());
  table->ReleaseFunction(first);
  table->ReleaseFunction(second);
  ASSERT_EQ(table->AcquireFunction(&again), S_OK);
  // Released functions are kept and used again, the last one released first: the second was
  // returned after the first, so it is the one handed out.
  EXPECT_EQ(again.Get(), second.Get());
  // Init with another function replaces the table's functions.
  ASSERT_EQ(table->Init(u"T", CreateFunction("TestTileFunction"), Features(), /*properties=*/nullptr), S_OK);
  ASSERT_EQ(table->AcquireFunction(&again), S_OK);
  EXPECT_FALSE(again.Query<IVectorizationFunction2>());
}

TEST_F(FunctionTableTest, OpenCursorsKeepTheirFunction) {
  const auto table = MakeTable("TestTileFunction");
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  ComPtr<IRasterFunction> next;
  // Clause and shape both come from the fields that this first function describes. The clause
  // accepts a row whatever the number in r is, but it can only be evaluated while r is known.
  ASSERT_EQ(table.Query<ITable>()->Search(MakeQueryFilter({.whereClause = u"r >= 0 OR r < 0"}),
                                          /*recycling=*/VARIANT_FALSE, &cursor),
            S_OK);
  const Named hidden{{u"HidesFields", true}};
  // From here on the table has a function that hides its fields. The open cursor must still know
  // the field r and return rows with a shape, as it did when it was opened.
  ASSERT_EQ(table->Init(u"T", CreateFunction("TestQueryFunction"), Features(hidden), /*properties=*/nullptr), S_OK);
  ASSERT_EQ(cursor->Next(&row), S_OK);
  EXPECT_TRUE(row.Query<IFeatureRow>());
  // Closing the cursor gives up its function. The table must not keep that one for later use,
  // since it belongs to the function from before the second Init.
  cursor = nullptr;
  ASSERT_EQ(table->AcquireFunction(&next), S_OK);
  EXPECT_TRUE(next.Query<IVectorizationFunction2>()) << "a new function, and not the one that the cursor used";
}

TEST_F(FunctionTableTest, MergedTablesHaveAFieldForTheSourceOfEachRow) {
  const auto function = CreateFunction("TestMergeFunction");
  const auto table = Create<IRasterFunctionTable>(CLSID_RasterFunctionTable);
  ASSERT_EQ(table->Init(u"M", function, Features(), /*properties=*/nullptr), S_OK);
  ComPtr<IName> name;
  ComPtr<IUnknown> opened;
  ComPtr<IFields> fields;
  ComPtr<IFeatureClass> footprint;
  ASSERT_EQ(table.Query<IDataset>()->get_FullName(&name), S_OK);
  ASSERT_EQ(name->Open(&opened), S_OK);
  // Opening the name makes another table here, unlike for the functions in the other tests, where
  // the name leads back to the living object.
  EXPECT_FALSE(IsSameObject(opened.Get(), table.Get())) << "each table has its own query";
  ASSERT_EQ(opened.Query<ITable>()->get_Fields(&fields), S_OK);
  const auto list = fields.Query<Fields>();
  EXPECT_EQ(list->Count(), QueryFields()->Count() + 1);
  // Indexes start at 0, so an index equal to the number of the original fields is that of a field
  // appended after them.
  EXPECT_EQ(list->IndexOf(u"TrajectoryID"), QueryFields()->Count());
  EXPECT_EQ(table->GetFootprintFeatureClass(&footprint), S_OK);
  EXPECT_TRUE(footprint);
}

TEST_F(FunctionTableTest, DescribesItselfAsAFeatureClass) {
  const auto table = MakeTable("TestTileFunction");
  const auto features = table.Query<IFeatureClass>();
  toviGeometryType shape;
  std::int64_t count = 0;
  BString text;
  EXPECT_EQ(features->get_ShapeType(&shape), S_OK);
  EXPECT_EQ(shape, toviGeometryPoint);
  // A count that is not known is no failure: the result is S_FALSE with -1, and a caller must not
  // take it for an empty table.
  EXPECT_EQ(features->FeatureCount(nullptr, &count), S_FALSE);
  EXPECT_EQ(count, -1);  // unknown: only TestQueryFunction counts its rows
  EXPECT_EQ(MakeTable("TestQueryFunction").Query<ITable>()->RowCount(nullptr, &count), S_OK);
  EXPECT_EQ(count, 60);
  // A function that does not describe its fields.
  const auto bare = MakeTable("TestTileFunction", {{u"HidesFields", true}}).Query<ITable>();
  EXPECT_EQ(bare->get_OIDFieldName(&text), S_OK);
  EXPECT_EQ(text.Text(), u"OBJECTID");
  ASSERT_TRUE(bare.Query<IFeatureClass>());
  // Without described fields the object still offers IFeatureClass, but it cannot tell the type or
  // the name of a shape. The identifier keeps its default name and can still be used in a clause.
  EXPECT_EQ(bare.Query<IFeatureClass>()->get_ShapeType(&shape), E_FAIL);
  EXPECT_EQ(bare.Query<IFeatureClass>()->get_ShapeFieldName(&text), E_FAIL);
  EXPECT_EQ(Find(bare, u"OBJECTID = 7"), "7");
}

TEST_F(FunctionTableTest, RefusesToBeEdited) {
  const auto features = MakeTable("TestTileFunction").Query<IFeatureClass>();
  ComPtr<IFeatureRow> feature;
  ComPtr<IRowValues> row;
  ComPtr<IFeatureCursor> cursor;
  EXPECT_EQ(features->CreateFeature(&feature), E_NOTIMPL);
  EXPECT_EQ(features->UpdateFeatures(/*filter=*/nullptr, /*recycling=*/VARIANT_TRUE, &cursor), E_NOTIMPL);
  EXPECT_EQ(features->InsertFeatures(/*buffering=*/VARIANT_TRUE, &cursor), E_NOTIMPL);
  // A buffer can be created, since it only holds values. Only storing it would change the table,
  // and that is what fails.
  ASSERT_EQ(features->CreateFeatureBuffer(&row), S_OK);
  EXPECT_EQ(row.Query<IRow>()->Store(), E_NOTIMPL);
  ASSERT_EQ(features->Search(/*filter=*/nullptr, /*recycling=*/VARIANT_TRUE, &cursor), S_OK);
  // A current row is needed first, so that the two refusals below come from the cursor being
  // read-only and not from a missing row.
  ASSERT_EQ(cursor->Next(&feature), S_OK);
  EXPECT_EQ(cursor->UpdateRow(feature), E_READONLY_CURSOR);
  EXPECT_EQ(cursor->DeleteRow(), E_READONLY_CURSOR);
}

TEST_F(FunctionTableTest, IsFoundByItsNameWhileItLives) {
  auto table = MakeTable("TestTileFunction", /*more=*/{}, /*name=*/u"");
  ComPtr<IName> name;
  ComPtr<IUnknown> opened;
  ASSERT_EQ(table.Query<IDataset>()->get_FullName(&name), S_OK);
  ASSERT_EQ(name->Open(&opened), S_OK);
  EXPECT_TRUE(IsSameObject(opened.Get(), table.Get()));
  // Both variables refer to the table, and either of them alone would keep it alive. Only after
  // both are cleared does the name have to make a table of its own.
  opened = nullptr;
  table = nullptr;
  ComPtr<IUnknown> copy;
  ASSERT_EQ(CloneThroughStream(name.Query<IUnknown>(), copy), S_OK) << "with the function and the features";
  ASSERT_EQ(copy.Query<IName>()->Open(&opened), S_OK);
  EXPECT_EQ(Find(opened.Query<ITable>(), u"OBJECTID = 7"), "7");
}

TEST_F(FunctionTableTest, NamesOpenTheirOwnTableEvenIfAnotherHasTheSameName) {
  // The name's text alone cannot tell these tables apart. One function implements
  // IVectorizationFunction2 and the other does not, which shows below whose table was opened.
  const auto first = MakeTable("TestTileFunction"), second = MakeTable("TestQueryFunction");  // both called "T"
  const auto open = [](const auto& name) {
    ComPtr<IUnknown> opened;
    EXPECT_EQ(name->Open(&opened), S_OK);
    return opened;
  };
  ComPtr<IName> name, copy;
  ASSERT_EQ(second.Query<IDataset>()->get_FullName(&name), S_OK);
  // A copy of the name must lead to the same living table as the original, and not to the first
  // table called "T".
  ASSERT_EQ(CloneAs(name.Get(), &copy), S_OK);
  EXPECT_TRUE(IsSameObject(open(name).Get(), second.Get()));
  EXPECT_TRUE(IsSameObject(open(copy).Get(), second.Get()));
  ASSERT_EQ(first.Query<IDataset>()->get_FullName(&name), S_OK);
  ComPtr<IRasterFunction> function;
  ASSERT_EQ(open(name).template Query<IRasterFunctionTable>()->get_Function(&function), S_OK);
  EXPECT_FALSE(function.Query<IVectorizationFunction2>());

  // The copied name answers questions about the shape itself, without being opened here.
  const auto about = copy.Query<IFeatureClassName>();
  toviGeometryType shape;
  BString field;
  ASSERT_TRUE(about);
  EXPECT_EQ(about->get_ShapeType(&shape), S_OK);
  EXPECT_EQ(shape, toviGeometryPoint);
  EXPECT_EQ(about->get_ShapeFieldName(&field), S_OK);
  EXPECT_EQ(field.Text(), u"Shape");
}

TEST_F(FunctionTableTest, ReturnsItsFootprint) {
  ComPtr<IFeatureClass> footprint;
  ComPtr<IFeatureRow> feature;
  ComPtr<IGeometry> shape;
  ComPtr<IEnvelope> envelope;
  char folder[] = "/tmp/footprint-XXXXXX";  // for the file with the footprint
  // mkdtemp replaces the X characters in the array itself, so folder holds the real path from here
  // on. The new folder has no other files, which makes the count below meaningful.
  setenv("TMPDIR", mkdtemp(folder), 1);
  const HRESULT result = MakeTable("TestTileFunction")->GetFootprintFeatureClass(&footprint);
  // The variable is removed before the result is checked, because a fatal assertion would leave
  // the test at once and later tests would write to this folder.
  unsetenv("TMPDIR");
  ASSERT_EQ(result, S_OK);
  // The feature class and its file are named after the time of their creation.
  BString name;
  EXPECT_EQ(footprint.Query<IDataset>()->get_Name(&name), S_OK);
  // Cutting off the leading "Trajectory" leaves only the digits, which are also the name of the
  // file.
  const std::string time = ToUtf8(name.Text()).substr(std::string("Trajectory").size());
  EXPECT_EQ(time.find_first_not_of("0123456789"), std::string::npos);
  EXPECT_TRUE(std::filesystem::exists(std::string(folder) + "/" + time + ".zdb"));
  // The count includes the folder itself, so 2 means exactly one file in it. The feature class is
  // read after this and has to work without the path.
  EXPECT_EQ(std::filesystem::remove_all(folder), 2u);
  ASSERT_EQ(footprint->GetFeature(1, &feature), S_OK);
  ASSERT_EQ(feature->get_ShapeCopy(&shape), S_OK);
  ASSERT_EQ(shape->get_Envelope(&envelope), S_OK);
  // The footprint covers the whole raster: it starts at -0.1 and has 11 columns of width 1, which
  // ends at 10.9.
  EXPECT_NEAR(CoordsOf(envelope).xmax, 10.9, 1e-9);
}

}  // namespace
}  // namespace tovi::test
