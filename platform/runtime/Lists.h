// Creates lists from other lists.
#pragma once

#include <cstdint>
#include <functional>
#include <type_traits>
#include <vector>

namespace tovi {

// Returns the results of `make` for all items, in order. `make` may be a member: ListOf(inputs, &Input::raster).
template <class Items, class Make>
auto ListOf(const Items& items, const Make& make) {
  std::vector<std::decay_t<std::invoke_result_t<const Make&, decltype(*std::begin(items))>>> list;
  for (const auto& item : items) list.push_back(std::invoke(make, item));
  return list;
}
// Returns the results of `make` for 0, 1, …, count - 1.
template <class Make>
auto ListOf(std::int32_t count, const Make& make) {
  std::vector<std::decay_t<std::invoke_result_t<const Make&, std::int32_t>>> list;
  for (std::int32_t i = 0; i < count; ++i) list.push_back(make(i));
  return list;
}

}  // namespace tovi
