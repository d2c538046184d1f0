#include "platform/runtime/UsableMemory.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <fstream>

#include "tests/Folders.h"

namespace tovi {
namespace {

class UsableMemoryTest : public test::FolderTest {
 protected:
  // Writes a file with the limit of a control group.
  void WriteLimit(const char* group, const char* text) const {
    const std::filesystem::path file = MountFolder() / group;
    std::filesystem::create_directories(file.parent_path());
    std::ofstream(file) << text << '\n';
  }
  std::filesystem::path MountFolder() const { return ToNative(PathOf(u"cgroup")); }
};

TEST_F(UsableMemoryTest, IsTheLowestLimitOfTheProcessGroupsAndTheirParents) {
  WriteLimit("memory/memory.limit_in_bytes", "9223372036854771712");  // no limit
  WriteLimit("memory/pod/memory.limit_in_bytes", "3000");
  WriteLimit("memory/pod/job/memory.limit_in_bytes", "5000");
  WriteLimit("pod/memory.max", "2000");
  WriteLimit("pod/job/memory.max", "max");
  WriteLimit("other/memory.max", "10");
  EXPECT_EQ(MemoryOfGroups(MountFolder(), "5:cpu:/other\n4:memory:/pod/job\n"), 3000);
  EXPECT_EQ(MemoryOfGroups(MountFolder(), "4:memory:/pod/job\n0::/pod/job\n"), 2000);
  EXPECT_EQ(MemoryOfGroups(MountFolder(), "0::/"), INT64_MAX);
  WriteLimit("memory.max", "1000");  // in a container, whose own group looks like the root
  EXPECT_EQ(MemoryOfGroups(MountFolder(), "0::/"), 1000);
  EXPECT_EQ(MemoryOfGroups(MountFolder(), "0::/machine/container\n"), 1000);
}

TEST_F(UsableMemoryTest, IsNotMoreThanTheLimitsSetByUlimit) {
  const std::int64_t all = UsableMemory(), less = all / 2;
  for (const auto kind : {RLIMIT_AS, RLIMIT_DATA}) {
    rlimit before{};
    getrlimit(kind, &before);
    const rlimit limit{static_cast<rlim_t>(less), before.rlim_max};
    setrlimit(kind, &limit);
    const std::int64_t usable = UsableMemory();
    setrlimit(kind, &before);
    EXPECT_EQ(usable, less);
  }
  EXPECT_EQ(MemoryUpTo(all), all / 4) << "a single cache may use a quarter";
  EXPECT_EQ(MemoryUpTo(1), 1);
}

}  // namespace
}  // namespace tovi
