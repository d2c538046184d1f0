// Named objects that are listed without being held.
#pragma once

#include <mutex>
#include <vector>

#include "platform/runtime/Text.h"
#include "platform/runtime/Unknown.h"

namespace tovi {

enum class LetterCase { IsIgnored, Counts };

template <class T, LetterCase letterCase = LetterCase::IsIgnored>
class LiveList {
 public:
  void Add(TextView name, T* object) {
    const std::lock_guard lock(m_mutex);
    m_entries.push_back({String(name), object});
  }
  // True when it was there. An object does this first of all when it dies.
  bool Remove(const T* object) {
    const std::lock_guard lock(m_mutex);
    return std::erase_if(m_entries, [&](const Entry& entry) { return entry.object == object; }) > 0;
  }
  // The newest of that name that still lives.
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
  std::vector<Entry> m_entries;
};

}  // namespace tovi
