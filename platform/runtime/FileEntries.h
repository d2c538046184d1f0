// Entries of folders as they stand, links among them.
#pragma once

#include <cstdint>
#include <string>

#include "platform/runtime/Result.h"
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

// Another one once the file has been replaced, and the same after a change in place. 0 for none.
std::uint64_t FileNumber(const std::string& path);

}  // namespace tovi
