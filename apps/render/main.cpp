// The command: binds a raster function to its arguments and writes its output to a file.
#include <dlfcn.h>
#include <malloc.h>
#include <sys/mman.h>

#include <cstdio>
#include <cstdlib>
#include <regex>

#include "apps/render/EarlyEnd.h"
#include "apps/render/Listing.h"
#include "apps/render/Output.h"
#include "apps/render/Source.h"
#include "platform/host/gdal/OpenedFileLog.h"
#include "platform/host/rasters/HostOptions.h"
#include "platform/parallel/ThreadPool.h"
#include "platform/python/PythonModules.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"
#include "platform/runtime/ServerLogger.h"
#include "platform/runtime/UsableMemory.h"
#include "platform/toolkit/texts/SliceChoice.h"

namespace tovi::render {

// Prevents HDF5 from cleaning up at exit. All files are closed by then, and the cleanup crashes if a file could not be
// written.
static void SkipHdf5Cleanup() {
  const auto skip = reinterpret_cast<int (*)()>(dlsym(RTLD_DEFAULT, "H5dont_atexit"));
  if (skip) skip();
}

// The initial size of the heap. This reserves only addresses; memory is allocated at first use. The heap has large
// pages only up to this size. Beyond it, the system provides small pages, which takes much longer for a series of
// files.
constexpr std::int32_t initialHeapSize = 512 << 20;
// The size of the heaps that glibc creates for other threads. Each begins at a multiple of it.
constexpr std::uintptr_t threadHeapSize = 64 << 20;

// Requests large pages for the heap of this thread: `bytes`, or all of it if 0. The system provides one large page much
// faster than the 512 small ones in its place. A heap begins with small pages, so the rest of its first 2 MB is
// allocated here and never used.
static void UseLargePages(std::size_t bytes) {
  constexpr std::size_t largePage = 2 << 20;
  const auto allocate = [](std::size_t size) { return std::unique_ptr<char[]>(new (std::nothrow) char[size]); };
  auto start = allocate(largePage / 2);  // more than the heap has left, so that it grows
  if (!start) return;
  char* const next = start.get() + (largePage - reinterpret_cast<std::uintptr_t>(start.get()) % largePage);
  madvise(next, bytes > 0 ? bytes : threadHeapSize - reinterpret_cast<std::uintptr_t>(next) % threadHeapSize,
          MADV_HUGEPAGE);
  start = nullptr;
  thread_local const auto unused = allocate(largePage);
}

// By default, GDAL caches up to 5 % of the memory. A chain reads each pixel about once, so 256 MB are enough.
static void LimitFileCache() {
  const std::int64_t megabytes = MemoryUpTo(std::int64_t{1} << 30) / 4 >> 20;  // at most 1/16 of the memory
  setenv("GDAL_CACHEMAX", std::to_string(std::max<std::int64_t>(megabytes, 1)).c_str(), /*overwrite=*/false);  // NOLINT
}

// Blocks and strips are freed and allocated again all the time. By default, their memory is returned to the system in
// between, and getting it again takes twice as long as decoding a file in wide strips.
static void KeepFreedMemory() {
  mallopt(M_MMAP_THRESHOLD, 32 << 20);  // NOLINT(concurrency-mt-unsafe): no other thread runs yet
  mallopt(M_TRIM_THRESHOLD, 64 << 20);  // NOLINT(concurrency-mt-unsafe)
  // With little memory, all threads share one arena, because a thread cannot use what others have freed in their own.
  constexpr std::int64_t minimumForArenas = std::int64_t{2} << 30;
  if (UsableMemory() < minimumForArenas) {
    mallopt(M_ARENA_MAX, 1);  // NOLINT(concurrency-mt-unsafe)
    return;
  }
  mallopt(M_TOP_PAD, initialHeapSize);  // NOLINT(concurrency-mt-unsafe)
  UseLargePages(initialHeapSize);
  SetThreadStart([] { UseLargePages(/*bytes=*/0); });
}

static void ShowWarning(const std::string& message) { std::fprintf(stderr, "render: Warning: %s\n", message.c_str()); }

// Messages during reads have the form of lines in a server's log: "<severity> <source> <error code> <text>".
static void ShowLogged(TextView line) {
  static std::mutex mutex;
  static std::set<String> shown;  // several items of a mosaic may report the same message
  {
    const std::lock_guard lock(mutex);
    if (!shown.emplace(line).second) return;
  }
  static const std::regex form(R"(\d+ .*? \d+ ([^]*))");
  ShowWarning(std::regex_replace(ToUtf8(line), form, "$1"));
}

static void Render(Settings settings) {
  const bool savesChain = IsFunctionDatasetFile(FromFileName(settings.out));
  const HostOptions host(HostOptions::ShowsClasses |
                         (savesChain ? HostOptions::SavesChains : HostOptions::ChoosesTypes));
  RasterOpenOptions options;
  OpenChosenVariables(settings.slices, options);  // affects all files that are opened below
  ComPtr<BasicRasterDataset> dataset;
  {  // The log ends before pixels are read: a mosaic opens files for each block, and finding their dependent files
     // takes long.
    const OpenedFileLog log;
    dataset = OpenSource(settings);
    settings.openedDatasets = log.Datasets();
    settings.openedFiles = log.Files();
  }
  if (IsStopped()) ThrowIfFailed(E_CANCELLED);
  WriteOutput(settings, dataset);
  IgnoreLaterFailures();  // the output is complete
}

static void Run(const Settings& settings) {
  if (settings.task == Settings::Task::Help) {
    std::fputs(usage, stdout);
    return;
  }
  ThrowIfFailed(LoadClassLibrary(ToFileName(JoinPath(InstallFolder(), u"libquarnel.so"))));
  for (const std::string& folder : settings.trustedFolders)
    if (Failed(TrustPythonFolder(FromFileName(folder)))) ThrowError("--trust: " + folder + " is no folder.");
  if (settings.task == Settings::Task::Render) {
    StopOnSignals(settings.threads);
    SkipHdf5Cleanup();
    KeepFreedMemory();
    LimitFileCache();
    const ThreadLimit limit(settings.threads);  // also applies to what Bind computes
    Render(settings);
  } else if (settings.function.empty()) {
    ListFunctions();
  } else {
    ListArguments(settings.function);
  }
}

}  // namespace tovi::render

int main(int count, char** words) {
  using namespace tovi::render;
  if (count == 2 && words[1] == std::string_view("--version")) return std::puts("render " RENDER_VERSION) < 0;
  PrepareEarlyEnd();
  const WarningListener listener(ShowWarning);
  tovi::ServerLogger::SetSink(ShowLogged);
  int status = 0;
  try {
    Run(ParseCommandLine({words + 1, words + count}));
  } catch (const std::bad_alloc&) {
    EndForLackOfMemory();
  } catch (const std::exception& error) {
    std::fprintf(stderr, "render: %s\n", IsStopped() ? "Stopped. Nothing was written." : error.what());
    status = 1;
  }
  return status;
}
