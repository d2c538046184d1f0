/*
 * Puts a file system of its own under GDAL, which passes calls on to the POSIX functions and
 * reports failures through NoteGdalError. CheckedPath installs it on first use and adds the prefix
 * that leads GDAL to it. Open creates a File that GDAL hands back to the other callbacks until
 * Close deletes it. A failed read, write, seek or truncation is remembered there and blocks
 * further transfers. IsSideFileComplete separately tests the .aux.xml file beside a dataset.
 */
#include "platform/host/gdal/CheckedFiles.h"

#include <cpl_error.h>
#include <cpl_minixml.h>
#include <cpl_vsi.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <mutex>

#include "platform/host/gdal/GdalSetup.h"

namespace tovi {
namespace {

constexpr const char* prefix = "/vsichecked/";

struct File {
  int descriptor;
  // Set by a read that got less than it wanted, and cleared by Seek.
  bool isAtEnd = false;
  int failure = 0;  // the first error number
};

// Reports the error directly, because GDAL silences errors that it considers unimportant, like statistics that cannot
// be written.
int Fail(int number) {
  NoteGdalError(std::generic_category().message(number).c_str());
  return -1;
}
// From now on, all reads and writes fail: libtiff relies on what it believes to have written, and might loop forever.
int Fail(File& file) {
  // Reads errno, so nothing that could change it may run between the failed call and this one.
  if (!file.failure) file.failure = errno;
  return Fail(file.failure);
}

void* Open(void*, const char* path, const char* access) {
  const std::string_view mode = access;
  // "r+" also counts as writing, but neither creates nor empties the file.
  const bool writes = mode.find_first_of("wa+") != mode.npos;
  int flags = O_CLOEXEC | (writes ? O_RDWR : O_RDONLY);
  if (mode.front() == 'w') flags |= O_CREAT | O_TRUNC;
  if (mode.front() == 'a') flags |= O_CREAT | O_APPEND;
  const int descriptor = open(path, flags, 0666);
  // Only a failure to create a file is reported. In other modes the caller just gets null, as when
  // it probes for a file that is absent.
  if (descriptor < 0 && mode.front() == 'w') Fail(errno);
  return descriptor < 0 ? nullptr : new File{descriptor};
}

size_t Read(void* handle, void* buffer, size_t size, size_t count) {
  File& file = *static_cast<File*>(handle);
  const size_t wanted = size * count;
  size_t done = 0;
  // The system may deliver fewer bytes than requested, so this repeats until all have arrived, the
  // file ends or an error occurs.
  while (done < wanted && !file.failure) {
    const ssize_t got = read(file.descriptor, static_cast<char*>(buffer) + done, wanted - done);
    if (got < 0 && errno == EINTR) continue;
    if (got < 0) Fail(file);
    if (got <= 0) break;
    done += static_cast<size_t>(got);
  }
  file.isAtEnd = done < wanted;
  // Counts whole items: 10 bytes at a size of 4 give 2. The test also prevents a division by a
  // size of zero.
  return wanted ? done / size : 0;
}

size_t Write(void* handle, const void* buffer, size_t size, size_t count) {
  File& file = *static_cast<File*>(handle);
  const size_t wanted = size * count;
  size_t done = 0;
  while (done < wanted && !file.failure) {
    const ssize_t put = write(file.descriptor, static_cast<const char*>(buffer) + done, wanted - done);
    if (put < 0 && errno == EINTR) continue;
    if (put < 0) Fail(file);
    else done += static_cast<size_t>(put);
  }
  // Includes requests for zero bytes, so `size` is not zero in the division below.
  if (done == wanted) return count;
  Fail(file.failure);  // again, because earlier errors may have been cleared
  return done / size;
}

int Seek(void* handle, vsi_l_offset offset, int whence) {
  File& file = *static_cast<File*>(handle);
  file.isAtEnd = false;
  return lseek(file.descriptor, static_cast<off_t>(offset), whence) < 0 ? Fail(file) : 0;
}

int Close(void* handle) {
  // Copied because the descriptor is still needed after the handle is deleted.
  const File file = *static_cast<File*>(handle);
  delete static_cast<File*>(handle);
  // On Linux the descriptor is released even when close is interrupted, so EINTR is no failure and
  // closing must not be repeated.
  return close(file.descriptor) < 0 && errno != EINTR ? Fail(errno) : 0;
}

void Install() {
  VSIFilesystemPluginCallbacksStruct* calls = VSIAllocFilesystemPluginCallbacksStruct();
  calls->open = Open;
  calls->read = Read;
  calls->write = Write;
  calls->seek = Seek;
  calls->close = Close;
  calls->tell = [](void* handle) -> vsi_l_offset {
    // Moving by 0 from the current position changes nothing and returns that position.
    return static_cast<vsi_l_offset>(lseek(static_cast<File*>(handle)->descriptor, 0, SEEK_CUR));
  };
  calls->eof = [](void* handle) -> int { return static_cast<File*>(handle)->isAtEnd; };
  calls->truncate = [](void* handle, vsi_l_offset size) -> int {
    File& file = *static_cast<File*>(handle);
    return ftruncate(file.descriptor, static_cast<off_t>(size)) < 0 ? Fail(file) : 0;
  };
  calls->flush = [](void*) -> int { return 0; };  // nothing is buffered
  calls->stat = [](void*, const char* path, VSIStatBufL* out, int) -> int { return stat64(path, out); };
  calls->mkdir = [](void*, const char* path, long mode) -> int { return mkdir(path, static_cast<mode_t>(mode)); };
  calls->unlink = [](void*, const char* path) -> int { return unlink(path); };
  VSIInstallPluginHandler(prefix, calls);
  VSIFreeFilesystemPluginCallbacksStruct(calls);
}

}  // namespace

bool IsInMemory(const std::string& path) { return path.starts_with("/vsimem/"); }

std::string CheckedPath(const std::string& path) {
  // These files exist only within GDAL, where the POSIX functions could not find them.
  if (IsInMemory(path)) return path;
  static std::once_flag installed;
  std::call_once(installed, Install);
  // GDAL removes the prefix before it calls back: "/vsichecked//data/a.tif" reaches Open as
  // "/data/a.tif".
  return prefix + path;
}

bool IsSideFileComplete(const std::string& path) {
  const std::string sideFile = path + ".aux.xml";
  // Without a side file, nothing can be incomplete.
  if (access(sideFile.c_str(), F_OK) != 0) return true;
  const CPLErrorHandlerPusher silent(CPLQuietErrorHandler);
  // A file that was cut off lacks closing tags and does not parse. The parser's own message is
  // silenced, and the one below takes its place.
  if (const CPLXMLTreeCloser parsed(CPLParseXMLFile(sideFile.c_str())); parsed) return true;
  NoteGdalError("Its .aux.xml file, with metadata and statistics, could not be written.");
  return false;
}

}  // namespace tovi
