// One table and a few hundred queries over it, with the rows that SQLite finds (queries.py).
#pragma once

#include "platform/host/Table.h"

namespace tovi::test {

// The fields OBJECTID, i, r, s, d and Shape.
ComPtr<Fields> QueryFields();
// The table's rows by their identifiers, in the order of the fields.
std::vector<RowValues> QueryRows();

// Runs the queries on a table that holds these rows.
void ExpectAnswers(ITable* table);

// The identifiers that a cursor yields, with blanks between.
std::string IdentifiersOf(ICursor* cursor);

}  // namespace tovi::test
