// A table and a few hundred queries, with the rows that SQLite returns for them (queries.py).
#pragma once

#include "platform/host/tables/MemoryTable.h"

namespace tovi::test {

// Returns the fields OBJECTID, i, r, s, d and Shape.
ComPtr<Fields> QueryFields();
// Returns the rows in order of their identifiers, with values in order of the fields.
std::vector<RowValues> QueryRows();

ComPtr<BasicTable> QueryTable();

// Checks that the queries find the rows that SQLite finds, in a table with the rows of QueryRows.
void ExpectAnswers(ITable* table);

// Returns the queries that consist of a where clause only, with the rows that they find.
std::vector<std::pair<String, std::vector<std::int64_t>>> QueryAnswers();

// Returns the identifiers of the cursor's rows, separated by blanks.
std::string IdentifiersOf(ICursor* cursor);

}  // namespace tovi::test
