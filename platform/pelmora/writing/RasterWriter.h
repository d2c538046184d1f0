// Writes a raster into a file of any format that GDAL creates. The file appears when it is whole.
#pragma once

#include <filesystem>

#include "platform/pelmora/writing/FileFormat.h"

namespace tovi {

// Throws when no file of this format may be made there.
void CheckTarget(const std::filesystem::path& path, const FileFormat& format, rstPixelType type);

// With pixels of this type. S_FALSE, and the target as it was, when the format does not keep all of them, or not which
// are invalid.
HRESULT WriteRaster(const Raster& raster, rstPixelType type, const std::filesystem::path& path,
                    const SaveOptions& options);

}  // namespace tovi
