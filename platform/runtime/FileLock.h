// Locks between processes, and between threads, that make the same stored thing.
#pragma once

#include "platform/runtime/Files.h"
#include "platform/runtime/UnfinishedFiles.h"

namespace tovi {

// A file that stands for as long as somebody holds the lock. A process that dies leaves it behind, but not the lock on
// it: then it counts for nothing, and the next one removes it.
class FileLock : NotCopied {
 public:
  ~FileLock() { Release(); }

  HRESULT TryAcquire(TextView path);  // S_FALSE when another one holds it
  void Release();

 private:
  void Unlink() const;

  std::string m_path;
  int m_file = -1;
  UnfinishedFiles m_unfinished{[this] { Unlink(); }};
};

}  // namespace tovi
