// What shows only after many reads: memory and open files that stay behind, and threads that get in each other's way.
// By hand they last longer: READS=10000 SECONDS=60 build/release/test_functions --gtest_filter='Endurance.*'
#include <malloc.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <fstream>
#include <thread>

#include "platform/parallel/Threads.h"
#include "tests/functions/ExampleTest.h"

namespace tovi::test {
namespace {

double Setting(const char* name, double fallback) {
  const char* const text = std::getenv(name);
  return text ? std::atof(text) : fallback;
}

HRESULT ReadWhole(const ComPtr<BasicRasterDataset>& chain) {
  const auto raster = chain->FullRaster();
  const Grid& grid = raster->view.grid;
  return raster->Read(0, 0, *PixelBlock::Create(grid.columns, grid.rows, raster->BandCount(), raster->view.pixelType));
}

struct Use {
  std::int64_t allocated, resident;  // bytes
  std::ptrdiff_t files;
};

Use MeasureUse() {
  const auto heap = mallinfo2();
  std::int64_t pages = 0, residentPages = 0;
  std::ifstream("/proc/self/statm") >> pages >> residentPages;
  const std::filesystem::directory_iterator files("/proc/self/fd");
  return {static_cast<std::int64_t>(heap.uordblks + heap.hblkhd), residentPages * sysconf(_SC_PAGESIZE),
          std::distance(begin(files), end(files))};
}

bool ReadsCubes(const Example& example) {
  return std::ranges::any_of(example.arguments, [](const char* text) { return std::strstr(text, ".nc"); });
}

class Endurance : public ExampleTest {};

TEST_F(Endurance, ReadingLeavesMemoryAndOpenFilesAsTheyWere) {
  if (mallinfo2().uordblks == 0) GTEST_SKIP() << "A sanitizer has a heap of its own, and looks for leaks itself.";
  constexpr std::int64_t slack = 64 << 10;           // for lists that grow once in a while
  constexpr std::int64_t leftByOpeningCubes = 4000;  // by netCDF itself, in bytes
  const ThreadLimit limit(1);
  const int reads = static_cast<int>(Setting("READS", 30));
  for (const ExampleFamily& family : ExampleFamilies())
    for (const bool opensAnew : {false, true}) {
      SCOPED_TRACE(std::string(family.name) + (opensAnew ? ", opened for each read" : ""));
      auto chain = BindExample(family.examples.front());
      const auto read = [&](int times) {
        for (int i = 0; i < times; ++i) {
          if (opensAnew) chain = BindExample(family.examples.front());
          ASSERT_EQ(ReadWhole(chain), S_OK) << ToUtf8(ErrorText());
        }
      };
      read(std::max(reads / 10, 10));
      const Use before = MeasureUse();
      read(reads);
      const Use after = MeasureUse();
      const std::int64_t left = opensAnew && ReadsCubes(family.examples.front()) ? leftByOpeningCubes * reads : 0;
      EXPECT_LE(after.allocated - before.allocated, slack + left);
      EXPECT_LE(after.files, before.files);
      if (std::getenv("READS"))
        std::printf("%-16s %-7s %4td open files, %8.1f KB resident, then %+.1f; %+.1f allocated\n", family.name,
                    opensAnew ? "opened" : "read", after.files, before.resident / 1024.0,
                    (after.resident - before.resident) / 1024.0, (after.allocated - before.allocated) / 1024.0);
    }
}

// Half of them share a chain; the others open their own again and again.
TEST_F(Endurance, EightThreadsReadAtOnce) {
  using Clock = std::chrono::steady_clock;
  const std::chrono::duration<double> time(Setting("SECONDS", 0.05));
  for (const ExampleFamily& family : ExampleFamilies()) {
    SCOPED_TRACE(family.name);
    const auto shared = BindExample(family.examples.front());
    const auto end = Clock::now() + time;
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i)
      threads.emplace_back([&, i] {
        do {
          const auto chain = i % 2 == 0 ? shared : BindExample(family.examples.front());
          EXPECT_EQ(ReadWhole(chain), S_OK) << ToUtf8(ErrorText());
        } while (Clock::now() < end);
      });
  }
}

}  // namespace
}  // namespace tovi::test
