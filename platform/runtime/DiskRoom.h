// Room on the disk for large files.
#pragma once

#include <string>

#include "platform/runtime/Result.h"

namespace tovi {

// Refuses a file of so many bytes that is not begun yet, where there is no room for it, and names its size.
HRESULT CheckDiskRoom(const std::string& file, std::uint64_t bytes);

// For files that are written by a library which breaks when a write fails:
//
// Takes room for a file of so many bytes, and throws a filesystem_error where there is none or the file may not grow so
// large. The file is created if need be, and its size stays. Whoever empties it loses the room.
void TakeDiskRoom(const std::string& file, std::uint64_t bytes);
void ReturnDiskRoom(const std::string& file);  // what the file did not need

}  // namespace tovi
