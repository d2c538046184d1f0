// Objects with many interfaces are made of parts.
#pragma once

#include "platform/runtime/Unknown.h"

namespace tovi {

// A piece of an object that has interfaces and state of its own. It is a member of the object, which answers for it.
template <class... Interfaces>
class Part : public Object<Interfaces...> {
 public:
  explicit Part(IUnknown* whole) noexcept { this->JoinAggregate(whole); }
  // Its pointer for an interface that it offers at the moment, without a new reference; null for all others.
  void* Offer(const GUID& wanted) noexcept { return this->Find(wanted); }
};

// What the first of the parts offers that has the interface.
template <class... Parts>
void* FindInParts(const GUID& wanted, Parts&... parts) noexcept {
  void* found = nullptr;
  (void)(((found = parts.Offer(wanted)) != nullptr) || ...);
  return found;
}

}  // namespace tovi
