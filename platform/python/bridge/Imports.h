// What a module imports from beside it. Each module sees its own folder only, and only while it is imported.
#pragma once

#include <mutex>

#include "platform/python/bridge/Interpreter.h"

namespace tovi::python {

inline constexpr const char* ownModules = "_quarnel_module_";  // begins the names that loaded files have in Python

// While it lives, this thread's imports look into the folder first. A file there that lies elsewhere in truth, behind a
// link, runs only when it is trusted there too. One thread at a time has such a folder; the others wait.
class ImportsFrom {
 public:
  explicit ImportsFrom(const std::string& folder);
  ~ImportsFrom();
  ImportsFrom(const ImportsFrom&) = delete;
  ImportsFrom& operator=(const ImportsFrom&) = delete;

 private:
  void DropChanged() const;

  std::unique_lock<std::recursive_mutex> m_lock;
  const std::string* const m_outer;  // the folder of an import that led to this one
  const std::string m_folder;
  py::dict m_others;  // modules that others have imported from their folders
};

}  // namespace tovi::python
