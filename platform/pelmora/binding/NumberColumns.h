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
  TextView filter = {};  // the argument for a condition, which can drop marks of gaps; empty: they are not told
  double lowest = -std::numeric_limits<double>::infinity();  // lower numbers do not count
};

// Refuses a column that has rows but no number, and tells how many texts are none. Warns of numbers like -9999, which
// mark missing values in many tables, but count here. `type` is the column's or, for a
// column of texts, that of its numbers. Of rows that cannot be searched, their reader will tell.
HRESULT CheckNumbers(const BoundArguments& binding, ITable& table, const NumberColumn& column,
                     toviFieldType* type = nullptr);

// Warns if no row has a shape, for example because a text file has no numbers in its columns of coordinates.
void WarnOfMissingPoints(const BoundArguments& binding, ITable& points);

}  // namespace tovi
