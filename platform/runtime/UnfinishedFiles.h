// Temporary files that are not yet moved to their final place. A process that must end while a library is busy deletes
// them all at once.
#pragma once

#include <functional>
#include <list>
#include <mutex>

#include "platform/runtime/NotCopied.h"

namespace tovi {

class UnfinishedFiles : NotCopied {
 public:
  explicit UnfinishedFiles(std::function<void()> discard);  // `discard` deletes the files
  ~UnfinishedFiles();                                       // destroy this after the files were moved or deleted

  // Hold this lock while moving files, so that either all of them or none get their final names.
  using MoveLock = std::unique_lock<std::recursive_mutex>;
  static MoveLock LockMoves();
  // Call this last before the process ends: it deletes the files, and from then on blocks every thread that tries to
  // move one.
  static void DiscardAll();

 private:
  std::list<std::function<void()>>::iterator m_discard;
};

}  // namespace tovi
