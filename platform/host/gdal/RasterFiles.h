// The files of which stored rasters consist.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

std::vector<String> QueryFileList(TextView path);  // as listed by GDAL; none if there is no such file
// Returns the local files that a raster or table is read from, the main one first: for a folder, all files below it;
// for a VRT, also all files of its sources; for a Python module, also the modules and packages next to it. To find the
// files of a source, it must be opened; with `wantedNameParts`, only sources whose names contain one of them are.
std::vector<String> AllFilesOf(TextView path, std::span<const String> wantedNameParts = {});
// Returns whether two rasters or tables consist of files with the same bytes, like a copy and its original.
bool AreSameDatasets(TextView path, TextView other);
// Copies a raster with all its side files, which are renamed too, or any other file or folder. Nothing appears at the
// target until everything is copied.
HRESULT CopyRasterFiles(TextView path, TextView target);
HRESULT DeleteRasterFiles(TextView path);

}  // namespace tovi
