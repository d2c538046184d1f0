// Tables in files: whatever OGR reads.
#pragma once

#include "platform/host/tables/MemoryTable.h"

namespace tovi {

bool IsTableFile(TextView path);  // whether OGR takes it for one, by a look at its beginning
bool HasTable(TextView path);     // whether OpenTableFile will find one; no row is read

// The first table of a file, or the one that "file/table" names. The rows are read now; later changes of the file do
// not show.
HRESULT OpenTableFile(TextView path, ComPtr<BasicTable>& out);

// The texts in one column of a table file, of which `choose` says the position; -1 for none. With parts, at least those
// texts that contain one of them in any letter case; an index or the database itself may look for them.
std::vector<String> ReadColumn(TextView path, const std::function<std::int32_t(const Fields&)>& choose,
                               std::span<const String> parts);

// Writes a table into a database file, which is made when it is missing, in place of an earlier one of that name.
// Whoever reads the file meanwhile sees all of the table or nothing.
HRESULT WriteTableFile(TextView path, TextView name, const Fields& fields, const RowMap& rows);

// Whether the path's extension is that of a format in which OGR writes features.
bool IsFeatureFormat(TextView path);
// Writes what a cursor gives as the only layer of a file in such a format. An earlier file stays until the new one is
// whole. Fails rather than replace a folder, a file of several layers, or one of the spared files, be it only with a
// side file of the same name.
HRESULT SaveFeatures(ICursor& rows, TextView path, std::span<const String> spared);

}  // namespace tovi
