/*
 * Keeps one process-wide tree of named keys, each with subkeys and named texts, behind one mutex.
 * The public functions lock it, walk a path from the root with MakeKey or FindKey, and then read
 * or change the key they reach. Texts postponed by PutLater are stored by LoadTexts, once a walk
 * passes through their key or its contents are needed. Changes raise a counter, which Generation
 * reads without the lock.
 */
#include "platform/runtime/Registry.h"

#include <atomic>
#include <map>
#include <mutex>

namespace tovi::registry {
namespace {

struct Key {
  std::map<String, Key, StringLess> keys;
  std::map<String, String, StringLess> texts;
  KeyDescriber describe = nullptr;  // returns the texts that are not stored yet
  const void* subject = nullptr;    // the argument of `describe`
};

struct Tree {
  std::mutex mutex;
  Key root;
  std::atomic<std::uint64_t> generation{0};
};

Tree& TheTree() {
  static Tree& tree = *new Tree;  // never destroyed, which would only delay the end of the process
  return tree;
}

// Removes the first name from a path, and returns it.
TextView NextName(TextView& path) {
  const std::size_t end = std::min(path.find(u'\\'), path.size());
  const TextView name = path.substr(0, end);
  // The last name has no separator behind it, so the cut is limited to the path's size. "A\B"
  // returns "A" and leaves "B"; the next call returns "B" and leaves an empty path, which ends the
  // callers' loops.
  path.remove_prefix(std::min(end + 1, path.size()));
  return name;
}

Key& MakeKey(Key& root, TextView path);

// Returns the key after storing the texts that PutLater postponed. If memory runs out, the next call tries again.
Key& LoadTexts(Key& key) {
  // The describer is removed before it runs, because MakeKey calls LoadTexts for this same key
  // again and would otherwise recurse without end. It runs while the tree's mutex is held, so a
  // describer must not call functions of this namespace that lock it.
  const KeyDescriber describe = std::exchange(key.describe, nullptr);
  if (!describe) return key;
  try {
    for (const KeyText& each : describe(key.subject)) MakeKey(key, each.key).texts[each.name] = each.text;
  } catch (...) {
    key.describe = describe;
    throw;
  }
  return key;
}

Key& MakeKey(Key& root, TextView path) {
  Key* key = &root;
  while (!path.empty()) {
    const TextView part = NextName(path);
    auto& keys = LoadTexts(*key).keys;
    auto next = keys.lower_bound(part);
    // If the name is new, `next` is already the place where it belongs, so the insertion needs no
    // second search. An existing key keeps its first spelling.
    if (next == keys.end() || !EqualNoCase(next->first, part)) next = keys.emplace_hint(next, part, Key());
    key = &next->second;
  }
  return *key;
}

Key* FindKey(TextView path) {
  Key* key = &TheTree().root;
  while (!path.empty()) {
    auto& keys = LoadTexts(*key).keys;
    const auto next = keys.find(NextName(path));
    if (next == keys.end()) return nullptr;
    key = &next->second;
  }
  return key;
}

}  // namespace

void PutText(TextView path, TextView name, TextView text) {
  Tree& tree = TheTree();
  const std::lock_guard lock(tree.mutex);
  // Postponed texts are stored first, so that they cannot overwrite this newer text later.
  LoadTexts(MakeKey(tree.root, path)).texts[String(name)] = text;
  ++tree.generation;
}

void PutLater(TextView path, KeyDescriber describe, const void* subject) {
  Tree& tree = TheTree();
  const std::lock_guard lock(tree.mutex);
  // A key has room for one describer, so the texts of an earlier one are stored before it is
  // replaced.
  Key& key = LoadTexts(MakeKey(tree.root, path));
  key.describe = describe;
  // Only the pointer is kept, so the subject must stay valid until the describer has run.
  key.subject = subject;
  ++tree.generation;
}

std::optional<String> GetText(TextView path, TextView name) {
  const std::lock_guard lock(TheTree().mutex);
  Key* const key = FindKey(path);
  if (!key) return std::nullopt;
  const auto text = LoadTexts(*key).texts.find(name);
  return text == key->texts.end() ? std::nullopt : std::optional(text->second);
}

std::vector<String> Subkeys(TextView path) {
  const std::lock_guard lock(TheTree().mutex);
  std::vector<String> names;
  if (Key* const key = FindKey(path))
    for (const auto& [name, subkey] : LoadTexts(*key).keys) names.push_back(name);
  return names;
}

bool Exists(TextView path) {
  const std::lock_guard lock(TheTree().mutex);
  return FindKey(path) != nullptr;
}

bool DeleteTree(TextView path) {
  Tree& tree = TheTree();
  const std::lock_guard lock(tree.mutex);
  const std::size_t split = path.rfind(u'\\');
  // The key is erased from its parent's map, so the path is split at the last separator: "A\B\C"
  // gives the parent "A\B" and the name "C". Without a separator the parent is the root.
  Key* const parent = split == TextView::npos ? &tree.root : FindKey(path.substr(0, split));
  if (!parent) return false;
  LoadTexts(*parent);
  const auto key = parent->keys.find(split == TextView::npos ? path : path.substr(split + 1));
  if (key == parent->keys.end()) return false;
  parent->keys.erase(key);
  ++tree.generation;
  return true;
}

std::uint64_t Generation() noexcept { return TheTree().generation; }

}  // namespace tovi::registry
