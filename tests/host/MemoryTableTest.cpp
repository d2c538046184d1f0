#include "platform/host/tables/MemoryTable.h"

#include "tests/Queries.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

TEST(MemoryTableTest, AnswersQueriesLikeSqlite) { ExpectAnswers(QueryTable()); }

class Places : public ::testing::Test {
 protected:
  // Inserts four towns.
  void SetUp() override {
    ComPtr<ICursor> cursor;
    ASSERT_EQ(table->Insert(/*buffering=*/VARIANT_TRUE, &cursor), S_OK);
    std::int32_t number = 0;
    for (const char16_t* name : {u"Aa", u"Bonn", u"Calw", u"Daun"}) {
      ComPtr<IRowValues> row;
      ASSERT_EQ(table->CreateRowBuffer(&row), S_OK);
      EXPECT_EQ(row->put_Value(1, Variant(name)), S_OK);
      EXPECT_EQ(row->put_Value(2, Variant(u"12.5")), S_OK);
      Variant identifier;
      EXPECT_EQ(cursor->InsertRow(row, &identifier), S_OK);
      EXPECT_EQ(identifier.lVal, ++number);
    }
    EXPECT_EQ(cursor->Flush(), S_OK);
  }
  std::string Find(const char16_t* clause) {
    ComPtr<ICursor> cursor;
    EXPECT_EQ(table->Search(MakeQueryFilter({.whereClause = clause}), /*recycling=*/VARIANT_FALSE, &cursor), S_OK);
    return IdentifiersOf(cursor);
  }

  const ComPtr<BasicTable> table = MakeMemoryTable(MakeFields({{.name = u"OBJECTID", .type = toviFieldOID},
                                                               {.name = u"Name", .type = toviFieldText},
                                                               {.name = u"Size", .type = toviFieldDouble}}));
};

TEST_F(Places, ValuesAreConvertedToTheTypeOfTheirField) {
  ComPtr<IRow> row;
  ASSERT_EQ(table->GetRow(2, &row), S_OK);
  Variant value;
  EXPECT_EQ(row->get_Value(0, &value), S_OK);
  EXPECT_TRUE(IsEqual(value, Variant(2)));
  EXPECT_EQ(row->get_Value(2, &value), S_OK);
  EXPECT_EQ(value.vt, VT_R8);
  EXPECT_EQ(value.dblVal, 12.5);
  EXPECT_EQ(row->put_Value(2, Variant(u"large")), DISP_E_TYPEMISMATCH);
  EXPECT_EQ(row->get_Value(2, &value), S_OK);
  EXPECT_EQ(value.dblVal, 12.5);
  EXPECT_EQ(row->get_Value(3, &value), E_INVALIDARG);
  EXPECT_EQ(table->GetRow(9, &row), E_FAIL);
  EXPECT_FALSE(row);
}

TEST_F(Places, CursorsReturnTheRowsFromBeforeAnEdit) {
  ComPtr<ICursor> before, edit;
  ASSERT_EQ(table->Search(/*filter=*/nullptr, /*recycling=*/VARIANT_TRUE, &before), S_OK);
  ASSERT_EQ(table->Update(MakeQueryFilter({.whereClause = u"Name >= 'C'"}), /*recycling=*/VARIANT_FALSE, &edit), S_OK);
  ComPtr<IRow> row;
  ASSERT_EQ(edit->Next(&row), S_OK);
  EXPECT_EQ(row->put_Value(1, Variant(u"Celle")), S_OK);
  EXPECT_EQ(edit->UpdateRow(row), S_OK);
  ASSERT_EQ(edit->Next(&row), S_OK);
  EXPECT_EQ(edit->DeleteRow(), S_OK);
  EXPECT_EQ(IdentifiersOf(before), "1 2 3 4");
  EXPECT_EQ(Find(u""), "1 2 3");
  EXPECT_EQ(Find(u"Name = 'Celle'"), "3");
  EXPECT_EQ(before->DeleteRow(), E_READONLY_CURSOR);
  // Identifiers are never reused.
  ComPtr<IRow> added;
  std::int64_t identifier = 0;
  ASSERT_EQ(table->CreateRow(&added), S_OK);
  EXPECT_EQ(added->Store(), S_OK);
  EXPECT_EQ(added->get_OID(&identifier), S_OK);
  EXPECT_EQ(identifier, 5);
}

TEST_F(Places, RefusesInvalidClausesAndIdentifiers) {
  const std::pair<const char16_t*, HRESULT> cases[] = {{u"Name = ", E_WHERE_CLAUSE},
                                                       {u"Name LIKE Name", E_WHERE_CLAUSE},
                                                       {u"-Name = 1", E_WHERE_CLAUSE},
                                                       {u"Height > 5", E_UNKNOWN_COLUMN},
                                                       {u"Size = (SELECT MIN(Size) FROM Other)", E_WHERE_CLAUSE}};
  for (const auto& [clause, code] : cases) {
    ComPtr<ICursor> cursor;
    EXPECT_EQ(table->Search(MakeQueryFilter({.whereClause = clause}), /*recycling=*/VARIANT_FALSE, &cursor), code)
        << ToUtf8(clause);
    EXPECT_FALSE(cursor);
  }
  ComPtr<ICursor> cursor;
  EXPECT_EQ(table->GetRows(Variant(5), /*recycling=*/VARIANT_FALSE, &cursor), E_INVALIDARG);  // not an array
  EXPECT_FALSE(table.Query<IFeatureClass>());                                                 // the table has no shapes
}

TEST_F(Places, ListedRowsComeOnceAndAscending) {
  Variant identifiers = MakeArray(VT_I8, 4);
  const std::int64_t listed[] = {3, 1, 3, std::int64_t{1} << 40};
  std::copy(std::begin(listed), std::end(listed), ArrayElements<std::int64_t>(identifiers, VT_I8).begin());
  ComPtr<ICursor> cursor;
  ASSERT_EQ(table->GetRows(identifiers, /*recycling=*/VARIANT_FALSE, &cursor), S_OK);
  EXPECT_EQ(IdentifiersOf(cursor), "1 3");
}

TEST(MemoryTableTest, FindsShapesInTheReferenceOfTheFilter) {
  const auto degrees = MakeSpatialReference("EPSG:4326"), metres = MakeSpatialReference("EPSG:3857");
  const auto table = MakeMemoryTable(MakeFields(
      {{.name = u"Shape", .type = toviFieldGeometry, .geometryType = toviGeometryPoint, .reference = degrees}}));
  for (const double x : {8.0, 9.0}) {
    ComPtr<IRow> row;
    ASSERT_EQ(table->CreateRow(&row), S_OK);
    EXPECT_EQ(row.Query<IFeatureRow>()->putref_Shape(MakePoint(x, 0, degrees)), S_OK);
    EXPECT_EQ(row->Store(), S_OK);
  }
  // 9 degrees are 1001875.4 metres.
  const auto filter = MakeQueryFilter({.geometry = MakeEnvelope({1001875, -1, 1001876, 1}, metres)});
  filter->putref_OutputReference(metres);
  ComPtr<IFeatureCursor> cursor;
  ComPtr<IFeatureRow> feature;
  ASSERT_EQ(table->Search(filter, /*recycling=*/VARIANT_FALSE, &cursor), S_OK);
  ASSERT_EQ(cursor->Next(&feature), S_OK);
  ComPtr<IGeometry> shape;
  ASSERT_EQ(feature->get_ShapeCopy(&shape), S_OK);
  double x = 0;
  shape.Query<IMapPoint>()->get_X(&x);
  EXPECT_NEAR(x, 1001875.417, 0.001);
  EXPECT_EQ(cursor->Next(&feature), S_FALSE);
  filter->putref_Geometry(MakeEnvelope({}));  // an empty area contains nothing
  ASSERT_EQ(table->Search(filter, /*recycling=*/VARIANT_FALSE, &cursor), S_OK);
  EXPECT_EQ(cursor->Next(&feature), S_FALSE);
}

}  // namespace
}  // namespace tovi::test
