#include "apps/render/EarlyEnd.h"

#include <dlfcn.h>
#include <execinfo.h>
#include <pthread.h>
#include <semaphore.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <exception>
#include <filesystem>
#include <fstream>
#include <new>
#include <string_view>
#include <thread>
#include <vector>

#include "platform/parallel/Threads.h"
#include "platform/runtime/UnfinishedFiles.h"

namespace tovi::render {
namespace {

constexpr int stoppingSignals[] = {SIGINT, SIGTERM, SIGHUP, SIGXCPU};
std::atomic<int> stopSignal{0};  // the first that came
std::atomic<int> refusal{0};     // the system's number for what a library did not get
std::atomic<int> status{1};      // of a program that ends for that
sem_t reasonsToEnd;
std::atomic<bool> isWatched{false};  // a thread waits for these reasons
thread_local bool isWatcher = false;

void Stop(int signal) {
  int none = 0;
  stopSignal.compare_exchange_strong(none, signal);
  sem_post(&reasonsToEnd);
}

// Shells end a loop only when the program in it died of the signal. The first process of a container survives it.
[[noreturn]] void End() {
  if (!stopSignal) _exit(status);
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

// Work that a signal cancels ends as usual. A library may be busy for long, or somebody be in a hurry and send another
// signal: then the program ends in the midst of it.
void WatchForTheEnd() {
  isWatcher = true;
  std::vector<char> reserve(1 << 16);  // when there is no memory any more, removing files needs some
  constexpr int patience = 1;          // s
  while (sem_wait(&reasonsToEnd) != 0) continue;
  timespec deadline{};
  clock_gettime(CLOCK_REALTIME, &deadline);
  deadline.tv_sec += patience;
  while (!refusal && sem_timedwait(&reasonsToEnd, &deadline) != 0 && errno == EINTR) continue;
  // Disks that do not answer are not waited for. What is left there, the next one to write in the folder removes.
  signal(SIGALRM, [](int) { End(); });
  alarm(patience);
  std::vector<char>().swap(reserve);
  StopChildren();
  UnfinishedFiles::DiscardAll();
  End();
}

// A process that a library forks, as for Python's pools, has no thread that waits for signals.
void DieOfSignalsAgain() {
  isWatched = false;
  for (const int number : stoppingSignals)
    if (signal(number, SIG_DFL) == SIG_IGN) signal(number, SIG_IGN);
}

using Callers = std::array<void*, 40>;
int FindCallers(Callers& callers) { return backtrace(callers.data(), static_cast<int>(callers.size())); }

// netCDF goes on with tables that it got no memory for, and misses them as late as when it closes the file.
bool IsInNetcdf() {
  Callers callers{};
  return std::any_of(callers.begin(), callers.begin() + FindCallers(callers), [](void* caller) {
    Dl_info about{};
    return dladdr(caller, &about) != 0 && std::strstr(about.dli_fname, "libnetcdf");
  });
}

// Tells what the library did not get, and ends. Another thread cleans up, as this one may be handling a signal.
[[noreturn]] void EndForLack(int reason) {
  int none = 0;
  if (refusal.compare_exchange_strong(none, reason) && status != 0) {
    const std::string_view text = reason == ENOMEM ? "There is not enough memory." : strerrordesc_np(reason);
    for (const std::string_view part : {std::string_view("render: "), text, std::string_view("\n")}) {
      [[maybe_unused]] const ssize_t written = write(STDERR_FILENO, part.data(), part.size());
    }
  }
  if (!isWatched || isWatcher) End();
  sem_post(&reasonsToEnd);
  for (;;) pause();
}

// What follows when a library goes on without memory that it was refused, or a file. Any other fault happens again as
// soon as this returns, for a core dump or a sanitizer.
struct sigaction usualFault, usualAbort;
void HandleFault(int number, siginfo_t* fault, void*) {
  constexpr std::uintptr_t largestObject = 1 << 16;
  const int reason = errno;
  const bool aborts = number == SIGABRT, isSent = fault->si_code <= 0;
  const bool missesObject = aborts || reinterpret_cast<std::uintptr_t>(fault->si_addr) < largestObject;
  if (reason == ENOMEM || (missesObject && (reason == EIO || reason == ENOSPC || reason == EMFILE))) EndForLack(reason);
  if (missesObject && IsInNetcdf()) EndForLack(ENOMEM);
  sigaction(number, aborts ? &usualAbort : &usualFault, nullptr);
  if (isSent) raise(number);
}

std::terminate_handler usualTerminate;
void HandleException() {
  try {
    if (const std::exception_ptr error = std::current_exception()) std::rethrow_exception(error);
  } catch (const std::bad_alloc&) {
    EndForLack(ENOMEM);
  } catch (...) {}
  usualTerminate();
}

}  // namespace

void StopOnSignals() {
  sem_init(&reasonsToEnd, 0, 0);
  std::thread(WatchForTheEnd).detach();
  isWatched = true;
  for (const int number : stoppingSignals)
    if (signal(number, Stop) == SIG_IGN) signal(number, SIG_IGN);  // as `nohup` wants it
  pthread_atfork(nullptr, nullptr, DieOfSignalsAgain);
  // A file that grows too large and messages that nobody reads are errors like others.
  for (const int number : {SIGXFSZ, SIGPIPE}) signal(number, [](int) {});
  SetCancelCallback([](void*) { return stopSignal != 0; }, nullptr);
}

bool IsStopped() { return stopSignal != 0; }

void PrepareEarlyEnd() {
  // After all that libraries do at the end, like Python, whose pools of processes end there.
  std::atexit([] {
    if (stopSignal) End();
  });
  Callers callers{};
  FindCallers(callers);  // the first time it allocates
  struct sigaction handling {};
  handling.sa_sigaction = HandleFault;
  handling.sa_flags = SA_SIGINFO;
  sigaction(SIGSEGV, &handling, &usualFault);
  sigaction(SIGABRT, &handling, &usualAbort);
  usualTerminate = std::set_terminate(HandleException);
}

void EndForLackOfMemory() { EndForLack(ENOMEM); }

void SucceedWhateverFollows() { status = 0; }

}  // namespace tovi::render
