// Combines a mutex with a ReadLock, for data that both reads and edits need.
#pragma once

#include <mutex>

#include "platform/parallel/Edits.h"

namespace tovi {

// Takes the ReadLock before the mutex. In the other order, there would be a deadlock: an edit that blocks new reads may
// wait for the mutex, while its owner waits to read.
template <class Mutex>
struct HeldLock {
  explicit HeldLock(Mutex& mutex) : lock(mutex) {}
  const ReadLock hold;
  const std::lock_guard<Mutex> lock;
};

}  // namespace tovi
