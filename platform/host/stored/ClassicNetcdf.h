// The classic formats of netCDF, whose files begin with a list of all that follows.
#pragma once

#include "platform/runtime/Text.h"

class GDALDataset;

namespace tovi {

// The name by which GDAL opens the arrays of a file. It does not know the latest of these formats by its first bytes,
// but reads it when it is told what it is. Other names stay as they are.
std::string NameWithFormat(const std::string& file);

// Whether the file ends before its last number. The format's library reads zeros from there on, or does not open it,
// and `dataset` is then null. False for files of other formats, and for those whose writer left open how many records
// there are.
bool IsCutNetcdf(GDALDataset* dataset, TextView path);

}  // namespace tovi
