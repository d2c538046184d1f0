/*
 * Implements file access on Linux system calls and std::filesystem. NewFile, WriteFile and
 * CopyFile share one path: FileBeside creates a locked file next to the target, the content goes
 * into it, and a rename puts it in place, so readers see the old file or the new one. Another
 * group of functions finds the file path within data source names, testing candidates against the
 * disk. Paths pass through ToNative on their way to the system, and failures are reported as
 * results made from errno or an error code.
 */
#include "platform/runtime/Files.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "platform/runtime/FileEntries.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/UnfinishedFiles.h"
#include "platform/runtime/Variant.h"

namespace tovi {
namespace {

namespace fs = std::filesystem;

// Owns a file descriptor and closes it. A negative number means that opening failed and is left
// alone. In a return statement, the result is computed from errno before the destructor runs, so
// close() cannot disturb it.
class Descriptor : NotCopied {
 public:
  explicit Descriptor(int number) : m_number(number) {}
  ~Descriptor() {
    if (m_number >= 0) close(m_number);
  }
  operator int() const { return m_number; }

 private:
  int m_number;
};

// A new file next to a target, deleted unless it is moved to the target's place. It stays locked while it is being
// written, which distinguishes it from files that a dead process has left.
class FileBeside {
 public:
  explicit FileBeside(TextView target) : m_target(ResolveLinks(ToNative(target))), file(Create()) {}
  ~FileBeside() { Discard(); }

  HRESULT MoveIntoPlace(bool replace, bool flushesToDisk = true) {
    // Held until the function returns, so that the rename and the change of m_moved appear as one
    // step to others who take this lock.
    const auto lock = UnfinishedFiles::LockMoves();
    const int result = replace ? rename(path.c_str(), m_target.c_str()) : RenameIfFree(path, m_target);
    if (result != 0) return ResultFromErrno(errno);
    m_moved = true;
    if (!flushesToDisk) return S_OK;
    // The new directory entry survives a power failure only after the folder is flushed too.
    const fs::path parent = fs::path(m_target).parent_path();
    const Descriptor folder(open(parent.empty() ? "." : parent.c_str(), O_RDONLY | O_DIRECTORY));
    if (folder >= 0) fsync(folder);
    return S_OK;
  }

  // Fails if the target exists, while rename() would replace it. On file systems without RENAME_NOREPLACE, uses link()
  // and unlink() instead.
  static int RenameIfFree(const std::string& from, const std::string& to) {
    if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) return 0;
    if (errno != EINVAL) return -1;
    // link() fails with EEXIST if the target exists, just like the call above. For a moment, the
    // file has both names.
    return link(from.c_str(), to.c_str()) == 0 ? unlink(from.c_str()) : -1;
  }

 private:
  void Discard() const {
    // If Create failed, the path may name a file that belongs to someone else, so it must not be
    // deleted.
    if (!m_moved && file >= 0) unlink(path.c_str());
  }
  int Create() {
    if (const int reason = FindWriteError(m_target)) {
      errno = reason;
      return -1;
    }
    const String folder = FromFileName(fs::path(m_target).parent_path().string());
    for (;;) {
      path = ToNative(GenerateFileName(folder, u".new-", /*extension=*/{}));
      // GenerateFileName only found the name free a moment ago. With O_EXCL, a file created since
      // then makes the call fail instead of being overwritten.
      const int created = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
      if (created < 0) return created;
      // Only EWOULDBLOCK means that another holder has the lock. On other errors, as on a file
      // system without locks, the file is used unlocked.
      const bool isTaken = flock(created, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK;
      // Between open() and flock(), a cleanup may already have deleted the name; the descriptor
      // would then lead to a file that cannot be renamed.
      if (!isTaken && access(path.c_str(), F_OK) == 0) return created;
      close(created);  // a cleanup mistook it for an abandoned file before it was locked
    }
  }

  std::string m_target;
  bool m_moved = false;

 public:
  std::string path;
  const Descriptor file;  // created after the members above, which it needs; if negative, `errno` has the reason

 private:
  // Declared last, so that it is created after the path and the file, and destroyed before them:
  // its callback uses both.
  const UnfinishedFiles m_unfinished{[this] { Discard(); }};
};

HRESULT WriteAll(int file, const char* data, std::size_t bytes) {
  while (bytes > 0) {
    const ssize_t written = write(file, data, bytes);
    if (written < 0 && errno == EINTR) continue;
    // A write of zero bytes makes no progress and would repeat forever, so it counts as a full
    // disk.
    if (written <= 0) return written < 0 ? ResultFromErrno(errno) : E_DISK_FULL;
    data += written;
    bytes -= static_cast<std::size_t>(written);
  }
  return S_OK;
}

// Returns the real path of the entry, without following the entry itself if it is a link. Empty if its folder does not
// exist.
fs::path RealPathOf(TextView path) {
  fs::path entry = fs::absolute(ToNative(path));
  std::error_code none;
  // A path that ends in "/" has no file name; its parent is the same folder without the slash.
  if (!entry.has_filename()) entry = entry.parent_path();
  // Only a plain name can be appended to the resolved folder. Other names are resolved as a whole,
  // as they do not name an entry of that folder.
  if (!IsPlainName(FileOf(FromFileName(entry.native())))) return fs::canonical(entry, none);
  const fs::path folder = fs::canonical(entry.parent_path(), none);
  return folder.empty() ? folder : folder / entry.filename();
}

}  // namespace

std::string ToNative(TextView path) {
  std::string text = ToFileName(path);
  std::replace(text.begin(), text.end(), '\\', '/');
  return text;
}

// Keeps the name of an item in a file unchanged.
String FullPath(TextView path) {
  if (IsFullPath(path)) return String(path);
  std::error_code none;
  // Only the file part is made absolute, because ToNative would turn the "\\" before the item into
  // "/". With an existing b.nc in the working directory /data, "b.nc\\wind" becomes
  // "/data/b.nc\\wind".
  const TextView file = ContainerOf(path);
  return FromFileName(fs::absolute(ToNative(file), none).lexically_normal().string()).append(path.substr(file.size()));
}

bool FileExists(TextView path) {
  std::error_code none;
  return !path.empty() && fs::exists(ToNative(path), none);
}
TextView ContainerOf(TextView path) {
  const std::size_t item = path.find(u'\\');
  if (item == TextView::npos || item == 0 || item + 1 == path.size()) return path;
  const TextView container = path.substr(0, item);
  // Such a store is a folder whose items are folders as well, so the path to an item exists on
  // disk, and yet the store is the container.
  const bool keepsItemsInFolders = FileExists(JoinPath(container, u".zgroup"));
  // ToNative reads "\\" as "/", so "folder\\a.tif" exists if it is just a file in a folder. It is
  // then a path without an item.
  if (FileExists(path) && !keepsItemsInFolders) return path;
  // In an absolute path, "\\" only separates items from their file, even if the file does not exist any more.
  return path.front() == u'/' || FileExists(container) ? container : path;
}

// Returns the length of the prefix before the path in a data source name.
static std::size_t PrefixLength(TextView name) {
  if (name.starts_with(u"/vsimem/")) return 0;  // the path itself, of a file in memory
  if (name.starts_with(u"/vsi")) {
    // For "/vsizip/a.zip/b.tif", the second "/" is at 7, so the path starts at 8. Without a second
    // "/", npos + 1 wraps to 0, which means no prefix.
    const std::size_t start = name.find(u'/', 1) + 1;
    // Braces can enclose the archive's path, as in "/vsizip/{a.zip}/b.tif"; FindPath treats the
    // closing one as a separator.
    return start > 0 && start < name.size() && name[start] == u'{' ? start + 1 : start;
  }
  // Names of GDAL drivers, also with numbers, as in NETCDF:a.nc:rain and GTIFF_DIR:2:a.tif.
  const std::size_t end = name.find_first_not_of(u"ABCDEFGHIJKLMNOPQRSTUVWXYZ_0123456789");
  if (end > 0 && end < name.size() && name[end] == u':' && !name.substr(end).starts_with(u"://"))
    return end + 1 + PrefixLength(name.substr(end + 1));
  const std::size_t colon = name.find(u":/");
  // Accepts a prefix in other letters before an absolute path: "abc:/data/a.nc" gives 4. A colon
  // after the first "/" belongs to the path, and "://" to a URL.
  return colon == TextView::npos || colon > name.find(u'/') || name.substr(colon).starts_with(u"://") ? 0 : colon + 1;
}

// Returns the first path in the name that fits: all of it, or the part before one of its separators. Empty if none
// fits. A folder, like a product, fits only as the whole path or before the name of an item.
template <class Fits>
static TextView FindPath(TextView name, Fits fits) {
  const std::size_t open = name.find(u'"'), close = name.rfind(u'"');
  // With two quotes, only the text between them is considered. With none or a single one, both
  // positions are equal, and the search goes on below.
  if (open != close) {
    const TextView quoted = name.substr(open + 1, close - open - 1);
    return fits(quoted, /*mayBeFolder=*/true) ? quoted : TextView();
  }
  const TextView rest = name.substr(PrefixLength(name));
  if (fits(rest, /*mayBeFolder=*/true)) return rest;
  // Tries the shortest part first. In "/data/a.zip/b.tif", "/data" is a folder followed by "/", so
  // it does not fit, and "/data/a.zip" is next. Starting at 1 avoids an empty path.
  for (std::size_t end = 0; (end = rest.find_first_of(u"/\\}:", end + 1)) != TextView::npos;)
    if (const TextView path = rest.substr(0, end); fits(path, rest[end] == u'\\')) return path;
  return {};
}

TextView FilePathIn(TextView name, TextView fileName) {
  const TextView container = ContainerOf(name);
  // With a given file name, only names are compared, so the file need not exist.
  if (fileName.empty() ? FileExists(container) : FileOf(container) == fileName) return container;
  const TextView found = FindPath(name, [&](TextView path, bool mayBeFolder) {
    return fileName.empty() ? FileExists(path) && (mayBeFolder || !IsFolder(path)) : FileOf(path) == fileName;
  });
  return found.empty() ? container : found;
}

String ReplaceFilePath(TextView name, const std::function<String(const String&)>& find) {
  String replacement;
  const TextView path = FindPath(name, [&](TextView relativePath, bool mayBeFolder) {
    if (relativePath.empty() || IsFullPath(relativePath)) return false;
    // FindPath stops at the first path that fits, so this still holds the replacement for that
    // path when the search ends.
    replacement = find(String(relativePath));
    return FileExists(replacement) && (mayBeFolder || !IsFolder(replacement));
  });
  if (path.empty()) return String(name);
  // The path is a view into the name itself, so the distance between the pointers is its offset.
  const auto start = static_cast<std::size_t>(path.data() - name.data());
  return String(name.substr(0, start)) + replacement + String(name.substr(start + path.size()));
}

bool IsFolder(TextView path) {
  std::error_code none;
  return !path.empty() && fs::is_directory(ToNative(path), none);
}
HRESULT MakeFolder(TextView path) {
  std::error_code error;
  fs::create_directories(ToNative(path), error);
  // The folder's existence decides, not the error code, so it is also a success if another process
  // created it meanwhile.
  return IsFolder(path) ? S_OK : error ? ResultFromErrno(error.value()) : E_FAIL;
}

HRESULT FlushFolderToDisk(TextView path) {
  const Descriptor folder(open(ToNative(path).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  return folder >= 0 && syncfs(folder) == 0 ? S_OK : ResultFromErrno(errno);
}

HRESULT ReadFile(TextView path, std::vector<char>& out) {
  const Descriptor file(open(ToNative(path).c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));  // does not block on a pipe
  struct stat status {};
  if (file < 0 || fstat(file, &status) != 0) return ResultFromErrno(errno);
  if (!S_ISREG(status.st_mode)) return E_FAIL;
  std::vector<char> bytes(static_cast<std::size_t>(status.st_size));
  std::size_t done = 0;
  while (done < bytes.size()) {
    const ssize_t count = read(file, bytes.data() + done, bytes.size() - done);
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) return ResultFromErrno(errno);
    // The file has become shorter since fstat(), so the read fails instead of returning part of
    // it. Bytes appended since then are not read.
    if (count == 0) return E_FAIL;
    done += static_cast<std::size_t>(count);
  }
  out = std::move(bytes);
  return S_OK;
}

// Detects UTF-16 without a byte order mark, if the text begins with an ASCII character.
static String TextOfBytes(std::string_view bytes) {
  // Stands for bytes beyond the end. If they counted as zero, the single byte "A" would look like
  // little-endian UTF-16.
  constexpr unsigned notZero = 1;
  const auto byte = [&](std::size_t i) { return i < bytes.size() ? static_cast<std::uint8_t>(bytes[i]) : notZero; };
  const bool isLittle = (byte(0) == 0xFF && byte(1) == 0xFE) || (byte(0) != 0 && byte(1) == 0);
  const bool isBig = (byte(0) == 0xFE && byte(1) == 0xFF) || (byte(0) == 0 && byte(1) != 0);
  if (!isLittle && !isBig) return FromUtf8(bytes);
  String text;
  // Joins two bytes per unit: 41 00 gives U+0041 in little-endian order. An odd byte at the end is
  // dropped.
  for (std::size_t i = 0; i + 1 < bytes.size(); i += 2)
    text += static_cast<char16_t>(isLittle ? byte(i) | byte(i + 1) << 8 : byte(i) << 8 | byte(i + 1));
  return text;
}

HRESULT ReadFile(TextView path, String& out) {
  std::vector<char> bytes;
  RETURN_IF_FAILED(ReadFile(path, bytes));
  out = TextOfBytes({bytes.data(), bytes.size()});
  // Done after decoding, when the mark is the same character in either byte order.
  if (out.starts_with(u'\xFEFF')) out.erase(0, 1);
  return S_OK;
}

struct NewFile::Parts {
  explicit Parts(TextView target) : beside(target) {
    struct stat earlier {};
    // Gives the new file the permissions of the one it will replace. If there is none, stat()
    // fails and the mode from creation stays. The mask removes the file type from the mode.
    if (file < 0 || (stat(ToNative(target).c_str(), &earlier) == 0 && fchmod(file, earlier.st_mode & 07777) != 0))
      result = ResultFromErrno(errno);
  }

  FileBeside beside;
  // Refers to a member of `beside`, which must therefore be declared first.
  const Descriptor& file = beside.file;
  HRESULT result = S_OK;
};
NewFile::NewFile(TextView target) : m_parts(std::make_unique<Parts>(target)) {}
NewFile::~NewFile() = default;

HRESULT NewFile::Write(std::span<const char> bytes) {
  // After a failure, later pieces are skipped and the first result is kept, so Deliver refuses to
  // put an incomplete file in place.
  if (Succeeded(m_parts->result)) m_parts->result = WriteAll(m_parts->file, bytes.data(), bytes.size());
  return m_parts->result;
}
HRESULT NewFile::Deliver(bool flushesToDisk) {
  RETURN_IF_FAILED(m_parts->result);
  // The content must reach the disk before the rename does. Otherwise, a power failure could leave
  // the target's name on a file without its content.
  if (flushesToDisk && fsync(m_parts->file) != 0) return ResultFromErrno(errno);
  return m_parts->beside.MoveIntoPlace(/*replace=*/true, flushesToDisk);
}

HRESULT WriteFile(TextView path, std::span<const char> bytes) {
  NewFile file(path);
  RETURN_IF_FAILED(file.Write(bytes));
  return file.Deliver();
}

HRESULT CopyFile(TextView from, TextView to, bool failIfExists) {
  // Saves the copying if the target is already there. One that appears during the copying is found
  // by MoveIntoPlace, which then does not replace it.
  if (failIfExists && FileExists(to)) return E_FILE_EXISTS;
  FileBeside beside(to);
  if (beside.file < 0) return ResultFromErrno(errno);
  std::error_code error;
  // FileBeside has already created the file, so copying has to overwrite it.
  fs::copy_file(ToNative(from), beside.path, fs::copy_options::overwrite_existing, error);
  return error ? ResultFromErrno(error.value()) : beside.MoveIntoPlace(!failIfExists);
}
// Only renames and never copies, so it fails if the paths are on different file systems.
HRESULT MoveFile(TextView from, TextView to) {
  return FileBeside::RenameIfFree(ToNative(from), ToNative(to)) == 0 ? S_OK : ResultFromErrno(errno);
}
HRESULT DeleteFile(TextView path) { return unlink(ToNative(path).c_str()) == 0 ? S_OK : ResultFromErrno(errno); }

HRESULT GetTimeStamp(TextView path, double& date) {
  struct stat status {};
  if (stat(ToNative(path).c_str(), &status) != 0) return ResultFromErrno(errno);
  date = DateFromMilliseconds(static_cast<double>(status.st_mtim.tv_sec) * 1000 +
                              static_cast<double>(status.st_mtim.tv_nsec) / 1e6);
  return S_OK;
}

HRESULT GetFileVersion(TextView path, String& out) {
  struct stat status {};
  if (stat(ToNative(path).c_str(), &status) != 0) return ResultFromErrno(errno);
  out.clear();
  // Includes the status change time (ctime), which users cannot set.
  for (const std::int64_t part :
       {status.st_size, status.st_mtim.tv_sec, status.st_mtim.tv_nsec, status.st_ctim.tv_sec, status.st_ctim.tv_nsec})
    out += NumberToText(part) + u' ';
  return S_OK;
}

HRESULT SetTimeStamp(TextView path, double date) {
  // Dates count days, so the distance from the date of 1970 is multiplied by the milliseconds of a
  // day.
  const auto milliseconds = std::llround((date - DateFromMilliseconds(0)) * 86400000);  // per day
  // The nanoseconds must not be negative. For -1 ms, division gives 0, the correction makes it -1
  // s, and the rest is 999 ms.
  const std::int64_t seconds = milliseconds / 1000 - (milliseconds % 1000 < 0);         // rounded down
  // The first entry is the access time, which stays unchanged.
  const timespec times[] = {{0, UTIME_OMIT}, {seconds, (milliseconds - seconds * 1000) * 1000000}};
  return utimensat(AT_FDCWD, ToNative(path).c_str(), times, 0) == 0 ? S_OK : ResultFromErrno(errno);
}

HRESULT DeleteFolder(TextView path) {
  const fs::path folder = RealPathOf(path);
  std::error_code error;
  if (!fs::is_directory(folder, error)) return error ? ResultFromErrno(error.value()) : E_INVALIDARG;
  // Compares the folders themselves rather than their paths, so another spelling or a link to one
  // of them is recognised as well.
  for (const String& kept : {String(u"/"), String(FolderOf(DocumentsFolder())), TempFolder()})
    if (std::error_code none; fs::equivalent(folder, ToNative(kept), none)) return E_ACCESSDENIED;
  // Renames the folder first, so that other processes see either all of it or nothing.
  const fs::path renamedFolder = ToNative(GenerateFileName(FolderOf(path), u"deleted-", /*extension=*/{}));
  fs::rename(folder, renamedFolder, error);
  // If the folder cannot be renamed, it is deleted where it is. This call sets the error anew, so
  // only the deletion decides the result.
  fs::remove_all(error ? folder : renamedFolder, error);
  return error ? ResultFromErrno(error.value()) : S_OK;
}

String TempFolder() {
  const char* folder = std::getenv("TMPDIR");
  // An empty TMPDIR counts as unset. Slashes at the end are removed, except from "/" itself.
  String path = FromFileName(folder && *folder ? folder : "/tmp");
  while (path.size() > 1 && path.back() == u'/') path.pop_back();
  return path;
}

String DocumentsFolder() {
  const char* home = std::getenv("HOME");
  return home && *home ? JoinPath(FromFileName(home), u"Documents") : String();
}
String InstallFolder() {
  Dl_info info;
  // Looks up the address of this very function, which gives the library that contains it and not
  // the program that loaded it.
  if (!dladdr(reinterpret_cast<void*>(&InstallFolder), &info)) return {};
  std::error_code none;
  return FromFileName(fs::canonical(info.dli_fname, none).parent_path().string());
}

String GenerateFileName(TextView folder, TextView prefix, TextView extension) {
  for (;;) {
    const GUID random = CreateGuid();
    std::uint64_t digits = 0;
    std::memcpy(&digits, random.Data4, sizeof digits);
    const String name = String(prefix) + FormatString(u"%08x%08x", random.Data1, static_cast<std::uint32_t>(digits));
    String path = JoinPath(folder, extension.empty() ? name : name + u"." + String(extension));
    // The name is free only at this moment; whoever creates the file must still expect that
    // another process was faster.
    if (!FileExists(path)) return path;
  }
}

String GetUniqueName() {
  const String text = StringFromGUID(CreateGuid());
  return text.substr(1, text.size() - 2);  // removes the braces
}

String GetFormattedTime() {
  using namespace std::chrono;
  // Reads the clock once, so that date and time belong together even at midnight. 5 March 2024,
  // 06:07:08.009 gives "20240305060708009".
  const auto now = floor<milliseconds>(system_clock::now());
  const year_month_day date(floor<days>(now));
  const hh_mm_ss time(now - floor<days>(now));
  return FormatString(u"%04d%02u%02u%02ld%02ld%02ld%03ld", static_cast<int>(date.year()),
                      static_cast<unsigned>(date.month()), static_cast<unsigned>(date.day()), time.hours().count(),
                      time.minutes().count(), time.seconds().count(), time.subseconds().count());
}

ScratchFileHelper::~ScratchFileHelper() {
  std::error_code none;
  // Resolves links and ".." in both folders before comparing them. A link at the end of the path
  // is itself deleted, not what it points to.
  const fs::path path = RealPathOf(m_path), folder = fs::canonical(ToNative(TempFolder()), none);
  // Compares whole path components, so "/tmpfiles/a" is not below "/tmp".
  const auto [inFolder, inPath] = std::mismatch(folder.begin(), folder.end(), path.begin(), path.end());
  // An empty folder path would be a prefix of every path, so it is excluded. The last condition
  // keeps the temporary folder itself.
  if (!folder.empty() && inFolder == folder.end() && inPath != path.end()) fs::remove_all(path, none);
}

bool AreSameFiles(TextView file, TextView other) {
  constexpr std::streamsize chunk = 1 << 20;
  std::ifstream first(ToNative(file), std::ios::binary), second(ToNative(other), std::ios::binary);
  std::vector<char> fileBytes(chunk), otherBytes(chunk);
  while (first.good() && second.good()) {
    first.read(fileBytes.data(), chunk);
    second.read(otherBytes.data(), chunk);
    // Compares whole buffers even if the last chunk is shorter: what remains behind it comes from
    // the previous chunk, which was equal, or is still zero.
    if (first.gcount() != second.gcount() || fileBytes != otherBytes) return false;
  }
  // Both must have reached their end. A file that could not be opened never does, so the result is
  // false.
  return first.eof() && second.eof();
}

}  // namespace tovi
