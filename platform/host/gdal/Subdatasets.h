// Files that contain several rasters. The path of a raster is that of the file, "\" and its item: "scene.nc\wind".
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

struct Subdataset {
  String item, path, description;  // the path is a GDAL name
};

std::vector<Subdataset> QuerySubdatasets(TextView file);
// Returns the item with this name, or else the first one whose name or description contains the text.
std::optional<Subdataset> FindSubdataset(TextView file, TextView item);

// In a folder of chunks (Zarr): the file that lists its arrays as bands of one raster.
inline constexpr const char* bandListName = "bands.vrt";

// Returns what GDAL must open for the path of a file or an item. The item may also be a part of a name or description.
// Empty if the file has no such item.
String FindGdalName(const String& path);

// Returns the file by which a product in a folder is opened: the first text file, by name, from which GDAL reads
// rasters. Empty if there is none.
String FindProductFile(TextView folder);

}  // namespace tovi
