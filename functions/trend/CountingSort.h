// A merge sort that counts the swapped pairs: W. R. Knight, "A Computer Method for Calculating Kendall's Tau with
// Ungrouped Data", 1966.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

namespace tovi {

// Sorts the values, and returns how many pairs were swapped. If an element moves before others, calls onMove(others,
// element). `buffer` is working memory.
template <class T, class Less, class OnMove>
std::int64_t SortAndCountSwaps(std::span<T> values, std::vector<T>& buffer, const Less& isLess, const OnMove& onMove) {
  const std::size_t count = values.size();
  buffer.resize(std::max(buffer.size(), count));
  T *from = values.data(), *to = buffer.data();
  std::int64_t swaps = 0;
  for (std::size_t length = 1; length < count; length *= 2) {
    for (std::size_t start = 0; start < count; start += 2 * length) {
      const T *low = from + start, *const middle = from + std::min(start + length, count),
              *high = middle, *const end = from + std::min(start + 2 * length, count);
      T* out = to + start;
      while (low != middle && high != end) {
        if (isLess(*high, *low)) {
          swaps += middle - low;
          onMove(std::span(low, middle), *high);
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
  return swaps;
}
template <class T, class Less>
std::int64_t SortAndCountSwaps(std::span<T> values, std::vector<T>& buffer, const Less& isLess) {
  return SortAndCountSwaps(values, buffer, isLess, [](std::span<const T>, const T&) {});
}

}  // namespace tovi
