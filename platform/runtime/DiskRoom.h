// Room on the disk for files that are written by a library which breaks when a write fails.
#pragma once

#include <cstdint>
#include <string>

namespace tovi {

// Takes room for a file of so many bytes, and throws a filesystem_error where there is none or the file may not grow so
// large. The file is created if need be, and its size stays. Whoever empties it loses the room.
void TakeDiskRoom(const std::string& file, std::uint64_t bytes);
void ReturnDiskRoom(const std::string& file);  // what the file did not need

}  // namespace tovi
