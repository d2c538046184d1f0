/*
 * Checks the read-only table that SimpleRasterTable puts over a source of rows. QuerySource
 * supplies rows for which the expected answers are known, and it counts the values that are
 * fetched, so the tests can judge how much was read as well as what was returned. The table is
 * created without a source, and the tests that need rows call Init first; one test leaves it out
 * to look at the empty state. Requests that cannot be met have to end in a specific error code,
 * and changes are refused.
 */
#include "framework/SimpleRasterTable.h"
#include "platform/host/tables/TableFile.h"
#include "tests/Folders.h"
#include "tests/Queries.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

// The rows of tests/Queries.h. Counts the values that the table reads.
class QuerySource final : public Object<IRasterRowSource> {
 public:
  HRESULT get_Fields(IFields** out) override { return CopyToOut(m_fields, out); }
  HRESULT get_HasOID(VARIANT_BOOL* out) override { return SetOut(VARIANT_TRUE, out); }
  HRESULT get_OIDFieldName(BSTR* out) override { return CopyToOut(u"OBJECTID", out); }
  HRESULT get_RowCount(std::int32_t* out) override { return SetOut(static_cast<std::int32_t>(m_rows.size()), out); }
  HRESULT get_Value(std::int32_t row, std::int32_t field, VARIANT* out) override {
    // Counts single values and not rows: one row costs as many as it has fields.
    ++valuesRead;
    // An index outside the rows or fields makes at throw, so a table that asks for such a value
    // cannot go unnoticed.
    return VariantCopy(out, m_rows.at(static_cast<std::size_t>(row)).at(static_cast<std::size_t>(field)));
  }
  int valuesRead = 0;

 private:
  const ComPtr<Fields> m_fields = QueryFields();
  const std::vector<RowValues> m_rows = QueryRows();
};

class SimpleRasterTableTest : public ::testing::Test {
 protected:
  const ComPtr<QuerySource> source = Make<QuerySource>();
  const ComPtr<ITable> table = Create<ITable>(CLSID_SimpleRasterTable);
  // An ASSERT that fails here leaves only this function. The test that called it goes on, now with
  // a failure recorded.
  void Init() { ASSERT_EQ(table.Query<ISimpleRasterTable>()->Init(u"T", source), S_OK); }
};

TEST_F(SimpleRasterTableTest, AnswersQueriesLikeSqlite) {
  Init();
  ExpectAnswers(table);
}

TEST_F(SimpleRasterTableTest, ReadsOnlyListedRows) {
  Init();
  Variant identifiers = MakeArray(VT_I4, 4);
  // The list is unsorted, has 5 twice, and names a row that does not exist. The cursor returns
  // existing rows once and in ascending order, which gives 2 and 5.
  const std::int32_t listed[] = {5, 2, 5, 1000};
  std::copy(std::begin(listed), std::end(listed), ArrayElements<std::int32_t>(identifiers, VT_I4).begin());
  ComPtr<ICursor> cursor;
  ASSERT_EQ(table->GetRows(identifiers, /*recycling=*/VARIANT_FALSE, &cursor), S_OK);
  EXPECT_EQ(IdentifiersOf(cursor), "2 5");
  EXPECT_EQ(source->valuesRead, 2 * 6);  // two rows with six fields
}

TEST_F(SimpleRasterTableTest, RefusesRowsThatItCannotHave) {
  Init();
  ComPtr<IRow> row;
  // The source has 60 rows, so 60 is one past the last index and -1 lies before the first.
  EXPECT_EQ(table->GetRow(60, &row), E_FAIL);
  EXPECT_EQ(table->GetRow(-1, &row), E_FAIL);
  // 2^32 does not fit into the 32 bits with which the source numbers its rows. Cut to its lower
  // half it would be 0 and return a wrong row, so it has an error code of its own.
  EXPECT_EQ(table->GetRow(std::int64_t{1} << 32, &row), E_VALUE_32BIT);
  EXPECT_NE(ErrorText().find(u"4294967296"), String::npos) << ToUtf8(ErrorText());
  const auto wide = Make<IdentifierSet>();
  wide->Add(std::int64_t{1} << 32);
  ComPtr<ICursor> cursor;
  EXPECT_EQ(table->Search(MakeQueryFilter({.identifiers = wide}), /*recycling=*/VARIANT_FALSE, &cursor), E_VALUE_32BIT);
  // The refusals happen before anything is fetched from the source.
  EXPECT_EQ(source->valuesRead, 0);
}

TEST_F(SimpleRasterTableTest, IsEmptyWithoutASource) {
  std::int64_t count = -1;
  ComPtr<ICursor> cursor;
  VARIANT_BOOL flag;
  EXPECT_EQ(table->RowCount(/*filter=*/nullptr, &count), S_OK);
  EXPECT_EQ(count, 0);
  ASSERT_EQ(table->Search(/*filter=*/nullptr, /*recycling=*/VARIANT_FALSE, &cursor), S_OK);
  EXPECT_EQ(IdentifiersOf(cursor), "");
  // Counting and searching work without a source and find nothing, but whether there are
  // identifiers is a question that fails until there is one.
  EXPECT_EQ(table->get_HasOID(&flag), E_FAIL);
  EXPECT_EQ(table.Query<ISimpleRasterTable>()->Init(u"T", /*source=*/nullptr), E_INVALIDARG);
}

TEST_F(SimpleRasterTableTest, IsCopiedIntoMemory) {
  Init();
  ComPtr<IDataset> copy;
  ASSERT_EQ(table.Query<IDataset>()->Copy(u"Copy", /*workspace=*/nullptr, &copy), S_OK);
  ComPtr<ICursor> cursor;
  ASSERT_EQ(
      copy.Query<ITable>()->Search(MakeQueryFilter({.whereClause = u"i = 9"}), /*recycling=*/VARIANT_FALSE, &cursor),
      S_OK);
  ComPtr<ICursor> original;
  ASSERT_EQ(table->Search(MakeQueryFilter({.whereClause = u"i = 9"}), /*recycling=*/VARIANT_FALSE, &original), S_OK);
  // This compares the lengths of the two lists of identifiers and not the identifiers, so the copy
  // may number its rows differently.
  EXPECT_EQ(IdentifiersOf(cursor).size(), IdentifiersOf(original).size());
}

class TableInAFolder : public FolderTest {};

TEST_F(TableInAFolder, IsCopiedIntoAFile) {
  const auto table = Create<ITable>(CLSID_SimpleRasterTable);
  ASSERT_EQ(table.Query<ISimpleRasterTable>()->Init(u"T", Make<QuerySource>()), S_OK);
  const auto dataset = table.Query<IDataset>();
  ComPtr<IDataset> copy;
  ComPtr<BasicTable> stored;
  std::int64_t count = 0;
  ASSERT_EQ(dataset->Copy(u"Classes", Workspace(), &copy), S_OK) << ToUtf8(ErrorText());
  // The file gets the name of the copy with the extension added, in the folder of the workspace.
  ASSERT_EQ(OpenTableFile(PathOf(u"Classes.zdb"), stored), S_OK);
  EXPECT_EQ(stored->RowCount(/*filter=*/nullptr, &count), S_OK);
  EXPECT_EQ(count, 60);
  // The name is now taken. Copying again fails and does not overwrite the file.
  EXPECT_EQ(dataset->Copy(u"Classes", Workspace(), &copy), E_FILE_EXISTS);
  // The name must not contain a path, since this one would put the file outside the workspace.
  EXPECT_EQ(dataset->Copy(u"../Classes", Workspace(), &copy), E_INVALIDARG);
}

TEST_F(SimpleRasterTableTest, RefusesChanges) {
  Init();
  const auto dataset = table.Query<IDataset>();
  VARIANT_BOOL flag = VARIANT_TRUE;
  EXPECT_EQ(dataset->CanDelete(&flag), S_FALSE);
  EXPECT_FALSE(flag);
  EXPECT_EQ(dataset->Delete(), E_FAIL);
  EXPECT_EQ(dataset->Rename(u"U"), E_FAIL);
  ComPtr<ICursor> cursor;
  EXPECT_EQ(table->Insert(/*buffering=*/VARIANT_FALSE, &cursor), E_NOTIMPL);
  // An update cursor can be opened and read. The refusal comes only when a row is to be changed
  // through it.
  ASSERT_EQ(table->Update(/*filter=*/nullptr, /*recycling=*/VARIANT_FALSE, &cursor), S_OK);
  EXPECT_EQ(cursor->DeleteRow(), E_READONLY_CURSOR);
}

TEST_F(SimpleRasterTableTest, RefusesAMissingOutPointer) {
  Init();
  ComPtr<ICursor> cursor;
  ASSERT_EQ(table->Search(/*filter=*/nullptr, /*recycling=*/VARIANT_FALSE, &cursor), S_OK);
  // The calls run while the array is filled, and their results are compared afterwards. The cursor
  // has to exist by then, because its Next is one of them.
  const HRESULT results[] = {
      table->Search(/*filter=*/nullptr, /*recycling=*/VARIANT_FALSE, static_cast<ICursor**>(nullptr)),
      table->GetRow(0, nullptr),
      table->RowCount(/*filter=*/nullptr, nullptr),
      table->FindField(u"i", nullptr),
      table->Select(nullptr, /*type=*/1, /*option=*/1, nullptr, nullptr),
      cursor->Next(nullptr),
      table.Query<IDataset>()->get_Type(nullptr)};
  for (const HRESULT result : results) EXPECT_EQ(result, E_POINTER);
}

}  // namespace
}  // namespace tovi::test
