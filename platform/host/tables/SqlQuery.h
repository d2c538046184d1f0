// Whether rows qualify for a where clause.
#pragma once

#include "platform/gavrinth/WhereClause.h"
#include "platform/host/tables/Fields.h"

namespace tovi {

// Comparisons with null are neither true nor false, and such a row does not qualify. Texts compare exactly, also with
// LIKE; dates to the millisecond. A text compares with a number by the number that it holds. One that is compared with
// a date is a date, or all of a day, a month or a year: with '2020-01' dates of that month are equal, not later. LIKE
// sees a date as "2020-01-31 12:00:00", without the time at midnight.
class SqlQuery {
 public:
  enum Code { Ready = 0, DoesNotParse = 1, TypesDoNotFit = 2, NeedsColumnTypes = 8 };

  explicit SqlQuery(TextView clause);
  explicit SqlQuery(SqlNode clause);

  Code ReturnCode() const { return m_code; }
  bool IsValid() const { return m_code == Ready; }
  const std::vector<String>& Columns() const { return m_columns; }
  void SetColumnTypes(std::span<const toviFieldType> types);  // in the order of the columns, like the values
  // Only of a valid query; from any number of threads.
  bool Evaluate(std::span<const VARIANT* const> values) const;

 private:
  SqlNode m_clause;
  std::vector<String> m_columns;
  Code m_code = NeedsColumnTypes;
};

}  // namespace tovi
