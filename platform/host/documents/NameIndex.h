// An index of the names in a long list, which makes documents with thousands of members fast to read.
#pragma once

#include <map>

#include "platform/runtime/Text.h"

namespace tovi {

template <class Less>
class NameIndex {
 public:
  // False for short lists, which are searched faster from the front.
  bool IsBuilt() const noexcept { return !m_places.empty(); }
  static constexpr std::size_t absent = ~std::size_t{0};
  std::size_t Find(TextView name) const noexcept {
    const auto found = m_places.find(name);
    return found == m_places.end() ? absent : found->second;
  }

  void Clear() noexcept {
    m_places.clear();
    m_count = 0;
  }
  // Call this after appending names to the list. Of equal names, the first one is found.
  template <class NameAt>
  void Grow(std::size_t count, NameAt&& nameAt) {
    constexpr std::size_t longList = 32;
    if (count < longList) return;
    for (; m_count < count; ++m_count) m_places.try_emplace(String(nameAt(m_count)), m_count);
  }

 private:
  std::map<String, std::size_t, Less> m_places;
  std::size_t m_count = 0;
};

}  // namespace tovi
