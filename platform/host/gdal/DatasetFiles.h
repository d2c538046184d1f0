// The files that a raster or table consists of, and which of them belong to other data too.
#pragma once

#include <filesystem>

#include "platform/runtime/Text.h"

namespace tovi {

// Returns all files that the dataset is read from, itself first.
std::vector<std::filesystem::path> FilesOfDataset(const std::filesystem::path& path);
// Returns the files to delete with a dataset: itself, and the side files with its name that no other data in the folder
// use. A header or a coordinate system may belong to two files with one name, and a product's description to all its
// images.
std::vector<std::filesystem::path> OwnFilesOfDataset(const std::filesystem::path& path);
// Returns whether the file name starts with the dataset's name without extension, like that of side files.
bool SharesNameWith(const std::filesystem::path& dataset, const std::filesystem::path& file);

// Returns whether the dataset has files that GDAL does not list, and does not open before it reads the first pixel.
bool HasUnlistedParts(const std::filesystem::path& path);
// Returns the main file of a dataset: for a shapefile the .shp file, whichever of its files is given.
std::filesystem::path MainFileOf(const std::filesystem::path& path);

// The contents of a file. Databases contain many rasters and tables.
struct DatasetContents {
  int rasters = 0, tables = 0;
  bool hasRows = false;  // in any table; some raster formats also contain an empty table
};
DatasetContents ContentsOf(const std::filesystem::path& path);

// Returns the first of `files` that is the same file as `file`, even if its path differs; null if there is none.
const String* FindSameFile(const std::filesystem::path& file, std::span<const String> files);

}  // namespace tovi
