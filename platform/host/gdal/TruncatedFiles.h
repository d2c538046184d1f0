// Detects truncated files, as far as their headers contain the size.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

// Returns whether a netCDF, HDF5 or PCIDSK file is shorter than its header says. False for other formats.
bool IsTruncated(const std::string& file);

// Explains to users why GDAL reads no raster from a file, whatever its extension.
String WhyUnreadable(const std::string& file);

// Makes GDAL refuse truncated files with an error message, also if other files refer to them. Otherwise, some of its
// drivers silently return zeros or random memory for pixels beyond the end of a file. Call this once, after
// GDALAllRegister.
void RefuseTruncatedFiles();

}  // namespace tovi
