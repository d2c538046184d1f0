// A tree of keys and texts in memory, one per process. Class libraries register here. It is never read from a file, so
// no file can decide what code is loaded. Names are case-insensitive and separated by "\".
#pragma once

#include "platform/runtime/Text.h"

namespace tovi::registry {

// Paths start below the root of all classes: "CLSID\{…}\InprocServer32". The empty name is a key's default value.
void PutText(TextView key, TextView name, TextView text);  // creates missing keys
// Registers a function that returns the texts of a key when the key is first used. This is faster, because each library
// registers hundreds of classes whenever it is loaded, and a process uses few of them.
struct KeyText {
  String key, name, text;  // `key` is relative to the described key; empty means that key itself
};
using KeyDescriber = std::vector<KeyText> (*)(const void* subject);
void PutLater(TextView key, KeyDescriber describe, const void* subject);
std::optional<String> GetText(TextView key, TextView name = {});
std::vector<String> Subkeys(TextView key);
bool Exists(TextView key);
bool DeleteTree(TextView key);  // false if it does not exist

// Changes whenever a key is changed.
std::uint64_t Generation() noexcept;

}  // namespace tovi::registry
