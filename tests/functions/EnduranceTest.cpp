// Finds faults that appear only after many reads: memory leaks, files that stay open, and conflicts between threads.
// For a longer test: READS=10000 SECONDS=5 build/release/test_functions --gtest_filter='Endurance.*'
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

// Returns the pixels of all bands. Invalid ones are 0.
std::string ReadWhole(const ComPtr<BasicRasterDataset>& chain) {
  const auto raster = chain->FullRaster();
  const Grid& grid = raster->view.grid;
  const auto block = PixelBlock::Create(grid.columns, grid.rows, raster->BandCount(), raster->view.pixelType);
  EXPECT_EQ(raster->Read(0, 0, *block), S_OK) << ToUtf8(ErrorText());
  std::string pixels;
  for (std::int32_t band = 0; band < block->Bands(); ++band)
    pixels.append(block->Pixels<char>(band), static_cast<std::size_t>(block->Count()) * block->BytesPerPixel());
  return pixels;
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
  constexpr std::int64_t slack = 64 << 10;            // for lists that grow occasionally
  constexpr std::int64_t leakedByOpeningCube = 4000;  // leaked by netCDF itself, in bytes
  const ThreadLimit limit(1);
  const int reads = static_cast<int>(Setting("READS", 30));
  for (const ExampleFamily& family : ExampleFamilies())
    for (const bool opensAnew : {false, true}) {
      SCOPED_TRACE(std::string(family.name) + (opensAnew ? ", opened for each read" : ""));
      auto chain = BindExample(family.examples.front());
      const auto read = [&](int times) {
        for (int i = 0; i < times; ++i) {
          if (opensAnew) chain = BindExample(family.examples.front());
          ReadWhole(chain);
        }
      };
      read(std::max(reads / 10, 10));
      const Use before = MeasureUse();
      read(reads);
      const Use after = MeasureUse();
      const std::int64_t leaked = opensAnew && ReadsCubes(family.examples.front()) ? leakedByOpeningCube * reads : 0;
      EXPECT_LE(after.allocated - before.allocated, slack + leaked);
      EXPECT_LE(after.files, before.files);
      if (std::getenv("READS"))
        std::printf("%-16s %-7s %4td open files, %8.1f KB resident, then %+.1f; %+.1f allocated\n", family.name,
                    opensAnew ? "opened" : "read", after.files, before.resident / 1024.0,
                    (after.resident - before.resident) / 1024.0, (after.allocated - before.allocated) / 1024.0);
    }
}

// Half of the threads share a chain that is bound again all the time. The others open their own chains repeatedly.
TEST_F(Endurance, SixteenThreadsReadTheSameWhileOneEdits) {
  using Clock = std::chrono::steady_clock;
  const std::chrono::duration<double> time(Setting("SECONDS", 0.01));
  for (const ExampleFamily& family : ExampleFamilies())
    for (const Example& example : family.examples) {
      SCOPED_TRACE(example.function);
      const auto shared = BindExample(example);
      const std::string pixels = ReadWhole(shared);
      const auto end = Clock::now() + time;
      std::vector<std::jthread> threads;
      for (int i = 0; i < 16; ++i)
        threads.emplace_back([&, i] {
          do EXPECT_TRUE(ReadWhole(i % 2 == 0 ? shared : BindExample(example)) == pixels) << example.function;
          while (Clock::now() < end);
        });
      const auto chain = shared.Query<IFunctionRasterDataset>();
      for (int edit = 0; edit < 2 || Clock::now() < end; ++edit)
        EXPECT_EQ(edit % 2 == 0 ? chain->Refresh() : chain->Update(), S_OK) << ToUtf8(ErrorText());
    }
}

}  // namespace
}  // namespace tovi::test
