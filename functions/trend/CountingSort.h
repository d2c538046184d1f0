// Sorting that counts the pairs which change places: W. R. Knight, "A Computer Method for Calculating Kendall's Tau
// with Ungrouped Data", 1966.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

namespace tovi {

// Merge sort. Calls pass(others, element) if an element moves before others, and returns how many pairs were swapped.
// `buffer` is working memory.
template <class T, class Less, class Pass>
std::int64_t SortCounting(std::span<T> values, std::vector<T>& buffer, const Less& isLess, const Pass& pass) {
  const std::size_t count = values.size();
  buffer.resize(std::max(buffer.size(), count));
  T *from = values.data(), *to = buffer.data();
  std::int64_t passed = 0;
  for (std::size_t length = 1; length < count; length *= 2) {
    for (std::size_t start = 0; start < count; start += 2 * length) {
      const T *low = from + start, *const middle = from + std::min(start + length, count),
              *high = middle, *const end = from + std::min(start + 2 * length, count);
      T* out = to + start;
      while (low != middle && high != end) {
        if (isLess(*high, *low)) {
          passed += middle - low;
          pass(std::span(low, middle), *high);
          *out++ = *high++;
        } else {
          *out++ = *low++;
        }
      }
      std::copy(high, end, std::copy(low, middle, out));
    }
    std::swap(from, to);
  }
  if (from != values.data()) std::copy_n(from, count, values.data());
  return passed;
}
template <class T, class Less>
std::int64_t SortCounting(std::span<T> values, std::vector<T>& buffer, const Less& isLess) {
  return SortCounting(values, buffer, isLess, [](std::span<const T>, const T&) {});
}

}  // namespace tovi
