#include "platform/host/tables/SqlQuery.h"

#include <gtest/gtest.h>

namespace tovi::test {
namespace {

// The columns of the row that the clauses below refer to.
const struct {
  const char16_t* name;
  toviFieldType type;
  Variant value;
} row[] = {
    {u"a", toviFieldInteger, 5},         {u"t", toviFieldText, u"O'Hara"},
    {u"n", toviFieldDouble, Variant()},  {u"d", toviFieldDate, Variant::Date(43831.5)},  // 2020-01-01 12:00
    {u"digits", toviFieldText, u" 10 "}, {u"Date", toviFieldInteger, 7},
    {u"two words", toviFieldInteger, 2}, {u"shape", toviFieldGeometry, Variant()},
    {u"code", toviFieldText, u"200012"},
};

// Returns the result of a clause for the row, or the error code: 1 if it does not parse, 2 if types cannot be compared.
std::string AnswerOf(TextView clause) {
  SqlQuery query(clause);
  std::vector<toviFieldType> types;
  std::vector<const VARIANT*> values;
  for (const String& column : query.Columns())
    for (const auto& [name, type, value] : row)
      if (EqualNoCase(column, name)) {
        types.push_back(type);
        values.push_back(std::addressof(value));
      }
  if (!query.IsValid()) query.SetColumnTypes(types);
  return query.IsValid() ? query.Evaluate(values) ? "yes" : "no" : std::to_string(query.ReturnCode());
}

TEST(WhereClauseTest, AnswersForARow) {
  const std::pair<const char16_t*, const char*> cases[] = {
      {u"", "yes"},
      {u" 1 = 1 ", "yes"},
      {u"a=5 and not A<>5", "yes"},
      {u"t = 'O''Hara'", "yes"},
      {u"t = 'o''hara'", "no"},
      {u"LOWER(t) = 'o''hara' AND upper(t) LIKE 'O%A'", "yes"},
      {u"t LIKE 'O_H%' AND t NOT LIKE 'o%'", "yes"},
      {u"t LIKE '%a%a%'", "yes"},
      {u"t LIKE '%a%a%a%'", "no"},
      // A comparison with null is never true, not even with NOT.
      {u"n = 1", "no"},
      {u"NOT n = 1", "no"},
      {u"n <> 1 OR n IS NULL", "yes"},
      {u"n NOT IN (1, 2)", "no"},
      {u"n BETWEEN 1 AND 2 OR a BETWEEN 5 AND 5", "yes"},
      {u"shape IS NULL", "yes"},
      // Dates have milliseconds, and can be compared with day numbers.
      {u"d = timestamp '2020-01-01 12:00:00.000'", "yes"},
      {u"d = TIMESTAMP '2020-01-01 12:00:00.001'", "no"},
      {u"d > DATE '2020-01-01' AND d < date '2020-1-2'", "yes"},
      {u"d = 43831.5", "yes"},
      // A text like '2020' stands for the whole period.
      {u"d = '2020-01-01' AND d = '2020-01' AND '2020' = d", "yes"},
      {u"d <= '2020-01-01' AND d >= '2020-01-01' AND d BETWEEN '2019-12-30' AND '2020-01-01'", "yes"},
      {u"d < '2020-01-01' OR d > '2020-01-01' OR d <> '2020/1/1' OR d NOT IN ('2019', '2020')", "no"},
      {u"d < '2020-01-01 12:00:01' AND d > '2020-01-01T12:59+01:00' AND d < '2020-02' AND d > '2019'", "yes"},
      {u"d = '2020-01-01 12:00'", "yes"},
      {u"d = '20200101' AND d < '20200102' AND d LIKE '2020-01%' AND d NOT LIKE '2020-02%'", "yes"},
      {u"d < '31.12.2020'", "2"},
      {u"code = '2000'", "no"},  // not a period, because the column has texts
      {u"d = '2020010'", "2"},
      {u"d < 'soon'", "2"},
      // A text is compared with numbers only if it is a number.
      {u"digits = 10 AND digits > 9.5", "yes"},
      {u"t < 10 OR t >= 10", "no"},
      {u"a LIKE '5%' AND a NOT LIKE '%0'", "yes"},
      // Keywords can be names of columns.
      {u"Date = 7 AND \"two words\" = 2", "yes"},
      {u"-a = -5 AND a > -1e2 AND a < +5", "1"},  // there is no unary plus
      {u"- -a = 5", "yes"},
      {u"a IN (1, 2, 5, -3)", "yes"},
      // Syntax errors, and types that cannot be compared.
      {u"a = ", "1"},
      {u"a = 5 AND", "1"},
      {u"a = 5)", "1"},
      {u"t = 'open", "1"},
      {u"a = 5 -- b", "1"},
      {u"a; DROP TABLE x", "1"},
      {u"and = 5", "1"},
      {u"12a = 5", "1"},
      {u"t LIKE t", "1"},
      {u"shape = 5", "2"},
      {u"-t = 5", "2"},
  };
  for (const auto& [clause, answer] : cases) EXPECT_EQ(AnswerOf(clause), answer) << ToUtf8(clause);
}

TEST(WhereClauseTest, WritesWhatItRead) {
  const std::pair<const char16_t*, const char16_t*> cases[] = {
      {u"a=1 or b=2 and(c=3 or d=4)", u"a = 1 OR b = 2 AND (c = 3 OR d = 4)"},
      {u"not(a=1 and b=2)", u"NOT (a = 1 AND b = 2)"},
      {u"not (not a=1)", u"NOT (NOT a = 1)"},
      {u"not a is not null", u"NOT a IS NOT NULL"},
      {u"\"Two\"\"s\" not in('it''s',-1.50)", u"\"Two\"\"s\" NOT IN ('it''s', -1.50)"},
      {u"p = (select min(p) from T where a<2)", u"p = (SELECT MIN(p) FROM T WHERE a < 2)"},
  };
  for (const auto& [clause, text] : cases) {
    const auto tree = ParseWhereClause(clause);
    ASSERT_TRUE(tree) << ToUtf8(clause);
    EXPECT_EQ(ToUtf8(ToText(*tree)), ToUtf8(text));
  }
}

TEST(WhereClauseTest, RefusesEndlessNesting) {
  const auto nested = [](std::size_t levels) { return String(levels, u'(') + u"a = 1" + String(levels, u')'); };
  EXPECT_TRUE(ParseWhereClause(nested(100)));
  EXPECT_FALSE(ParseWhereClause(nested(100000)));
  EXPECT_FALSE(ParseWhereClause(u"a = " + String(100000, u'-') + u"1"));
}

}  // namespace
}  // namespace tovi::test
