// One table and a few hundred queries over it, with the rows that SQLite finds (queries.py).
#pragma once

#include "platform/host/tables/MemoryTable.h"

namespace tovi::test {

// The fields OBJECTID, i, r, s, d and Shape.
ComPtr<Fields> QueryFields();
// The table's rows by their identifiers, in the order of the fields.
std::vector<RowValues> QueryRows();

ComPtr<BasicTable> QueryTable();

// Runs the queries on a table that holds these rows.
void ExpectAnswers(ITable* table);

// Where clauses of queries that ask for nothing else, and the rows that they find.
std::vector<std::pair<String, std::vector<std::int64_t>>> QueryAnswers();

// The identifiers that a cursor yields, with blanks between.
std::string IdentifiersOf(ICursor* cursor);

}  // namespace tovi::test
