// The classic formats of netCDF (CDF-1, CDF-2 and CDF-5), whose header lists all variables.
#pragma once

#include <string>

namespace tovi {

// Returns the name by which GDAL opens the arrays of a file. GDAL does not recognise CDF-5 by its first bytes, but
// reads it if the name contains the format. Other names are unchanged.
std::string NameWithFormat(const std::string& file);

// Returns whether the file ends before its last value. False for files of other formats, and if the header does not
// state the number of records.
bool IsTruncatedNetcdf(const std::string& file);

}  // namespace tovi
