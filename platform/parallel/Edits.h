// Many threads read pixels while one changes what these are computed from.
#pragma once

#include "platform/runtime/NotCopied.h"

namespace tovi {

// Lives while a thread reads pixels, or takes a raster of a dataset. Until then everything stays as it is.
class ReadHold : NotCopied {
 public:
  ReadHold() noexcept;
  ~ReadHold();
};

// The answer of `ask`, during which everything stays as it is.
template <class Ask>
auto AskHeld(const Ask& ask) {
  const ReadHold hold;
  return ask();
}

// Lives while a thread binds something. Where others may be reading that, it waits until their reads have ended, and
// new ones wait for it: each sees all of the change or nothing. What is not in use yet only reads others. Inside a read
// or another edit it does nothing more.
class EditScope : NotCopied {
 public:
  explicit EditScope(bool isInUse = true) noexcept;
  ~EditScope();
};

// Whether this thread is inside one of both. Threads that work for it belong to the same read or edit, and must not
// wait for it: each has a HelperScope with this thread's answer.
bool IsHolding() noexcept;
class HelperScope : NotCopied {
 public:
  explicit HelperScope(bool holds) noexcept;
  ~HelperScope();

 private:
  const bool m_holds;
};

}  // namespace tovi
