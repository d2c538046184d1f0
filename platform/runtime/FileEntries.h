// Directory entries, including symbolic links.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

bool EntryExists(const std::string& path);  // true also for a broken link
// Returns the file that a write to this path creates or replaces: follows symbolic links, so that the links are kept.
std::string ResolveLinks(std::string path);

// Returns an error number if no file can be written to this path, e.g. ENXIO for a pipe or a device. 0 if there is a
// file, a folder or nothing.
int FindWriteError(const std::string& path);

// Returns whether the path is a pipe or a device, or a GDAL name that contains the path of one. Opening it for reading
// might block forever.
bool IsPipe(const std::string& path);
// Fails if the path is a pipe, or a virtual raster or table that reads one.
HRESULT RefusePipe(TextView path);

// Fails with the system's error if the file cannot be read.
HRESULT TryReading(const std::string& path);

struct FileState {
  std::uint64_t number = 0;  // inode, which changes if the file is replaced; 0 if there is no file
  std::int64_t size = 0, seconds = 0, nanoseconds = 0;  // size and time of the last change; 0 for folders
  bool operator==(const FileState&) const = default;
};
FileState StateOfFile(const std::string& path);

}  // namespace tovi
