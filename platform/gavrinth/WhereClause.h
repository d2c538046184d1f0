// Where clauses of table queries: read into a tree, which can be rewritten and written again.
//
//   clause := and { OR and }          and := not { AND not }          not := [NOT] test
//   test   := value (= | <> | != | < | <= | > | >=) value | value [NOT] IN ( value {, value} )
//           | value [NOT] BETWEEN value AND value | value [NOT] LIKE 'pattern' | value IS [NOT] NULL | ( clause )
//   value  := number | 'text' | DATE 'y-m-d' | TIMESTAMP 'y-m-d h:m:s[.fff]' | column | "column" | - value
//           | LOWER ( value ) | UPPER ( value ) | ( SELECT MIN|MAX ( column ) FROM table [WHERE clause] )
#pragma once

#include "platform/runtime/Variant.h"

namespace tovi {

enum class Sql {
  // values
  Null,  // what a SELECT without rows gives; has no text of its own in a clause
  Number,
  Text,
  Date,
  Column,
  Negative,
  Lower,
  Upper,
  Minimum,  // a SELECT; parts: column, table, and the clause if there is one
  Maximum,
  // tests of two values
  Equal,
  NotEqual,
  Less,
  LessOrEqual,
  Greater,
  GreaterOrEqual,
  Like,  // a value and a pattern
  // other tests
  In,       // a value and the list
  Between,  // a value and the bounds
  IsNull,
  Not,
  And,  // of any number of tests; without one it is true
  Or,
};

struct SqlNode {
  Sql kind = Sql::And;
  std::vector<SqlNode> parts = {};
  String text = {};        // a number as it was written, a text, a name without its quotes, how a LIKE sees dates
  double number = 0;       // of numbers and dates
  double last = number;    // of a date that stands for a day, a month or a year: its last moment
  std::size_t column = 0;  // the column's place in ColumnNames
};

SqlNode SqlColumn(TextView name);
SqlNode SqlNumber(std::int64_t number);
SqlNode SqlLiteral(const VARIANT& value);  // of a number, a text or a date; Null for all others

// Nothing when the text is no clause. A blank one selects all.
std::optional<SqlNode> ParseWhereClause(TextView clause);
// The columns that a row must have, each once, as first written and in that order; numbers the column nodes.
std::vector<String> ColumnNames(SqlNode& clause);
String ToText(const SqlNode& clause);

// "( a ) AND ( b )"; an empty clause leaves the other as it is.
String CombineQueryExpression(TextView a, TextView b);

}  // namespace tovi
