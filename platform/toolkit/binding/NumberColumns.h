// Checks the columns of tables from which functions read numbers.
#pragma once

#include "platform/host/tables/Table.h"
#include "platform/toolkit/binding/BoundArguments.h"

namespace tovi {

struct NumberColumn {
  const char16_t* argument = nullptr;  // the argument that names the column
  std::int32_t field = -1;
  TextView whereClause = {};       // only these rows count
  bool canBeEmpty = false;         // missing numbers are allowed, even in all rows
  HRESULT failure = E_INVALIDARG;  // code of the error for a column without numbers
  TextView refusal = {};           // message of this error; empty for the usual one
  // argument with a where clause that can exclude values like -9999; if empty, there is no warning about these
  TextView filter = {};
  double lowest = -std::numeric_limits<double>::infinity();  // lower numbers are ignored
};

// Fails if the column has rows but no number. Warns if some texts are no numbers, and about numbers like -9999, which
// mark missing values in many tables, but count here. `type` receives the column's type or, for a column of texts, that
// of its numbers. Returns S_OK if the table cannot be searched, because its reader will report that.
HRESULT CheckNumbers(const BoundArguments& binding, ITable& table, const NumberColumn& column,
                     toviFieldType* type = nullptr);

// Warns if no row has a shape, for example because a text file has no numbers in its columns of coordinates.
void WarnOfMissingPoints(const BoundArguments& binding, ITable& points);

}  // namespace tovi
