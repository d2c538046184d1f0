// Locks between processes and between threads that create the same stored file.
#pragma once

#include "platform/runtime/Files.h"
#include "platform/runtime/UnfinishedFiles.h"

namespace tovi {

// A lock file, which exists while the lock is held. If a process dies, its file remains, but the system releases the
// flock on it: the file is then stale, and the next process removes it.
class FileLock : NotCopied {
 public:
  ~FileLock() { Release(); }

  HRESULT TryAcquire(TextView path);  // S_FALSE if another process or thread holds it
  void Release();

 private:
  void Unlink() const;

  std::string m_path;
  int m_file = -1;
  UnfinishedFiles m_unfinished{[this] { Unlink(); }};
};

}  // namespace tovi
