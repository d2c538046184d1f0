// Evaluates where clauses.
#pragma once

#include "platform/host/tables/Fields.h"
#include "platform/query/WhereClause.h"

namespace tovi {

// Comparisons with null are neither true nor false, so the row is not selected. Texts are case-sensitive, also with
// LIKE; dates are compared to the millisecond. A text is converted to a number if it is compared with one. If it is
// compared with a date, it stands for a moment, or for a whole day, month or year: all dates in January are equal to
// '2020-01', and not later. For LIKE, a date is a text like "2020-01-31 12:00:00", without the time at midnight.
class SqlQuery {
 public:
  enum Code { Ready = 0, DoesNotParse = 1, TypesDoNotFit = 2, NeedsColumnTypes = 8 };

  explicit SqlQuery(TextView clause);
  explicit SqlQuery(SqlNode clause);

  Code ReturnCode() const { return m_code; }
  bool IsValid() const { return m_code == Ready; }
  const std::vector<String>& Columns() const { return m_columns; }
  void SetColumnTypes(std::span<const toviFieldType> types);  // in the order of the columns, like the values
  // Only for a valid query. Thread-safe.
  bool Evaluate(std::span<const VARIANT* const> values) const;

 private:
  SqlNode m_clause;
  std::vector<String> m_columns;
  Code m_code = NeedsColumnTypes;
};

}  // namespace tovi
