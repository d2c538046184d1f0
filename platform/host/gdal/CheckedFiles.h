// Files that GDAL writes and whose failures all become errors. On its own GDAL passes over a write that fails when the
// file closes, and leaves a file with a hole.
#pragma once

#include <string>

namespace tovi {

// The path under which GDAL writes the file with every write checked.
std::string CheckedPath(const std::string& path);
// Some libraries write their files themselves, but GDAL its notes beside them. It is an error of GDAL's when these are
// cut short.
void CheckNotesBeside(const std::string& path);

}  // namespace tovi
