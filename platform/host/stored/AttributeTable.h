// Attribute tables of stored rasters: a row for each value of the pixels.
#pragma once

#include <unordered_map>

#include "platform/host/tables/Table.h"

class GDALRasterBand;

namespace tovi {

// Whether the band is one of codes and has a table that tells about them. A histogram is kept as a table too.
bool HasClassTable(GDALRasterBand& band);

// The names of the values from 0 on; null when there are none.
char** ClassNamesOf(GDALRasterBand& band);

// A table with the field "OID", those of the file, and always one called "Value"; null when the band has none, or only
// a histogram.
ComPtr<ITable> ReadAttributeTable(GDALRasterBand& band);

// The classes that a variable tells of by the texts of its flag_values, flag_meanings and flag_colors. Null without
// names and colours.
ComPtr<ITable> TableOfFlags(TextView values, TextView names, TextView colours);

using ValueCounts = std::unordered_map<double, std::int64_t>;  // how many pixels have each value

// Whether a column tells how many pixels have each value.
bool HasPixelCounts(ITable& table);

// Numbers stay numbers and all else becomes text; identifiers, shapes, blobs and rasters are left out. The counts of
// the band's pixels replace those of the table, which are left out where none are known. Null keeps what the table
// says.
// Some formats number their rows by the values, and get a row for each, unless the table is to be read as it is.
HRESULT WriteAttributeTable(ITable& table, GDALRasterBand& band, const ValueCounts* counts, bool keepsRows);

}  // namespace tovi
