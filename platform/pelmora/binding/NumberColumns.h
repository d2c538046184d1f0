// Columns of tables in which a function looks for numbers.
#pragma once

#include "platform/host/tables/Table.h"
#include "platform/pelmora/binding/BoundArguments.h"

namespace tovi {

struct NumberColumn {
  const char16_t* argument = nullptr;  // that names it
  std::int32_t field = -1;
  TextView whereClause = {};       // only these rows count
  bool canBeEmpty = false;         // a row without a number means something, and so does a column
  HRESULT failure = E_INVALIDARG;  // of a column without numbers
  TextView refusal = {};           // what is said of it, in place of the usual sentence
  // For measurements: the argument whose condition selects rows. Whoever has numbers like -999 there is told of it.
  TextView filter = {};
  double lowest = std::numeric_limits<double>::lowest(), highest = -lowest;  // numbers beyond them do not count
  bool areMeasured = false;                                                  // no codes, of which 999 may be one
};

// Refuses a column that has rows but no number, and tells how many texts are none. `type` is the column's or, for a
// column of texts, that of its numbers. Of rows that cannot be searched, their reader will tell.
HRESULT CheckNumbers(const BoundArguments& binding, ITable& table, const NumberColumn& column,
                     toviFieldType* type = nullptr);

// Tells which numbers of a column, and of those that a condition names, could as well be others. -1: of no column.
void WarnOfDoubts(const BoundArguments& binding, ITable& table, TextView whereClause, std::int32_t field = -1);

// The same for the two columns of a text that place its rows: those whose coordinates are no plain numbers have no
// point.
HRESULT CheckPoints(const BoundArguments& binding, const char16_t* argument, ITable& points, HRESULT failure);

}  // namespace tovi
