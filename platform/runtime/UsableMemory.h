// How much memory the process may use. Without this, caches would be sized for the whole machine.
#pragma once

#include <algorithm>
#include <cstdint>
#include <filesystem>
#include <string_view>

namespace tovi {

// Returns the machine's memory, or less if a container or `ulimit` allows less.
std::int64_t UsableMemory();
// Returns the size for one of several caches or budgets: this many bytes, but at most a quarter of the usable memory.
template <class Number>
Number MemoryUpTo(Number bytes) {
  return static_cast<Number>(std::min(static_cast<std::int64_t>(bytes), UsableMemory() / 4));
}

// Returns the lowest memory limit of the process's control groups and their parents. `mounted` is the folder where
// cgroups are mounted, `processGroups` the content of /proc/self/cgroup.
std::int64_t MemoryOfGroups(const std::filesystem::path& mounted, std::string_view processGroups);

}  // namespace tovi
