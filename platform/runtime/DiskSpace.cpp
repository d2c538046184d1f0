/*
 * Tests whether a large file fits on the disk, or reserves the room for it in advance, so that a
 * lack of space shows before the writing starts. The process's own limit on file sizes counts as
 * well as the free space. Where a file system does not tell its size, the file is let through.
 */
#include "platform/runtime/DiskSpace.h"

#include <fcntl.h>
#include <sys/resource.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>

#include "platform/runtime/ErrorInfo.h"

namespace tovi {

// Returns 0, or the error number.
static int TryToReserve(int file, std::uint64_t bytes) {
  rlimit limit{};
  if (getrlimit(RLIMIT_FSIZE, &limit) == 0 && bytes > limit.rlim_cur) return EFBIG;
  int reason = 0;
  // Allocates blocks beyond the end of the file without changing its length. A signal may
  // interrupt the call, which is then repeated.
  do reason = fallocate(file, FALLOC_FL_KEEP_SIZE, 0, static_cast<off_t>(bytes)) == 0 ? 0 : errno;
  while (reason == EINTR);
  if (reason != EOPNOTSUPP && reason != ENOSYS) return reason;
  // Network file systems cannot reserve space, but they report how much is free.
  struct statvfs disk {};
  const bool isKnown = fstatvfs(file, &disk) == 0 && disk.f_blocks > 0;
  // The division rounds down, hence the >=: with 10 free blocks of 4096 bytes, 40959 bytes pass
  // and 40960 do not.
  return isKnown && bytes / disk.f_frsize >= disk.f_bavail ? ENOSPC : 0;
}

// Returns e.g. "1.5 GB", in powers of 1000 like disk manufacturers.
static String SizeText(std::uint64_t bytes) {
  constexpr const char16_t* units[] = {u"bytes", u"kB", u"MB", u"GB", u"TB", u"PB", u"EB"};
  double size = static_cast<double>(bytes);
  std::size_t unit = 0;
  for (; size >= 1000 && unit + 1 < std::size(units); ++unit) size /= 1000;
  return FormatString(u"%.3g %s", size, units[unit]);
}

HRESULT CheckDiskSpace(const std::string& file, std::uint64_t bytes) {
  rlimit limit{};
  struct statvfs disk {};
  // The file need not exist yet, so its folder is asked; a bare name has a folder only as an
  // absolute path.
  const std::filesystem::path path = std::filesystem::absolute(file);
  if (statvfs(path.parent_path().c_str(), &disk) != 0 || disk.f_blocks == 0) return S_OK;  // the free space is unknown
  const std::uint64_t free = std::uint64_t{disk.f_bavail} * disk.f_frsize;
  const bool isLimited = getrlimit(RLIMIT_FSIZE, &limit) == 0 && limit.rlim_cur < free;
  const std::uint64_t available = isLimited ? limit.rlim_cur : free;
  if (bytes <= available) return S_OK;
  return ChainError(ResultFromErrno(isLimited ? EFBIG : ENOSPC), FromUtf8(path.filename().string()), {},
                    FormatString(u"The file needs %s, but only %s are free.", SizeText(bytes), SizeText(available)));
}

void ReserveDiskSpace(const std::string& path, std::uint64_t bytes) {
  const int file = open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0666);
  const int reason = file < 0 ? errno : TryToReserve(file, bytes);
  if (file >= 0) close(file);
  if (reason != 0) throw std::filesystem::filesystem_error("write", path, {reason, std::generic_category()});
}

void ReleaseDiskSpace(const std::string& path) {
  std::error_code failed;
  const std::uintmax_t size = std::filesystem::file_size(path, failed);
  // Setting the size it already has keeps the content and frees the blocks reserved beyond the
  // end.
  if (!failed) std::filesystem::resize_file(path, size, failed);
}

}  // namespace tovi
