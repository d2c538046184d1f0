// Files that GDAL writes and whose failures all become errors. On its own it passes over a write that fails when the
// file closes, and leaves a file with a hole.
#pragma once

#include <string>

namespace tovi {

// The same file, as GDAL has to be given it.
std::string CheckedPath(const std::string& path);

}  // namespace tovi
