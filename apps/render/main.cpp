// The smallest host: binds one raster function to its arguments and writes its output to a file.
#include <dlfcn.h>
#include <malloc.h>
#include <pthread.h>
#include <semaphore.h>
#include <signal.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <thread>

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
#include "platform/runtime/UnfinishedFiles.h"

namespace tovi::render {
namespace {

constexpr int stoppingSignals[] = {SIGINT, SIGTERM, SIGHUP, SIGXCPU};
std::atomic<int> stopSignal{0};  // the first that came
sem_t stopSignals;

void Stop(int signal) {
  int none = 0;
  stopSignal.compare_exchange_strong(none, signal);
  sem_post(&stopSignals);
}

// Shells end a loop only when the program in it died of the signal. The first process of a container survives it.
void DieOfSignal() {
  signal(stopSignal, SIG_DFL);
  raise(stopSignal);
  _exit(128 + stopSignal);
}

// Workers of a Python pool would not notice that the program has gone.
void StopChildren() {
  std::error_code none;
  for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task", none)) {
    std::ifstream children(thread.path() / "children");
    for (pid_t child = 0; children >> child;) kill(child, SIGTERM);
  }
}

// The work is cancelled, and the program ends as usual. A library may be busy for long, or somebody be in a hurry and
// send another signal: then the program ends in the midst of it.
void EndWhenStopped() {
  constexpr int patience = 1;  // s
  while (sem_wait(&stopSignals) != 0) continue;
  timespec deadline{};
  clock_gettime(CLOCK_REALTIME, &deadline);
  deadline.tv_sec += patience;
  while (sem_timedwait(&stopSignals, &deadline) != 0 && errno == EINTR) continue;
  // Disks that do not answer are not waited for. What is left there, the next one to write in the folder removes.
  signal(SIGALRM, [](int) { DieOfSignal(); });
  alarm(patience);
  StopChildren();
  UnfinishedFiles::DiscardAll();
  DieOfSignal();
}

// A process that a library forks, as for Python's pools, has no thread that waits for signals.
void DieOfSignalsAgain() {
  for (const int number : stoppingSignals)
    if (signal(number, SIG_DFL) == SIG_IGN) signal(number, SIG_IGN);
}

void StopOnSignals() {
  sem_init(&stopSignals, 0, 0);
  std::thread(EndWhenStopped).detach();
  for (const int number : stoppingSignals)
    if (signal(number, Stop) == SIG_IGN) signal(number, SIG_IGN);  // as `nohup` wants it
  pthread_atfork(nullptr, nullptr, DieOfSignalsAgain);
  // A file that grows too large and messages that nobody reads are errors like others.
  for (const int number : {SIGXFSZ, SIGPIPE}) signal(number, [](int) {});
  SetCancelCallback([](void*) { return stopSignal != 0; }, nullptr);
}

// What HDF5 does at the end is of no use to files that are closed, and crashes when one could not be written.
void LeaveWithoutHdf5() {
  const auto omit = reinterpret_cast<int (*)()>(dlsym(RTLD_DEFAULT, "H5dont_atexit"));
  if (omit) omit();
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
  ComPtr<BasicRasterDataset> dataset;
  {  // not while pixels are read: a mosaic opens files for each block, and what belongs to them takes long to find
    const OpenedFileLog log;
    dataset = OpenSource(settings);
    settings.openedDatasets = log.Datasets();
    settings.openedFiles = log.Files();
  }
  WriteOutput(settings, dataset);
}

void Run(const Settings& settings) {
  if (settings.task == Settings::Task::Help) {
    std::fputs(usage, stdout);
    return;
  }
  Require(LoadClassLibrary(ToFileName(JoinPath(InstallFolder(), u"libquarnel.so"))));
  for (const std::string& folder : settings.trustedFolders)
    if (Failed(TrustPythonFolder(FromFileName(folder)))) Complain("--trust: " + folder + " is no folder.");
  if (settings.task == Settings::Task::Render) {
    StopOnSignals();
    LeaveWithoutHdf5();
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
  // After all that libraries do at the end, like Python, whose pools of processes end there.
  std::atexit([] {
    if (stopSignal) DieOfSignal();
  });
  int status = 0;
  try {
    Run(ParseCommandLine({words + 1, words + count}));
  } catch (const std::exception& error) {
    std::fprintf(stderr, "render: %s\n", stopSignal ? "Stopped. Nothing was written." : error.what());
    status = 1;
  }
  return status;
}
