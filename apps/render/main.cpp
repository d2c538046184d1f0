// The smallest host: binds one raster function to its arguments and writes its output to a file.
#include <malloc.h>
#include <signal.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>

#include "apps/render/CommandLine.h"
#include "apps/render/Listing.h"
#include "apps/render/Messages.h"
#include "apps/render/Output.h"
#include "apps/render/Slices.h"
#include "apps/render/Source.h"
#include "platform/host/gdal/OpenedFileLog.h"
#include "platform/python/PythonModules.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"
#include "platform/runtime/Path.h"

namespace tovi::render {
namespace {

std::atomic<bool> stopped{false};

// A library may be busy for long. Then the program ends without tidying up, which the next one does.
void Stop(int) {
  constexpr unsigned patience = 10;  // s
  if (!stopped.exchange(true)) alarm(patience);
}

void StopOnSignals() {
  signal(SIGINT, Stop);
  signal(SIGTERM, Stop);
  SetCancelCallback([](void*) { return stopped.load(); }, nullptr);
}

// Blocks and strips are freed and allocated again all the time. By default their memory goes back to the system in
// between, and fetching it anew takes twice as long as decoding a file in wide strips.
void KeepFreedMemory() {
  mallopt(M_MMAP_THRESHOLD, 32 << 20);  // NOLINT(concurrency-mt-unsafe): no other thread runs yet
  mallopt(M_TRIM_THRESHOLD, 64 << 20);  // NOLINT(concurrency-mt-unsafe)
}

void Render(Settings settings) {
  RasterOpenOptions options;
  OpenChosenVariables(settings, options);
  const OpenedFileLog log;
  const ComPtr<BasicRasterDataset> dataset = OpenSource(settings);
  settings.openedFiles = log.Files();
  WriteOutput(settings, dataset);
}

void Run(const Settings& settings) {
  if (settings.task == Settings::Task::Help) {
    std::fputs(usage, stdout);
    return;
  }
  if (Failed(LoadClassLibrary(ToFileName(JoinPath(InstallFolder(), u"libquarnel.so"))))) Complain(LibraryError());
  for (const std::string& folder : settings.trustedFolders)
    if (Failed(TrustPythonFolder(FromFileName(folder)))) Complain("--trust: " + folder + " is no folder.");
  if (settings.task == Settings::Task::Render) {
    StopOnSignals();
    KeepFreedMemory();
    const ThreadLimit limit(settings.threads);  // also for what a Bind computes
    Render(settings);
  } else if (settings.function.empty()) {
    ListFunctions();
  } else {
    ListArguments(settings.function);
  }
}

}  // namespace
}  // namespace tovi::render

int main(int count, char** words) {
  using namespace tovi::render;
  try {
    Run(ParseCommandLine({words + 1, words + count}));
    return 0;
  } catch (const std::exception& error) {
    std::fprintf(stderr, "render: %s\n", stopped ? "Stopped. Nothing was written." : error.what());
    return 1;
  }
}
