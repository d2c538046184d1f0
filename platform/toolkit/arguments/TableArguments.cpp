/*
 * Opens a table argument and falls back on a copy of its rows. AddStoredRows puts that copy beside
 * the table among the saved values, and OpenTableOrRows tries the table first and then the copy.
 * GetTableOrObject hands out the opened table, or else the stored object.
 */
#include "platform/toolkit/arguments/TableArguments.h"

#include "platform/host/tables/RecordSet.h"
#include "platform/toolkit/arguments/Opening.h"

namespace tovi {

HRESULT GetTableOrObject(const BasicFunctionArguments& arguments, const ArgumentRow& row, IUnknown** out) {
  return GuardOut(out, [&]() -> HRESULT {
    ComPtr<ITable> table;
    const Variant value = row.name ? arguments.ValueOf(row) : Variant();
    if (!IsEmpty(value) && OpenTable(value, table) == S_OK) return CopyToOut(table, out);
    return arguments.GetObject(row.name, out);
  });
}

// Adds the rows of the table to the values, as a record set.
HRESULT detail::AddStoredRows(const char16_t* table, NamedValues& values) {
  const Variant* written = values.Find(table);
  ComPtr<ITable> opened;
  // A record set already holds its own rows, and rows that are already among the values are kept.
  if (written && !ObjectOf<IRecordSet>(*written) && !values.Find(storedRowsName) &&
      Succeeded(OpenTable(*written, opened)))
    values.Put(storedRowsName, Variant(MakeRecordSet(opened.Query<BasicTable>()).Query<IUnknown>()));
  return S_OK;
}

HRESULT OpenTableOrRows(const BasicFunctionArguments& arguments, const char16_t* table, ComPtr<ITable>& out) {
  HRESULT failure = S_OK;
  for (const char16_t* name : {table, detail::storedRowsName}) {
    const Variant value = arguments.Value(name);
    if (IsEmpty(value)) continue;
    const HRESULT result = OpenTable(value, out);
    if (Succeeded(result)) return S_OK;
    // The table is tried first, so its error wins; if only the rows are given, theirs is returned.
    if (Succeeded(failure)) failure = result;
  }
  return failure;
}

}  // namespace tovi
