// Files that hold several rasters. The path of one of them is that of the file, "\" and its item: "scene.nc\wind".
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

struct Subdataset {
  String item, path, description;  // the path as GDAL has it
};

std::vector<Subdataset> QuerySubdatasets(TextView file);
// The one of that name, else the first whose name or description holds the text.
std::optional<Subdataset> FindSubdataset(TextView file, TextView item);

// In a folder of chunks: the file that lists its arrays as the bands of one raster.
inline constexpr const char* bandListName = "bands.vrt";

// What GDAL opens for the path of a file or of an item, which may also be part of a name or a description. Empty when
// the file has no such item.
String ResolveItem(const String& path);

// The file by which a product in a folder is opened: the first one, by name, that GDAL reads rasters from and that is
// no image itself but a text about them. Empty when there is none.
String FindProductFile(TextView folder);

}  // namespace tovi
