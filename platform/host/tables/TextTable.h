// Tables in text files and spreadsheets. These state no types, and who wrote them may have put numbers in quotes.
#pragma once

#include "platform/host/tables/MemoryTable.h"
#include "platform/host/tables/WrittenColumns.h"

class GDALDataset;
class OGRLayer;

namespace tovi {

// By the name: lists with commas, semicolons or tabs, and soundings. GDAL takes all columns for texts, and some texts
// for numbers that they are not.
bool IsTextTable(const std::string& file);

// The rows, of which two columns of coordinates, or one of shapes, make features.
struct WrittenTable {
  std::unique_ptr<RowSource> rows;
  ComPtr<Fields> fields;
  std::vector<WrittenColumn> columns;
};
HRESULT OpenTextTable(const std::string& file, TextView shownPath, WrittenTable& out);

bool IsSpreadsheet(GDALDataset& file);
HRESULT OpenSheet(const std::string& file, OGRLayer& sheet, WrittenTable& out);

}  // namespace tovi
