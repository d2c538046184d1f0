// Many threads read pixels while one changes what these are computed from.
#pragma once

namespace tovi {

// Lives while a thread reads pixels, or takes a raster of a dataset. Until then everything stays as it is.
class ReadHold {
 public:
  ReadHold() noexcept;
  ~ReadHold();
  ReadHold(const ReadHold&) = delete;
  ReadHold& operator=(const ReadHold&) = delete;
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
class EditScope {
 public:
  explicit EditScope(bool isInUse = true) noexcept;
  ~EditScope();
  EditScope(const EditScope&) = delete;
  EditScope& operator=(const EditScope&) = delete;
};

// Whether this thread is inside one of both. Threads that work for it belong to the same read or edit, and must not
// wait for it: each has a HelperScope with this thread's answer.
bool IsHolding() noexcept;
class HelperScope {
 public:
  explicit HelperScope(bool holds) noexcept;
  ~HelperScope();
  HelperScope(const HelperScope&) = delete;
  HelperScope& operator=(const HelperScope&) = delete;

 private:
  const bool m_holds;
};

}  // namespace tovi
