// A readers-writer lock: many threads read pixels, while one edits the functions or data that these are computed from.
#pragma once

#include "platform/runtime/NotCopied.h"

namespace tovi {

// Put this around reading pixels or getting a raster of a dataset. Edits wait until it is destroyed.
class ReadLock : NotCopied {
 public:
  ReadLock() noexcept;
  ~ReadLock();
};

// Returns the result of `body`, with a ReadLock around it.
template <class Body>
auto WithReadLock(const Body& body) {
  const ReadLock hold;
  return body();
}

// Put this around binding. If other threads may be reading the object, waits until all current reads have ended, and
// new ones wait for the edit: each read sees all of the change or nothing. Otherwise, the object itself only reads
// others, so a ReadLock is enough. Does nothing inside a read or another edit.
class EditScope : NotCopied {
 public:
  explicit EditScope(bool mayBeRead = true) noexcept;
  ~EditScope();
};

// Returns whether this thread is inside a read or an edit. Helper threads belong to the same read or edit, and must not
// wait for it: each of them has a HelperScope with this result.
bool IsReadingOrEditing() noexcept;
class HelperScope : NotCopied {
 public:
  explicit HelperScope(bool isInside) noexcept;
  ~HelperScope();

 private:
  const bool m_isInside;
};

}  // namespace tovi
