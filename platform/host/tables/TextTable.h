// Tables in text files. These state no types, and who wrote them may have put numbers in quotes.
#pragma once

#include "platform/host/tables/MemoryTable.h"

namespace tovi {

// By the name: lists with commas, semicolons or tabs, and soundings. GDAL takes all columns for texts, and some texts
// for numbers that they are not.
bool IsTextTable(const std::string& file);

// The rows, of which two columns of coordinates, or one of shapes, make features; their fields are given as well.
HRESULT OpenTextTable(const std::string& file, TextView shownPath, std::unique_ptr<RowSource>& out,
                      ComPtr<Fields>& fields);

}  // namespace tovi
