// Parses the where clauses of table queries into a tree, which can be modified and converted back to text.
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
  Null,  // the result of a SELECT without rows; not valid in a clause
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
  And,  // any number of tests; true if there are none
  Or,
};

struct SqlNode {
  Sql kind = Sql::And;
  std::vector<SqlNode> parts = {};
  String text = {};        // a number or a date as written, a text, or a name without quotes
  double number = 0;       // the value of a number or a date (in days, as in a VT_DATE)
  double last = number;    // for a date that means a whole day, month or year: its last moment
  std::size_t column = 0;  // the index in ColumnNames
};

SqlNode SqlColumn(TextView name);
SqlNode SqlNumber(std::int64_t number);
SqlNode SqlLiteral(const VARIANT& value);  // a number, a text or a date; Null for all others

// Returns nothing if the text is not a valid clause. An empty clause selects all rows.
std::optional<SqlNode> ParseWhereClause(TextView clause);
// Returns the columns that the clause uses, each once, in order of appearance and as first written. Sets `column` in
// all column nodes.
std::vector<String> ColumnNames(SqlNode& clause);
String ToText(const SqlNode& clause);

// Returns "( a ) AND ( b )"; if one clause is empty, the other one.
String CombineQueryExpression(TextView a, TextView b);

}  // namespace tovi
