// Tables without column types: text files like .csv, and spreadsheets.
#pragma once

#include "platform/host/tables/MemoryTable.h"

class GDALDataset;
class OGRLayer;

namespace tovi {

// Reads a layer by these rules, or returns null in `out` if its format has column types:
// - Rows above the header are titles if they fill only one cell.
// - The separator is the first of tab, semicolon, comma, "|" and blank that most lines contain.
// - Unless the separator is a comma, numbers may have a decimal comma. In a column with decimal commas, points separate
// thousands.
// - Columns have numbers or dates if all their cells do, apart from marks for missing values. Codes like 007 are texts.
HRESULT OpenTextTable(GDALDataset& file, OGRLayer& layer, const std::string& path, std::unique_ptr<RowSource>& out);

}  // namespace tovi
