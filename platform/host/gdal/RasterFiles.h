// The files that stored rasters are made of.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

std::vector<String> QueryFileList(TextView path);  // none for what is no file
// The files on this machine that a raster or table is read from, the main one first: also all below a folder, and all
// of the sources of a virtual raster, and the modules and packages beside one of Python. To find what belongs to a
// source, it must be opened; with `wanted`, only those are whose names contain one of the texts.
std::vector<String> AllFilesOf(TextView path, std::span<const String> wanted = {});
// Whether two rasters or tables consist of files with the same bytes, as a copy and its original do.
bool HaveSameBytes(TextView path, TextView other);
// Copies a raster with all its side files, which take the new name too, or any other file or folder. Nothing appears
// before all is copied.
HRESULT CopyRasterFiles(TextView path, TextView target);
HRESULT DeleteRasterFiles(TextView path);

}  // namespace tovi
