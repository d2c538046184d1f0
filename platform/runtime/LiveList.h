// A list of named objects that does not own them.
#pragma once

#include <list>
#include <mutex>
#include <unordered_map>

#include "platform/runtime/Text.h"
#include "platform/runtime/Unknown.h"

namespace tovi {

enum class LetterCase { IsIgnored, Counts };

template <class T, LetterCase letterCase = LetterCase::IsIgnored>
class LiveList {
 public:
  void Add(TextView name, T* object) {
    const std::lock_guard lock(m_mutex);
    m_positions.emplace(object, m_entries.insert(m_entries.end(), {String(name), object}));
  }
  // Returns whether the object was in the list. An object must call this at the start of its destructor.
  bool Remove(const T* object) {
    const std::lock_guard lock(m_mutex);
    const auto [first, end] = m_positions.equal_range(object);
    for (auto position = first; position != end; ++position) m_entries.erase(position->second);
    return m_positions.erase(object) > 0;
  }
  // Returns the newest living object with this name.
  ComPtr<T> Find(TextView name) {
    const std::lock_guard lock(m_mutex);
    for (auto entry = m_entries.rbegin(); entry != m_entries.rend(); ++entry) {
      const bool isNamed = letterCase == LetterCase::Counts ? entry->name == name : EqualNoCase(entry->name, name);
      if (isNamed && entry->object->AddRefIfAlive()) return ComPtr<T>::Attach(entry->object);
    }
    return nullptr;
  }

 private:
  struct Entry {
    String name;
    T* object;
  };
  std::mutex m_mutex;
  std::list<Entry> m_entries;
  // Makes Remove fast: chains of a long series have many thousands of datasets.
  std::unordered_multimap<const T*, typename std::list<Entry>::iterator> m_positions;
};

}  // namespace tovi
