// What people are told when something is wrong with the texts that they wrote.
#pragma once

#include <functional>
#include <set>
#include <string>
#include <vector>

#include "platform/runtime/NotCopied.h"
#include "platform/runtime/Result.h"

namespace tovi::texts {

// Hears each warning of this thread once while it lives. The innermost one counts; without any, nobody hears them.
class WarningListener : NotCopied {
 public:
  explicit WarningListener(std::function<void(const std::string& message)> hear);
  ~WarningListener();

 private:
  friend void Warn(const std::string& message);
  const std::function<void(const std::string&)> m_hear;
  WarningListener* const m_outer;
  std::set<std::string> m_heard;
};
void Warn(const std::string& message);

// A mistake of whoever wrote the texts. It ends the work as an exception with the message.
[[noreturn]] void Complain(const std::string& message);
// The library's account of its last failure, or without one what the result means.
std::string LibraryError(HRESULT result = E_FAIL);
// Complains of what the library could not do.
void Require(HRESULT result);

// "a, b, c"; "none" for an empty list.
std::string Listed(const std::vector<std::string>& items);

}  // namespace tovi::texts
