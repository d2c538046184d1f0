// Locks of what reads and edits need too.
#pragma once

#include <mutex>

#include "platform/parallel/Edits.h"

namespace tovi {

// An edit may wait for such a lock while it keeps everybody from reading, so that nobody may wait for his turn to read
// with the lock in hand: reading begins first.
template <class Mutex>
struct HeldLock {
  explicit HeldLock(Mutex& mutex) : lock(mutex) {}
  const ReadHold hold;
  const std::lock_guard<Mutex> lock;
};

}  // namespace tovi
