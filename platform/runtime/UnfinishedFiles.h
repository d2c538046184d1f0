// Files that are made beside their place and not yet delivered. A process that is told to end while a library is busy
// removes them all at once.
#pragma once

#include <functional>
#include <list>
#include <mutex>

#include "platform/runtime/NotCopied.h"

namespace tovi {

class UnfinishedFiles : NotCopied {
 public:
  explicit UnfinishedFiles(std::function<void()> discard);
  ~UnfinishedFiles();  // they are delivered, or removed by their owner

  // Held while files take their places, so that they do so either all or not at all.
  using Moving = std::unique_lock<std::recursive_mutex>;
  static Moving Move();
  // The last that a process does: from now on no file takes its place, and whoever tries waits for the end.
  static void DiscardAll();

 private:
  std::list<std::function<void()>>::iterator m_discard;
};

}  // namespace tovi
