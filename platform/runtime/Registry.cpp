#include "platform/runtime/Registry.h"

#include <atomic>
#include <map>
#include <mutex>

namespace tovi::registry {
namespace {

struct Key {
  std::map<String, Key, StringLess> keys;
  std::map<String, String, StringLess> texts;
};

struct Tree {
  std::mutex mutex;
  Key root;
  std::atomic<std::uint64_t> generation{0};
};

Tree& TheTree() {
  static Tree tree;
  return tree;
}

// Takes the first name off a path.
TextView NextName(TextView& path) {
  const std::size_t end = std::min(path.find(u'\\'), path.size());
  const TextView name = path.substr(0, end);
  path.remove_prefix(std::min(end + 1, path.size()));
  return name;
}

const Key* FindKey(TextView path) {
  const Key* key = &TheTree().root;
  while (!path.empty()) {
    const auto next = key->keys.find(NextName(path));
    if (next == key->keys.end()) return nullptr;
    key = &next->second;
  }
  return key;
}

}  // namespace

void PutText(TextView path, TextView name, TextView text) {
  Tree& tree = TheTree();
  const std::lock_guard lock(tree.mutex);
  Key* key = &tree.root;
  while (!path.empty()) {
    const TextView part = NextName(path);
    auto next = key->keys.lower_bound(part);
    if (next == key->keys.end() || !EqualNoCase(next->first, part)) next = key->keys.emplace_hint(next, part, Key());
    key = &next->second;
  }
  key->texts[String(name)] = text;
  ++tree.generation;
}

std::optional<String> GetText(TextView path, TextView name) {
  const std::lock_guard lock(TheTree().mutex);
  const Key* key = FindKey(path);
  if (!key) return std::nullopt;
  const auto text = key->texts.find(name);
  return text == key->texts.end() ? std::nullopt : std::optional(text->second);
}

std::vector<String> Subkeys(TextView path) {
  const std::lock_guard lock(TheTree().mutex);
  std::vector<String> names;
  if (const Key* key = FindKey(path))
    for (const auto& [name, subkey] : key->keys) names.push_back(name);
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
  auto* parent = const_cast<Key*>(split == TextView::npos ? &tree.root : FindKey(path.substr(0, split)));
  if (!parent) return false;
  const auto key = parent->keys.find(split == TextView::npos ? path : path.substr(split + 1));
  if (key == parent->keys.end()) return false;
  parent->keys.erase(key);
  ++tree.generation;
  return true;
}

std::uint64_t Generation() noexcept { return TheTree().generation; }

}  // namespace tovi::registry
