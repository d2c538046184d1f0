// Tables in all files that OGR reads.
#pragma once

#include "platform/host/tables/MemoryTable.h"

namespace tovi {

bool IsTableFile(TextView path);  // whether OGR recognises the file, by its first bytes
bool HasTable(TextView path);     // whether OpenTableFile will find one; reads no rows

// Opens the first table of a file, or the one that "file/table" names. Later changes of the file have no effect.
HRESULT OpenTableFile(TextView path, ComPtr<BasicTable>& out);

// Returns the texts in one column of a table file. `choose` returns the column's position, or -1 for none. If there are
// `parts`, the result has at least the texts that contain one of them, in any letter case, so that an index or the
// database itself can search.
std::vector<String> ReadColumn(TextView path, const std::function<std::int32_t(const Fields&)>& choose,
                               std::span<const String> parts);

// Writes a table to a database file, and replaces an earlier table with that name. Creates the file if it is missing.
// Other readers of the file see the whole table or nothing.
HRESULT WriteTableFile(TextView path, TextView name, const Fields& fields, const RowMap& rows);

// Returns whether OGR writes features in the format of this extension.
bool IsFeatureFormat(TextView path);
// Writes the rows of a cursor as the only layer of a file in such a format. An earlier file is only replaced when the
// new one is complete. Fails instead of replacing a folder, a file with several layers, or one of `protectedFiles`,
// even if only a sidecar file has the same name.
HRESULT SaveFeatures(ICursor& rows, TextView path, std::span<const String> protectedFiles);

}  // namespace tovi
