/*
 * Walks the items of a small raster catalog and checks which of their functions are asked for
 * records, and with which query. SetUp fills the table with items 1 to 3. A test then starts the
 * enumeration with Init or InitTile and advances it with Next or NextFunction until S_FALSE. The
 * test function returns the query it was given as a record, so ReceivedQuery can show what reached
 * it. The interfaces used for this belong to one object and share its position.
 */
#include "framework/EnumRecordSet.h"
#include "tests/Queries.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

// A catalog of three items. The functions of the first and the last item's rasters return records.
class EnumRecordSetTest : public ::testing::Test {
 protected:
  // TestQueryFunction comes from this library, so it must be loaded before SetUp creates the first
  // function.
  static void SetUpTestSuite() { ASSERT_EQ(LoadClassLibrary(BuiltFile("libquarnel_test_functions.so")), S_OK); }

  void SetUp() override {
    const char* names[] = {"TestQueryFunction", "ArithmeticFunction", "TestQueryFunction"};
    for (std::int32_t i = 0; i < 3; ++i) {
      // The rasters start at 0, 10 and 20, leaving gaps between them, so that a window can select
      // a single item.
      const auto raster =
          MakeRaster({.columns = 2, .rows = 2, .type = rstU8, .bands = {Values(4, 0)}, .left = 10.0 * i, .top = 2});
      ComPtr<BasicRasterDataset> dataset;
      ASSERT_EQ(MakeFunctionDataset(CreateFunction(names[i]),
                                    CreateArguments(names[i], {{u"Raster", ValueOf(raster)},
                                                               {u"Raster2", 1},
                                                               {u"Table", Variant(QueryTable()->Identity())}}),
                                    dataset),
                S_OK);
      ComPtr<IRow> row;
      ASSERT_EQ(items->CreateRow(&row), S_OK);
      // Field 0 is the identifier, which the table assigns. The tests rely on it counting 1, 2, 3
      // in the order of this loop.
      row->put_Value(1, Variant(/*primary=*/1));
      row->put_Value(2, Variant(dataset->Identity()));
      row->put_Value(3, Variant(MakeEnvelope(raster->view.grid.extent)));
      // Minimum and maximum are equal, so the items have the depths 0, 1 and 2.
      row->put_Value(4, Variant(i));
      row->put_Value(5, Variant(i));
      ASSERT_EQ(row->Store(), S_OK);
    }
  }

  // Returns the query that the item's function received, which it returns as its record: the identifier before its
  // first record, which is the item's number times 2^20, and the clause.
  static std::string ReceivedQuery(IRecordSet* records) {
    ComPtr<ICursor> cursor;
    ComPtr<IRow> row;
    Variant base, clause;
    // A missing record and a failure give the same text, which differs from each expected query.
    if (Failed(records->get_Cursor(/*recycling=*/VARIANT_FALSE, &cursor)) || cursor->Next(&row) != S_OK)
      return "nothing";
    row->get_Value(0, &base);
    row->get_Value(1, &clause);
    return ToUtf8(To<String>(base) + u" " + To<String>(clause));
  }

  // The order of the fields fixes the indices that SetUp uses. A new table is made for each test,
  // so the identifiers begin at 1 again.
  const ComPtr<BasicTable> items =
      MakeMemoryTable(MakeFields({{.name = u"OBJECTID", .type = toviFieldOID},
                                  {.name = u"Category", .type = toviFieldInteger},
                                  {.name = u"Raster", .type = toviFieldRaster},
                                  {.name = u"Shape", .type = toviFieldGeometry, .geometryType = toviGeometryPolygon},
                                  {.name = u"Depth_Min", .type = toviFieldDouble},
                                  {.name = u"Depth_Max", .type = toviFieldDouble}}));
  // The three pointers are interfaces of one object: what is started through `init` is continued
  // through the other two.
  const ComPtr<IEnumRecordSetInit> init = Create<IEnumRecordSetInit>(CLSID_EnumRecordSet);
  const ComPtr<IEnumRecordSet> records = init.Query<IEnumRecordSet>();
  const ComPtr<IEnumRecordSet2> functions = init.Query<IEnumRecordSet2>();
  ComPtr<IRecordSet> found;
};

TEST_F(EnumRecordSetTest, ReturnsTheRecordsOfOneItemAfterTheOther) {
  // Before Init there is nothing to enumerate, which is an error and not an empty result.
  EXPECT_EQ(records->Next(&found), E_PENDING);
  VARIANT_BOOL isFiltered = VARIANT_TRUE;
  ASSERT_EQ(init->Init(items, /*records=*/nullptr, /*properties=*/nullptr), S_OK);
  EXPECT_EQ(functions->get_IsFiltered(&isFiltered), S_OK);
  EXPECT_FALSE(isFiltered);
  ASSERT_EQ(records->Next(&found), S_OK);
  // The first item's records begin at 1 * 2^20 = 1048576 and the third item's at 3 * 2^20 =
  // 3145728. The text ends with a space because the clause is empty. The second item is passed
  // over as its function returns no records.
  EXPECT_EQ(ReceivedQuery(found), "1048576 ");
  ASSERT_EQ(records->Next(&found), S_OK);
  EXPECT_EQ(ReceivedQuery(found), "3145728 ");
  EXPECT_EQ(records->Next(&found), S_FALSE);
  // The end is reported once. After that the enumerator is as it was before Init, so a caller must
  // stop at S_FALSE.
  EXPECT_EQ(records->Next(&found), E_PENDING);
}

// Depth_Min and Depth_Max of an item show whether a record's Depth can fulfil the clause.
TEST_F(EnumRecordSetTest, SkipsItemsWithoutSelectedRecords) {
  const auto filter = MakeQueryFilter({.whereClause = u"Depth > 1 OR Depth = 1"});
  VARIANT_BOOL isFiltered = VARIANT_FALSE;
  ASSERT_EQ(init->Init(items, filter, /*properties=*/nullptr), S_OK);
  EXPECT_EQ(functions->get_IsFiltered(&isFiltered), S_OK);
  EXPECT_TRUE(isFiltered);
  // Item 1 has depth 0 and cannot fulfil either part. Item 2 has depth 1 and could, but its
  // function has no records. Item 3 has depth 2 and receives the whole clause, since only its
  // records can decide it.
  ASSERT_EQ(records->Next(&found), S_OK);
  EXPECT_EQ(ReceivedQuery(found), "3145728 Depth > 1 OR Depth = 1");
  EXPECT_EQ(records->Next(&found), S_FALSE);

  const auto identifiers = Make<IdentifierSet>();
  // Dividing the identifier by 2^20 gives item 1, with 5 as the rest, so the other items need not
  // be asked.
  identifiers->Add((std::int64_t{1} << 20) + 5);
  // Init may be called again on the same object and starts from the first item.
  ASSERT_EQ(init->Init(items, MakeQueryFilter({.identifiers = identifiers}), /*properties=*/nullptr), S_OK);
  ASSERT_EQ(records->Next(&found), S_OK);
  EXPECT_EQ(ReceivedQuery(found), "1048576 ");
  EXPECT_EQ(records->Next(&found), S_FALSE);
}

// A host may use the items' statistics of their records only if no record is filtered out. TrajectoryID is the
// identifier of an item, so it selects all records of some items.
TEST_F(EnumRecordSetTest, TellsWhetherItemsReturnAllTheirRecords) {
  // The set stays empty. It still counts as a filter, unlike a query without a set.
  const auto identifiers = Make<IdentifierSet>();
  const std::pair<ComPtr<QueryFilter>, bool> cases[] = {
      {MakeQueryFilter({}), false},
      {MakeQueryFilter({.whereClause = u"TrajectoryID IN (1, 3)"}), false},
      {MakeQueryFilter({.whereClause = u"TrajectoryID = 3 AND Depth > 1"}), true},
      {MakeQueryFilter({.whereClause = u"Name = 'x'"}), true},  // a field that only the records have
      {MakeQueryFilter({.identifiers = identifiers}), true},
      {MakeQueryFilter({.geometry = MakeEnvelope({0, 0, 1, 1})}), true},
  };
  for (const auto& [filter, expected] : cases) {
    VARIANT_BOOL isFiltered = VARIANT_FALSE;
    ASSERT_EQ(init->Init(items, filter, /*properties=*/nullptr), S_OK);
    EXPECT_EQ(functions->get_IsFiltered(&isFiltered), S_OK);
    EXPECT_EQ(isFiltered != VARIANT_FALSE, expected) << ToUtf8(filter->terms.whereClause);
  }
  // A clause that cannot be parsed is reported by Init, before an item is read.
  EXPECT_EQ(init->Init(items, MakeQueryFilter({.whereClause = u"Depth >"}), /*properties=*/nullptr), E_WHERE_CLAUSE);
}

TEST_F(EnumRecordSetTest, ReturnsFunctionsWhoseQueryHasBegun) {
  const auto filter = MakeQueryFilter({.whereClause = u"TrajectoryID = 3"});
  ASSERT_EQ(init->Init(items, filter, /*properties=*/nullptr), S_OK);
  ComPtr<IRow> item;
  ComPtr<IVectorizationFunction> function;
  std::int64_t number = 0;
  ASSERT_EQ(functions->NextFunction(&item, &function), S_OK);
  EXPECT_EQ(item->get_OID(&number), S_OK);
  EXPECT_EQ(number, 3);
  EXPECT_EQ(function.Query<IVectorizationFunction2>()->get_Count(&number), S_OK);
  // The function's query has already begun when it is returned, so its count can be read at once.
  EXPECT_EQ(number, 60) /* all rows of QueryTable */ << "the clause for items is not passed to their functions";
  // The condition on items is dropped for the function only. The caller's filter must keep it, as
  // the caller may use it again.
  EXPECT_EQ(filter->terms.whereClause, u"TrajectoryID = 3");
  EXPECT_EQ(functions->NextFunction(&item, &function), S_FALSE);
}

TEST_F(EnumRecordSetTest, FindsTheItemsUnderAWindow) {
  const auto raster = MakeRaster({.columns = 30, .rows = 2, .type = rstU8, .bands = {Values(60, 0)}, .top = 2});
  // The third and fourth numbers are exclusive ends: the window covers columns 20 and 21, where
  // the third item lies, and the other one has no width.
  const PixelRectangle window{20, 0, 22, 2}, empty{5, 0, 5, 2};
  ASSERT_EQ(init->InitTile(items, &window, raster, /*properties=*/nullptr), S_OK);
  ASSERT_EQ(records->Next(&found), S_OK);
  // Next succeeds with a null record set here, so callers have to check the pointer as well as the
  // result.
  EXPECT_FALSE(found) << "the item is found, but has no points in the window";
  EXPECT_EQ(records->Next(&found), S_FALSE);
  EXPECT_EQ(init->InitTile(items, &empty, raster, /*properties=*/nullptr), S_FALSE);
  EXPECT_EQ(init->InitTile(items, &window, /*raster=*/nullptr, /*properties=*/nullptr), E_INVALIDARG);
}

TEST_F(EnumRecordSetTest, SumsAFieldOfTheItems) {
  ASSERT_EQ(init->Init(items, /*records=*/nullptr, /*properties=*/nullptr), S_OK);
  std::int64_t sum = 0;
  // An unknown field fails without using up the items, because the next call still sums them.
  EXPECT_EQ(functions->SumField(u"Height", &sum), E_FAIL);
  EXPECT_EQ(functions->SumField(u"Category", &sum), S_OK);
  // Each of the three items has the category 1. The second one counts too, although its function
  // returns no records.
  EXPECT_EQ(sum, 3);
  // Summing has moved the enumeration to its end. Init is needed before records can be read.
  EXPECT_EQ(records->Next(&found), S_FALSE);
}

}  // namespace
}  // namespace tovi::test
