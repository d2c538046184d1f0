// Entries of folders as they stand, links among them.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

bool EntryExists(const std::string& path);  // also for a link that leads nowhere
// Where a file goes that is written to this path, so that links stay. It need not exist.
std::string BehindLinks(std::string path);

// Why no file may take this place, as a number of the system's: a pipe or a device stands there. 0 for a file, a folder
// or a free place.
int ReasonToSpare(const std::string& path);

// Whether a pipe or a device stands there, or where the name of a part of a file leads to. Whoever opens one to read
// may wait for ever.
bool IsPipe(const std::string& path);
// Also one that a virtual raster or table reads.
HRESULT RefusePipe(TextView path);

// Fails with the system's reason for not letting the file be read.
HRESULT TryReading(const std::string& path);

struct FileState {
  std::uint64_t number = 0;                             // another one once the file has been replaced; 0 for none
  std::int64_t size = 0, seconds = 0, nanoseconds = 0;  // and when it was written last; nothing of folders
  bool operator==(const FileState&) const = default;
};
FileState StateOfFile(const std::string& path);

}  // namespace tovi
