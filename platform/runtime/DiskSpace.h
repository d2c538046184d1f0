// Checks and reserves disk space for large files.
#pragma once

#include <string>

#include "platform/runtime/Result.h"

namespace tovi {

// Fails, with a message that names the size, if the disk has no space for a new file of this size.
HRESULT CheckDiskSpace(const std::string& file, std::uint64_t bytes);

// These functions are for the netCDF library, which can neither continue nor close a file after a failed write.

// Reserves disk space for a file of this size. Throws a filesystem_error if there is not enough space, or if the file
// may not grow so large. Creates the file if necessary, and does not change its size. Truncating the file releases the
// space.
void ReserveDiskSpace(const std::string& file, std::uint64_t bytes);
void ReleaseDiskSpace(const std::string& file);  // releases the space that the file did not need

}  // namespace tovi
