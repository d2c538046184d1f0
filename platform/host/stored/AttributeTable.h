// Attribute tables of stored rasters, with a row for each pixel value.
#pragma once

#include <unordered_map>

#include "platform/host/tables/Table.h"

class GDALRasterBand;

namespace tovi {

// Whether the band has integers and a table that describes them. Ignores tables that are only a histogram.
bool HasClassTable(GDALRasterBand& band);

// Returns the names of the values from 0 on; null if there are none.
char** ClassNamesOf(GDALRasterBand& band);

// Returns a table with the fields "OID" and "Value", and the other columns of the file's table. Null if the band has no
// table, or only a histogram.
ComPtr<ITable> ReadAttributeTable(GDALRasterBand& band);

// Returns the classes that a variable describes by its attributes flag_values, flag_meanings and flag_colors. Null if
// there are neither names nor colours.
ComPtr<ITable> TableOfFlags(TextView values, TextView names, TextView colours);

using ValueCounts = std::unordered_map<double, std::int64_t>;  // how many pixels have each value

// Whether a column has the number of pixels for each value.
bool HasPixelCounts(ITable& table);

// Writes numbers as numbers and everything else as text; identifiers, shapes, blobs and rasters are left out. `counts`
// replaces the pixel counts in the table, or removes them if it is empty; null keeps them. Some formats take a
// row's number as its pixel value, so missing values get empty rows. With `keepsRows`, rows are written as they are.
HRESULT WriteAttributeTable(ITable& table, GDALRasterBand& band, const ValueCounts* counts, bool keepsRows);

}  // namespace tovi
