// The files that stored rasters are made of.
#pragma once

#include <vector>

#include "platform/runtime/Text.h"

namespace tovi {

std::vector<String> QueryFileList(TextView path);  // none for what is no file
// The same with the sources of virtual rasters at any depth, and with all that lies in a raster which is a folder.
std::vector<String> QueryFilesBelow(TextView path);
// Whether two rasters or tables consist of files with the same bytes, as a copy and its original do.
bool HaveSameBytes(TextView path, TextView other);
// Copies a raster with all its side files, which take the new name too, or any other file or folder. Nothing appears
// before all is copied.
HRESULT CopyRasterFiles(TextView path, TextView target);
HRESULT DeleteRasterFiles(TextView path);

}  // namespace tovi
