// Recognises columns by their names, and explains to users that their table lacks one.
#pragma once

#include "platform/host/tables/Table.h"

namespace tovi {

// "There is no field kode. Did you mean code? There are OID, code." Shapes are not listed. Empty without a name.
String NoSuchField(IClass& table, TextView name, TextView problem = u"There is no field %s.");

// Returns what a column of a raster's attribute table is for, as a GDALRATFieldUsage. The file may declare it;
// otherwise, this depends on the name, like Count or Red.
std::int32_t UsageOf(const Field& field);
// Returns the first column with the same use as one with this name; -1 if there is none.
std::int32_t FindFieldUsedAs(ITable& table, TextView name);

// A message for users whose raster of classes has no attribute table.
inline constexpr const char16_t* howToGiveTable =
    u"The raster has no attribute table. Add one with the function Table, for example from a .vat.dbf file.";

}  // namespace tovi
