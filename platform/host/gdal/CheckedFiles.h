// Reports every failed write to a file that GDAL writes. GDAL itself ignores writes that fail when the file is closed,
// and leaves an incomplete file.
#pragma once

#include <string>

namespace tovi {

// Returns whether GDAL keeps the file in memory, like "/vsimem/a.tif".
bool IsInMemory(const std::string& path);
// Returns a path under which GDAL can write the file. Every write to a disk under this path is checked.
std::string CheckedPath(const std::string& path);
// Returns whether the .aux.xml next to a file is complete, since GDAL does not check that when writing it. If not, sets
// a GDAL error.
bool IsSideFileComplete(const std::string& path);

}  // namespace tovi
