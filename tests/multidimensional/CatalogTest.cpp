/*
 * Checks the two directions between a cube and a catalog, a table with one row per item and
 * columns for its variable and dimensions. Definitions of slices are turned into where clauses,
 * whose text is compared exactly. Rows are turned into a cube description, and the clause of each
 * resulting slice is then run against the same table to show that both directions agree.
 */
#include "platform/host/multidimensional/CatalogClauses.h"
#include "platform/host/tables/MemoryTable.h"
#include "platform/host/tables/QueryFilter.h"
#include "tests/multidimensional/Cubes.h"

namespace tovi::test {
namespace {

// The order of the fields matters, because rows are built below as plain lists of values in this
// order.
ComPtr<Fields> CatalogFields() {
  return MakeFields({{.name = u"OBJECTID", .type = toviFieldOID},
                     {.name = u"Variable"},
                     {.name = u"StdTime", .type = toviFieldDate},
                     {.name = u"StdTime_Max", .type = toviFieldDate},
                     {.name = u"Depth", .type = toviFieldDouble}});
}

TEST(CatalogClauseTest, DefinitionsBecomeClauses) {
  const CubeInfo months = Months(), sea = Sea();
  const auto fields = CatalogFields();
  // One range and one single day. The range is matched by its start and its end column, the single
  // day by the start column alone.
  const SliceDefinition january{{{u"rain", u"StdTime", {{43831, 43862}, {43895, 43895}}}}};
  // The recurring March, in the form that the grouping by recurring periods produces.
  const DimensionValue everyMarch{-7000001, 3};
  const SliceDefinition range{{{u"*", u"Depth", {{5, 20.5}}}}};
  const struct {
    SliceDefinition definition;
    // With a cube, a range is replaced by the stored values that it matches. In Sea, 5 to 20.5
    // leaves the depth 10 for temp, while salt and floor have no depth and are selected by name
    // alone. Without a cube, the range itself becomes the condition.
    const CubeInfo* cube;
    // With fields, a date column is compared with a timestamp and a condition on an absent column
    // is dropped. Without them, dates are written as plain numbers.
    IFields* fields;
    ClauseOptions options;
    // A depth that the cube lacks gives 1 = 0, which selects no row, since an empty clause would
    // not restrict anything. Quotes in values are doubled and a column name that is not a plain
    // word is put in double quotes, so neither can add conditions of its own.
    const char16_t* clause;
  } cases[] = {
      {{}, nullptr, nullptr, {}, u""},
      {january,
       &months,
       nullptr,
       {},
       u"(Variable = 'rain' AND ((StdTime = 43831 AND StdTime_Max = 43862) OR StdTime = 43895))"},
      {january,
       &months,
       fields,
       {.hasVariableField = false},
       u"((StdTime = TIMESTAMP '2020-01-01 00:00:00.000' AND StdTime_Max = TIMESTAMP '2020-02-01 00:00:00.000') OR "
       u"StdTime = TIMESTAMP '2020-03-05 00:00:00.000')"},
      {january, nullptr, nullptr, {.timeField = u""}, u"Variable = 'rain'"},
      {range, nullptr, nullptr, {}, u"(Depth >= 5 AND Depth <= 20.5)"},
      {range, nullptr, nullptr, {.usesBetween = true}, u"Depth BETWEEN 5 AND 20.5"},
      {range, &sea, fields, {}, u"((Variable = 'temp' AND Depth = 10) OR Variable = 'salt' OR Variable = 'floor')"},
      {{{{u"*", u"Member", Points({3})}}}, nullptr, fields, {}, u""},     // field does not exist
      {{{{u"*", u"StdTime", {everyMarch}}}}, nullptr, nullptr, {}, u""},  // its dates are no range
      {{{{u"temp", u"Depth", Points({7})}}}, &sea, nullptr, {}, u"1 = 0"},
      {{{{u"salt", u"OBJECTID", Points({3})}}}, &sea, fields, {}, u"(Variable = 'salt' AND OBJECTID = 3)"},
      {{{{u"x' OR 'a' = 'a"}}}, nullptr, nullptr, {}, u"Variable = 'x'' OR ''a'' = ''a'"},
      {{{{u"", u"a = 1 OR b", Points({3})}}}, nullptr, nullptr, {}, u"\"a = 1 OR b\" = 3"},
  };
  for (const auto& c : cases)
    EXPECT_EQ(ToUtf8(ConstructQueryExpression(c.definition, c.cube, c.fields, c.options)), ToUtf8(c.clause));
}

TEST(CatalogClauseTest, RowsBecomeACubeInfo) {
  RowMap rows;
  const auto add = [&](std::int32_t id, const Variant& variable, const Variant& time, const Variant& end,
                       const Variant& depth) {
    // The values follow the order of CatalogFields, and the identifier is both the key of the row
    // and its first value.
    rows[id] = std::make_shared<RowValues>(RowValues{Variant(id), variable, time, end, depth});
  };
  // Variable b comes first in the rows and stays first in the cube, but its times are sorted, so
  // 43831.5 from row 3 precedes 43832. The empty depth of row 4 adds no value, and row 5 has no
  // variable and is left out.
  add(1, u"b", Variant::Date(43832), {}, 10.0);
  add(2, u"a", Variant::Date(43831), Variant::Date(43862), 5.0);
  add(3, u"b", Variant::Date(43831.5), {}, 10.0);
  add(4, u"b", Variant::Date(43832), {}, {});
  add(5, {}, Variant::Date(1), {}, {});
  const auto table = MakeMemoryTable(CatalogFields(), u"Buoys", rows);
  CubeInfo cube;
  ASSERT_EQ(ComputeMultidimensionalInfo(table, /*filter=*/nullptr, /*variable=*/u"", u"StdTime, Depth", cube), S_OK);
  ASSERT_EQ(cube.variables.size(), 2U);
  EXPECT_EQ(cube.variables[0].name, u"b");
  EXPECT_EQ(cube.variables[0].dimensions[0].values, Points({43831.5, 43832}));
  EXPECT_EQ(cube.variables[0].dimensions[1].values, Points({10}));
  EXPECT_EQ(cube.variables[1].dimensions[0].values, (std::vector<DimensionValue>{{43831, 43862}}));
  // The clause of each slice finds its rows.
  const auto fields = CatalogFields();
  // The slices are b at two times and a at one. Row 4 has the same time as row 1 but no depth, so
  // the clause with Depth = 10 must not count it.
  for (const Slice& slice : MatchSlices(cube, {}).Slices()) {
    std::int64_t count = 0;
    const String clause = ConstructQueryExpression(cube.DefinitionOf(slice), &cube, fields);
    EXPECT_EQ(table->RowCount(MakeQueryFilter({.whereClause = clause}), &count), S_OK);
    EXPECT_EQ(count, 1) << ToUtf8(clause);
  }
  EXPECT_EQ(ComputeMultidimensionalInfo(table, /*filter=*/nullptr, /*variable=*/u"", u"Member", cube), E_INVALIDARG);
  // No row passes this filter. That is no error, but S_FALSE with an empty cube.
  EXPECT_EQ(ComputeMultidimensionalInfo(table, MakeQueryFilter({.whereClause = u"OBJECTID > 9"}), /*variable=*/u"",
                                        /*dimensions=*/u"", cube),
            S_FALSE);
  EXPECT_TRUE(cube.variables.empty());
}

}  // namespace
}  // namespace tovi::test
