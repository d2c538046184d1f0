#include "platform/runtime/FileLock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

namespace tovi {

// Removes the lock file if its holder is gone. Returns false if the lock is still held.
static bool RemoveStale(const std::string& path) {
  const int file = open(path.c_str(), O_RDWR | O_CLOEXEC);
  if (file < 0) return errno == ENOENT;
  const bool isStale = flock(file, LOCK_EX | LOCK_NB) == 0;
  struct stat opened {
  }, named{};
  const bool isSame = fstat(file, &opened) == 0 && stat(path.c_str(), &named) == 0 && opened.st_ino == named.st_ino &&
                      opened.st_dev == named.st_dev;
  if (isStale && isSame) unlink(path.c_str());
  close(file);
  return isStale;
}

HRESULT FileLock::TryAcquire(TextView path) {
  if (m_file >= 0) return S_OK;
  const auto lock = UnfinishedFiles::LockMoves();
  m_path = ToNative(path);
  // The file is locked before it gets its final name, so that no other process considers it stale.
  const String draft = GenerateFileName(FolderOf(path), u".lock-", /*extension=*/{});
  const std::string native = ToNative(draft);
  const int file = open(native.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
  if (file < 0) return ResultFromErrno(errno);
  char machine[256] = {};
  gethostname(machine, sizeof machine - 1);
  const std::string holder = std::string(machine) + " " + std::to_string(getpid()) + "\n";  // for users
  HRESULT result = S_OK;
  if (flock(file, LOCK_EX | LOCK_NB) != 0 || write(file, holder.data(), holder.size()) < 0)
    result = ResultFromErrno(errno);
  else do
      result = MoveFile(draft, path);
    while (result == E_FILE_EXISTS && RemoveStale(m_path));
  if (result == S_OK) {
    m_file = file;
    return S_OK;
  }
  unlink(native.c_str());
  close(file);
  return result == E_FILE_EXISTS ? S_FALSE : result;
}

void FileLock::Unlink() const {
  if (m_file >= 0) unlink(m_path.c_str());
}

void FileLock::Release() {
  if (m_file < 0) return;
  const auto lock = UnfinishedFiles::LockMoves();
  Unlink();
  close(m_file);
  m_file = -1;
}

}  // namespace tovi
