// The classic formats of netCDF, whose files begin with a list of all that follows.
#pragma once

#include <string>

namespace tovi {

// The name by which GDAL opens the arrays of a file. It does not know the latest of these formats by its first bytes,
// but reads it when it is told what it is. Other names stay as they are.
std::string NameWithFormat(const std::string& file);

// Whether the file ends before its last number. False for files of other formats, and for those whose writer left open
// how many records there are.
bool IsCutNetcdf(const std::string& file);

}  // namespace tovi
