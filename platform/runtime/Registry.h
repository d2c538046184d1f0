// A tree of keys and texts in memory, one for the process and written to no file: class libraries register here, and no
// file can decide what code is loaded. Names ignore letter case, "\" separates them.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi::registry {

// Paths begin below the root of all classes: "CLSID\{…}\InprocServer32". The empty name is a key's default value.
void PutText(TextView key, TextView name, TextView text);  // makes the keys on the way
// Has texts written when somebody first looks into the key: of the hundreds of classes that a library registers each
// time it is loaded, a process uses few.
struct KeyText {
  String key, name, text;  // the key lies below the one that is described; empty: that one itself
};
using Describe = std::vector<KeyText> (*)(const void* subject);
void PutLater(TextView key, Describe describe, const void* subject);
std::optional<String> GetText(TextView key, TextView name = {});
std::vector<String> Subkeys(TextView key);
bool Exists(TextView key);
bool DeleteTree(TextView key);  // false when it does not exist

// Changes whenever a key does.
std::uint64_t Generation() noexcept;

}  // namespace tovi::registry
