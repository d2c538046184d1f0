// Where names stand in a long list, so that documents with thousands of members are read in a moment.
#pragma once

#include <map>

#include "platform/runtime/Text.h"

namespace tovi {

template <class Less>
class NameIndex {
 public:
  // Short lists have none: searching them from the front is faster.
  bool IsThere() const noexcept { return !m_places.empty(); }
  static constexpr std::size_t absent = ~std::size_t{0};
  std::size_t Find(TextView name) const noexcept {
    const auto found = m_places.find(name);
    return found == m_places.end() ? absent : found->second;
  }

  void Clear() noexcept {
    m_places.clear();
    m_count = 0;
  }
  // After names were added at the end of the list. Of equal ones the first counts.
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
