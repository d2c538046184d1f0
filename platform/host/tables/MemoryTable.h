// Tables in memory, also those that come from a file.
#pragma once

#include <functional>
#include <map>

#include "platform/host/tables/BasicTable.h"

namespace tovi {

// Rows by their identifiers. New ones get identifiers from 1 on, which are never used again.
using RowMap = std::map<std::int64_t, std::shared_ptr<const RowValues>>;

// `save` writes the table where it came from; it is called when an insert or update cursor is flushed.
ComPtr<BasicTable> MakeMemoryTable(ComPtr<Fields> fields, TextView name = {}, RowMap rows = {},
                                   std::function<HRESULT(const Fields&, const RowMap&)> save = {});

// Inserts the rows that the filter selects into another table, matched by the names of its fields; the limit 0 is none.
HRESULT CopyRows(ITable* source, IQueryFilter* filter, std::int64_t limit, ITable* target);

}  // namespace tovi
