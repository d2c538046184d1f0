// Files that were not copied to their end, as far as their own headers tell.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

// Whether a file of netCDF, HDF5 or PCIDSK is shorter than it says. False for all others.
bool IsCutShort(const std::string& file);

// Why GDAL reads no raster from a file, whatever it is called.
String WhyUnreadable(const std::string& file);

// Some of GDAL's drivers give zeros, or whatever was in memory, for pixels beyond the end of a file, and others say
// nothing. From now on GDAL refuses such files with a reason, also where others refer to them. To be called once, after
// GDAL knows its formats.
void GuardAgainstCutFiles();

}  // namespace tovi
