// How much memory the process may use, for all who would otherwise take as much as a large machine has.
#pragma once

#include <algorithm>
#include <cstdint>
#include <filesystem>
#include <string_view>

namespace tovi {

// What the machine has, or less where a container or `ulimit` allows less.
std::int64_t UsableMemory();
// What one of several caches or budgets may take: so many bytes, on a small machine a quarter of all.
template <class Number>
Number MemoryUpTo(Number bytes) {
  return static_cast<Number>(std::min(static_cast<std::int64_t>(bytes), UsableMemory() / 4));
}

// The least that the control groups of a process allow, its own and those around it. `mounted` is the folder where the
// system shows them, `own` what /proc/self/cgroup says.
std::int64_t MemoryOfGroups(const std::filesystem::path& mounted, std::string_view own);

}  // namespace tovi
