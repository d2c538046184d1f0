#include "platform/runtime/FileEntries.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <pugixml.hpp>
#include <set>

#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/FileNames.h"

namespace tovi {

namespace fs = std::filesystem;

bool EntryExists(const std::string& path) {
  std::error_code none;
  return fs::exists(fs::symlink_status(path, none));
}

std::string ResolveLinks(std::string path) {
  constexpr int mostLinks = 40;
  std::error_code none;
  for (int i = 0; i < mostLinks && fs::is_symlink(path, none); ++i) {
    const fs::path next = fs::read_symlink(path, none);
    // The system resolves ".." from the real folder, not from a link to it.
    const fs::path folder = fs::canonical((fs::absolute(path).parent_path() / next).parent_path(), none);
    if (next.empty() || folder.empty()) break;
    path = folder / next.filename();
  }
  return path;
}

int FindWriteError(const std::string& path) {
  struct stat status {};
  if (stat(path.c_str(), &status) != 0) return errno == ENOENT ? 0 : errno;
  return S_ISREG(status.st_mode) || S_ISDIR(status.st_mode) ? 0 : ENXIO;
}

bool IsPipe(const std::string& path) {
  if (FindWriteError(path) == ENXIO) return true;
  // GDAL's names for compressed files and parts of files contain a path: "/vsigzip/a.tif", "GTIFF_DIR:2:a.tif".
  // An existing path is no such name.
  for (std::size_t first = 0, end = EntryExists(path) ? path.npos : 0; end != path.npos; first = end + 1) {
    end = path.find_first_of(":,\"", first);
    std::string part = path.substr(first, end - first);
    while (part.starts_with("/vsi") && part.find('/', 1) != part.npos) part.erase(0, part.find('/', 1) + 1);
    if (FindWriteError(part) == ENXIO) return true;
  }
  return false;
}

// Returns the path itself if it is a pipe, or the first pipe that a VRT file refers to; empty if there is none. Skips
// large VRT files: the programs that write them have opened each source, and checking all of them again would take as
// long as opening the VRT.
static std::string FindPipe(const std::string& path, std::set<std::string>& seen) {
  constexpr std::uintmax_t longest = 256 << 10;
  std::error_code none;
  if (IsPipe(path)) return path;
  if (!path.ends_with(".vrt") || fs::file_size(path, none) > longest || !seen.insert(path).second) return {};
  const std::string folder = fs::path(path).replace_filename("");
  std::string found;
  const auto leadsToPipe = [&](const pugi::xml_node& node) {
    const std::string_view name = node.name();
    if (name != "SourceFilename" && name != "SourceDataset" && name != "SrcDataSource") return false;
    const bool isRelative = node.attribute("relativeToVRT").as_bool();
    found = FindPipe((isRelative ? folder : "") + node.child_value(), seen);
    return !found.empty();
  };
  pugi::xml_document document;
  document.load_file(path.c_str(), pugi::parse_minimal | pugi::parse_escapes);
  document.find_node(leadsToPipe);
  return found;
}

HRESULT RefusePipe(TextView path) {
  std::set<std::string> seen;
  const std::string pipe = FindPipe(ToFileName(path), seen);
  return pipe.empty() ? S_OK : ChainError(ResultFromErrno(ENXIO), FromFileName(pipe), {});
}

HRESULT TryReading(const std::string& path) {
  const int file = open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
  if (file < 0) return ResultFromErrno(errno);
  char first = 0;
  const bool fails = read(file, &first, 1) < 0 && errno == EIO;
  close(file);
  return fails ? ResultFromErrno(EIO) : S_OK;
}

FileState StateOfFile(const std::string& path) {
  struct stat status {};
  if (stat(path.c_str(), &status) != 0) return {};
  if (S_ISDIR(status.st_mode)) return {.number = status.st_ino};
  return {status.st_ino, status.st_size, status.st_mtim.tv_sec, status.st_mtim.tv_nsec};
}

}  // namespace tovi
