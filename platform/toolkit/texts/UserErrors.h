// Errors and warnings about texts that users write.
#pragma once

#include <functional>
#include <set>
#include <string>
#include <vector>

#include "platform/runtime/NotCopied.h"
#include "platform/runtime/Result.h"

namespace tovi::texts {

// Receives each warning of this thread once, as long as the object lives. Only the innermost object gets them; without
// any, warnings are dropped.
class WarningListener : NotCopied {
 public:
  explicit WarningListener(std::function<void(const std::string& message)> receive);
  ~WarningListener();

 private:
  friend void Warn(const std::string& message);
  const std::function<void(const std::string&)> m_receive;
  WarningListener* const m_outer;
  std::set<std::string> m_received;
};
void Warn(const std::string& message);

// Throws an exception with the message, because a user's text is wrong.
[[noreturn]] void ThrowError(const std::string& message);
// Returns the error chain of the library's last failure or, if there is none, the meaning of the result.
std::string LibraryError(HRESULT result = E_FAIL);
// Throws the library's error if the result is a failure.
void ThrowIfFailed(HRESULT result);

std::string JoinNames(const std::vector<std::string>& items);  // "a, b, c"; "none" for an empty list

}  // namespace tovi::texts
