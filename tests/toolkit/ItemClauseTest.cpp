#include "platform/toolkit/catalogs/ItemClause.h"

#include <gtest/gtest.h>

#include <set>

#include "platform/host/tables/MemoryTable.h"
#include "tests/Queries.h"

namespace tovi::test {
namespace {

TEST(ItemClauseTest, KeepsItemsThatMayHoldARecord) {
  const auto items = MakeFields({{.name = u"OBJECTID", .type = toviFieldOID},
                                 {.name = u"Depth_Min", .type = toviFieldDouble},
                                 {.name = u"Depth_Max", .type = toviFieldDouble},
                                 {.name = u"StartTime", .type = toviFieldDate},
                                 {.name = u"EndTime", .type = toviFieldDate}});
  const std::pair<const char16_t*, const char16_t*> cases[] = {
      // The identifier of a record is 2^20 · item + its number in the item: 5242881 is the first record of item 5, and
      // 3145730 the second one of item 3.
      {u"OBJECTID = 5242881", u"OBJECTID = 5"},
      {u"OBJECTID > 3145730", u"OBJECTID >= 3"},
      {u"5242881 > OBJECTID", u"OBJECTID <= 5"},
      {u"OBJECTID <> 5242881", nullptr},
      {u"Depth = 1 OR OBJECTID IN (1048577, 1048578, 3145729)",
       u"Depth_Min <= 1 AND Depth_Max >= 1 OR OBJECTID IN (1, 3)"},
      {u"Depth IN (10, -20, 30)", u"Depth_Min <= 30 AND Depth_Max >= -20"},
      {u"Depth NOT IN (10, 20)", nullptr},
      {u"Depth IS NULL", nullptr},
      {u"Depth >= 5 AND Name = 'x'", u"Depth_Max >= 5"},
      {u"Depth >= 5 OR Name = 'x'", nullptr},
      {u"NOT (Depth < 5 OR Name = 'x')", u"Depth_Max >= 5"},
      {u"Depth BETWEEN 1 AND 2", u"Depth_Max >= 1 AND Depth_Min <= 2"},
      {u"Depth NOT BETWEEN 1 AND 2", u"Depth_Min < 1 OR Depth_Max > 2"},
      {u"StdTime > 100", nullptr},  // another column than "Time"
      {u"Time > DATE '2020-01-01'", u"EndTime > TIMESTAMP '2020-01-01'"},
      {u"TrajectoryID = 7 AND Depth < 3", u"OBJECTID = 7 AND Depth_Min < 3"},
      {u"TrajectoryID NOT IN (7, 8)", u"OBJECTID NOT IN (7, 8)"},
  };
  for (const auto& [records, expected] : cases) {
    const auto clause = MakeItemClause(*ParseWhereClause(records), *items);
    EXPECT_EQ(clause ? ToUtf8(ToText(*clause)) : "any item", expected ? ToUtf8(expected) : "any item")
        << ToUtf8(records);
  }
}

// Distributes the rows of the table in Queries.h over twenty items, which have the ranges of its fields i, r and d.
TEST(ItemClauseTest, LosesNoRecordOfManyQueries) {
  constexpr std::int32_t count = 20;
  const std::vector<RowValues> records = QueryRows();
  const auto fields = Make<Fields>();
  for (const char16_t* name : {u"i_Min", u"i_Max", u"r_Min", u"r_Max", u"d_Min", u"d_Max"})
    fields->Add({.name = name, .type = name[0] == u'd' ? toviFieldDate : toviFieldDouble});
  RowMap rows;
  for (std::int32_t item = 0; item < count; ++item) {
    RowValues values(6);
    for (std::size_t record = static_cast<std::size_t>(item); record < records.size(); record += count)
      for (std::size_t field = 0; field < 3; ++field) {
        const Variant& value = records[record][field == 2 ? 4 : field + 1];
        Variant &least = values[2 * field], &greatest = values[2 * field + 1];
        if (IsEmpty(value)) continue;
        if (IsEmpty(least) || To<double>(value) < To<double>(least)) least = value;
        if (IsEmpty(greatest) || To<double>(value) > To<double>(greatest)) greatest = value;
      }
    rows.emplace(item, std::make_shared<const RowValues>(std::move(values)));
  }
  const auto items = MakeMemoryTable(fields, {}, rows);

  int narrowed = 0;
  for (const auto& [clause, found] : QueryAnswers()) {
    if (clause.find(u"OBJECTID") != String::npos || clause.find(u"SELECT") != String::npos) continue;
    const auto itemClause = MakeItemClause(*ParseWhereClause(clause), *fields);
    if (!itemClause) continue;
    ComPtr<ISelectedRows> selection;
    ComPtr<IIdentifierSet> identifiers;
    const String text = ToText(*itemClause);
    ASSERT_EQ(items->Select(MakeQueryFilter({.whereClause = text}), /*type=*/1, /*option=*/1, /*workspace=*/nullptr,
                            &selection),
              S_OK)
        << ToUtf8(text);
    selection->get_Identifiers(&identifiers);
    const auto& selected = identifiers.Query<IdentifierSet>()->values;
    for (const std::int64_t record : found)
      EXPECT_TRUE(selected.contains(record % count)) << ToUtf8(clause) << " -> " << ToUtf8(text);
    narrowed += selected.size() < count;
  }
  EXPECT_GT(narrowed, 20);
}

}  // namespace
}  // namespace tovi::test
