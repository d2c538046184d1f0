// A cache of the most recently used objects, by key. It is large enough for long lists that are used repeatedly, like
// the rasters of a series, which are read for each block.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <unordered_map>
#include <vector>

namespace tovi {

template <class Key, class T, class Hash = std::hash<Key>>
class LastUsed {
 public:
  // The default is for opened rasters: each takes a few kilobytes, and its file need not stay open.
  explicit LastUsed(std::size_t maximumCount = 10000) : m_maximumCount(maximumCount) {}

  // Returns null if there is no such object. The pointer is valid until the next Put.
  T* Find(const Key& key) {
    const auto found = m_entries.find(key);
    if (found == m_entries.end()) return nullptr;
    found->second.lastUse = ++m_uses;
    return std::addressof(found->second.value);
  }
  T& Put(Key key, T value) {
    if (m_entries.size() >= m_maximumCount) DropHalf();
    Entry& entry = m_entries[std::move(key)];
    entry = {std::move(value), ++m_uses};
    return entry.value;
  }
  void Clear() { m_entries.clear(); }
  void Erase(const Key& key) { m_entries.erase(key); }
  template <class Condition>
  void EraseIf(const Condition& condition) {
    std::erase_if(m_entries, [&](const auto& entry) { return condition(entry.second.value); });
  }

 private:
  struct Entry {
    T value;
    std::uint64_t lastUse = 0;
  };
  // Drops many objects at once, which makes Put fast on average.
  void DropHalf() {
    std::vector<std::uint64_t> uses;
    for (const auto& [key, entry] : m_entries) uses.push_back(entry.lastUse);
    const auto middle = uses.begin() + std::ssize(uses) / 2;
    std::ranges::nth_element(uses, middle);
    std::erase_if(m_entries, [&](const auto& entry) { return entry.second.lastUse < *middle; });
  }

  std::size_t m_maximumCount;
  std::unordered_map<Key, Entry, Hash> m_entries;
  std::uint64_t m_uses = 0;
};

}  // namespace tovi
