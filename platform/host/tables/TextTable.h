// Tables in text files and spreadsheets. These state no types, and who wrote them may have put numbers in quotes. Two
// columns of coordinates, or one of shapes, make features of the rows.
#pragma once

#include "platform/host/tables/MemoryTable.h"

class GDALDataset;
class OGRLayer;

namespace tovi {

// By the name: lists with commas, semicolons or tabs, and soundings. GDAL takes all columns for texts, and some texts
// for numbers that they are not.
bool IsTextTable(const std::string& file);
HRESULT OpenTextTable(const std::string& file, TextView shownPath, std::unique_ptr<RowSource>& out);

bool IsSpreadsheet(GDALDataset& file);
std::unique_ptr<RowSource> OpenSheet(const std::string& file, OGRLayer& sheet);

}  // namespace tovi
