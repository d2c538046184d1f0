// Composes objects with many interfaces from members that implement some of them.
#pragma once

#include "platform/runtime/Unknown.h"

namespace tovi {

// A member that implements these interfaces for the object that contains it. QueryInterface and the reference count are
// those of the whole object.
template <class... Interfaces>
class AggregatedObject : public Object<Interfaces...> {
 public:
  explicit AggregatedObject(IUnknown* whole) noexcept { this->JoinAggregate(whole); }
  // Returns the interface if the member currently supports it, without adding a reference, and null otherwise.
  void* FindInterface(const GUID& wanted) noexcept { return this->Find(wanted); }
};

// Returns the interface of the first member that supports it.
template <class... Members>
void* FindInMembers(const GUID& wanted, Members&... members) noexcept {
  void* found = nullptr;
  (void)(((found = members.FindInterface(wanted)) != nullptr) || ...);
  return found;
}

}  // namespace tovi
