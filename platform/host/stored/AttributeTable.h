// Attribute tables of stored rasters: a row for each value of the pixels.
#pragma once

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

// Numbers stay numbers and all else becomes text; identifiers, shapes, blobs and rasters are left out.
HRESULT WriteAttributeTable(ITable& table, GDALRasterBand& band);

}  // namespace tovi
