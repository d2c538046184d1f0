// Files that GDAL writes and whose failures all become errors. On its own GDAL passes over a write that fails when the
// file closes, and leaves a file with a hole.
#pragma once

#include <string>

namespace tovi {

// The path under which GDAL writes the file with every write checked.
std::string CheckedPath(const std::string& path);
// GDAL writes its notes beside a file without looking whether it can. False, with an error of GDAL's, when they are cut
// short.
bool HasWholeNotes(const std::string& path);

}  // namespace tovi
