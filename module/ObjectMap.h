// The library's creatable classes.
#pragma once

#include <span>

#include "platform/runtime/Class.h"

namespace tovi {

// In the order in which they are registered. A class that stands twice is created by its first entry; the later one
// adds its category at registration.
struct ObjectMapEntry {
  const Class* row;
  GUID category;  // or none
};
std::span<const ObjectMapEntry> ObjectMap();

}  // namespace tovi
