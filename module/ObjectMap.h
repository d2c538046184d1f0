// The library's creatable classes. No file lists them: each class enters itself, with one line in its own file.
#pragma once

#include <span>

#include "platform/runtime/Class.h"

namespace tovi {

// A constant of this type puts its class into the object map when the library is loaded:
//
//   const ObjectMapEntry entry(FunctionRow<about>, CATID_RasterFunction);
struct ObjectMapEntry {
  explicit ObjectMapEntry(const Class& described, const GUID& ofCategory = {});
  ObjectMapEntry(const ObjectMapEntry&) = delete;
  ObjectMapEntry& operator=(const ObjectMapEntry&) = delete;

  Class row;
  GUID category;  // CATID_RasterFunction for a function that hosts offer to their users; else none
};

// All entries, in the order of their classes' names.
std::span<const ObjectMapEntry* const> ObjectMap();

}  // namespace tovi
