// Fields that are known by their names, and what people are told whose table lacks one.
#pragma once

#include "platform/host/tables/Table.h"

namespace tovi {

// "There is no field kode. Did you mean code? There are OID, code." Shapes are not listed. Empty without a name.
String NoSuchField(IClass& table, TextView name, TextView problem = u"There is no field %s.");

// Returns what a column of a raster's attribute table is for, as a GDALRATFieldUsage: as its file states, else by its
// name, like Count or Red.
std::int32_t UseOf(const Field& field);
// Finds the first column with the use of one that is called `name`; -1 if there is none.
std::int32_t FindFieldLike(ITable& table, TextView name);

// For people whose raster of classes has none.
inline constexpr const char16_t* howToGiveTable =
    u"The raster has no attribute table. The function Table gives it one, also of a file beside it that ends with "
    u".vat.dbf.";

}  // namespace tovi
