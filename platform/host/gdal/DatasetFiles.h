// Which files a raster or table is made of, and which of these serve others too.
#pragma once

#include <filesystem>

#include "platform/runtime/Text.h"

namespace tovi {

// All that it is read from, itself first.
std::vector<std::filesystem::path> FilesOfDataset(const std::filesystem::path& path);
// Those that go when it goes: itself, and the side files that carry its name and that no other data beside it use. A
// header or a reference may serve two files of one name, and a product's description serves all of its images.
std::vector<std::filesystem::path> OwnFilesOfDataset(const std::filesystem::path& path);
// Whether the file begins with the dataset's name without its extension, as side files do.
bool SharesNameWith(const std::filesystem::path& dataset, const std::filesystem::path& file);

// Whether it has parts that GDAL does not list, and opens only for the first pixel.
bool HasUnlistedParts(const std::filesystem::path& path);
// The file that the data are known by: of a shapefile the shapes, whichever of its files is given.
std::filesystem::path LeadingFile(const std::filesystem::path& path);

// What a file holds. Databases have many rasters and tables in one.
struct DatasetContents {
  int rasters = 0, tables = 0;
  bool hasRows = false;  // in a table; rasters of some formats have an empty one beside them
};
DatasetContents ContentsOf(const std::filesystem::path& path);

// The first of the files that is the given one, perhaps by another name; null when none is.
const String* FindSameFile(const std::filesystem::path& file, std::span<const String> files);

}  // namespace tovi
