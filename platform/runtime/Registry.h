// A tree of keys and texts in memory, one for the process and written to no file: class libraries register here, and no
// file can decide what code is loaded. Names ignore letter case, "\" separates them.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "platform/runtime/Text.h"

namespace tovi::registry {

// Paths begin below the root of all classes: "CLSID\{…}\InprocServer32". The empty name is a key's default value.
void PutText(TextView key, TextView name, TextView text);  // makes the keys on the way
std::optional<String> GetText(TextView key, TextView name = {});
std::vector<String> Subkeys(TextView key);
bool Exists(TextView key);
bool DeleteTree(TextView key);  // false when it does not exist

// Changes whenever a key does.
std::uint64_t Generation() noexcept;

}  // namespace tovi::registry
