// Composes objects with many interfaces from parts.
#pragma once

#include "platform/runtime/Unknown.h"

namespace tovi {

// A part of an object, with its own interfaces and state. It is a member of the object, which handles its
// QueryInterface and reference count.
template <class... Interfaces>
class Part : public Object<Interfaces...> {
 public:
  explicit Part(IUnknown* whole) noexcept { this->JoinAggregate(whole); }
  // Returns the pointer for an interface that the part currently supports, without adding a reference; null otherwise.
  void* FindInterface(const GUID& wanted) noexcept { return this->Find(wanted); }
};

// Returns the interface of the first part that supports it.
template <class... Parts>
void* FindInParts(const GUID& wanted, Parts&... parts) noexcept {
  void* found = nullptr;
  (void)(((found = parts.FindInterface(wanted)) != nullptr) || ...);
  return found;
}

}  // namespace tovi
