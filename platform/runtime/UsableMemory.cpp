/*
 * Finds the lowest of several memory limits: physical memory, the control groups with their
 * parents, and the process's resource limits. The first two are read once and kept, the resource
 * limits are read again on each call.
 */
#include "platform/runtime/UsableMemory.h"

#include <sys/resource.h>
#include <unistd.h>

#include <fstream>
#include <iterator>
#include <limits>
#include <string>

namespace tovi {

constexpr std::int64_t unlimited = std::numeric_limits<std::int64_t>::max();

// Groups without a limit contain "max" or a huge number.
static std::int64_t LimitIn(const std::filesystem::path& file) {
  std::int64_t bytes = 0;
  // A missing file, "max" or a number too large for 64 bits fails to parse and counts as
  // unlimited.
  return std::ifstream(file) >> bytes && bytes > 0 ? bytes : unlimited;
}

static std::int64_t MemoryOfMachine() {
  const std::int64_t all = std::int64_t{sysconf(_SC_PHYS_PAGES)} * sysconf(_SC_PAGESIZE);
  std::ifstream file("/proc/self/cgroup");
  const std::string processGroups(std::istreambuf_iterator<char>(file), {});
  return std::min(all > 0 ? all : unlimited, MemoryOfGroups("/sys/fs/cgroup", processGroups));
}

std::int64_t MemoryOfGroups(const std::filesystem::path& mounted, std::string_view processGroups) {
  std::int64_t least = unlimited;
  while (!processGroups.empty()) {  // lines like "4:memory:/a/b", or "0::/a/b" in cgroups v2
    const std::string_view line = processGroups.substr(0, processGroups.find('\n'));
    processGroups.remove_prefix(std::min(line.size() + 1, processGroups.size()));
    // A missing colon gives npos + 1 = 0. In "4:memory:/a/b", kinds is 2 and path is 9, so the
    // kind has 9 - 1 - 2 = 6 characters.
    const std::size_t kinds = line.find(':') + 1, path = line.find(':', kinds) + 1;
    if (kinds == 0 || path == 0) continue;
    const std::string_view kind = line.substr(kinds, path - 1 - kinds);
    if (!kind.empty() && kind != "memory") continue;
    const std::filesystem::path root = kind.empty() ? mounted : mounted / kind;
    const char* const limit = kind.empty() ? "memory.max" : "memory.limit_in_bytes";
    // A container may see its own group as the root, although /proc/self/cgroup contains the full path on the host.
    std::filesystem::path group = std::filesystem::path(line.substr(path)).relative_path();
    // For "a/b" this reads the limits of a/b and a; the root follows below, because the parent of
    // "a" is empty.
    for (; !group.empty(); group = group.parent_path()) least = std::min(least, LimitIn(root / group / limit));
    least = std::min(least, LimitIn(root / limit));
  }
  return least;
}

std::int64_t UsableMemory() {
  static const std::int64_t ofMachine = MemoryOfMachine();
  std::int64_t usable = ofMachine;
  for (const auto kind : {RLIMIT_AS, RLIMIT_DATA}) {
    rlimit limit{};
    // RLIM_INFINITY is the largest rlim_t, so it never passes this test, and a value that passes
    // fits the signed type.
    if (getrlimit(kind, &limit) == 0 && limit.rlim_cur < static_cast<rlim_t>(usable))
      usable = static_cast<std::int64_t>(limit.rlim_cur);
  }
  return usable;
}

}  // namespace tovi
