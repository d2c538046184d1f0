#include "apps/render/EarlyEnd.h"

#include <pthread.h>
#include <semaphore.h>
#include <signal.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <initializer_list>
#include <string_view>
#include <thread>
#include <vector>

#include "platform/parallel/Threads.h"
#include "platform/runtime/UnfinishedFiles.h"

namespace tovi::render {
namespace {

constexpr int stoppingSignals[] = {SIGINT, SIGTERM, SIGHUP, SIGXCPU};
std::atomic<int> stopSignal{0};  // the first one received
std::atomic<bool> lacksMemory{false}, isCrashing{false}, sharesWork{false};
std::atomic<int> status{1};  // exit status if memory runs out
sem_t reasonsToEnd, isCleanedUp;
std::atomic<bool> isWatched{false};  // a thread waits for these reasons
thread_local bool isWatcher = false;

void Stop(int signal) {
  int none = 0;
  stopSignal.compare_exchange_strong(none, signal);
  sem_post(&reasonsToEnd);
}

// Shells end a loop only if the program in it was killed by the signal. The first process of a container survives that.
[[noreturn]] void End() {
  if (!stopSignal) _exit(status);
  signal(stopSignal, SIG_DFL);
  raise(stopSignal);
  _exit(128 + stopSignal);
}

// Workers of a Python pool would not notice that the program has ended.
void StopChildren() {
  std::error_code none;
  for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task", none)) {
    std::ifstream children(thread.path() / "children");
    for (pid_t child = 0; children >> child;) kill(child, SIGTERM);
  }
}

constexpr int patience = 1;  // seconds
timespec InMoment() {
  timespec moment{};
  clock_gettime(CLOCK_REALTIME, &moment);
  moment.tv_sec += patience;
  return moment;
}

// Work that a signal has cancelled ends normally. But if a library is busy for long, or the user sends another signal,
// the program ends in the middle of it.
void WatchForTheEnd() {
  isWatcher = true;
  std::vector<char> reserve(1 << 16);  // removing files needs some memory even if there is none left
  while (sem_wait(&reasonsToEnd) != 0) continue;
  const timespec deadline = InMoment();
  while (!lacksMemory && !isCrashing && sem_timedwait(&reasonsToEnd, &deadline) != 0 && errno == EINTR) continue;
  // Disks that do not respond are not waited for. The next program that writes to the folder removes what is left
  // there.
  if (!isCrashing) {
    signal(SIGALRM, [](int) { End(); });
    alarm(patience);
  }
  std::vector<char>().swap(reserve);
  StopChildren();
  UnfinishedFiles::DiscardAll();
  if (!isCrashing) End();
  sem_post(&isCleanedUp);
}

// A process that a library forks, for example for Python's pools, has no thread that waits for signals.
void DieOfSignalsAgain() {
  isWatched = false;
  for (const int number : stoppingSignals)
    if (signal(number, SIG_DFL) == SIG_IGN) signal(number, SIG_IGN);
}

void Tell(std::initializer_list<std::string_view> words) {
  for (const std::string_view part : words) {
    [[maybe_unused]] const ssize_t written = write(STDERR_FILENO, part.data(), part.size());
  }
}

// A library may crash because it continues without memory or a file that the system has refused. But the refusal may
// also have been harmless, and the crash a real bug. So the user is told about the refusal, and the crash happens again
// as soon as this returns, for the shell, a core dump or a sanitizer.
struct sigaction usualFault, usualAbort;
void HandleFault(int number, siginfo_t* fault, void*) {
  const int reason = errno;
  sigaction(SIGSEGV, &usualFault, nullptr);
  sigaction(SIGABRT, &usualAbort, nullptr);
  if (reason == ENOMEM || reason == EIO || reason == ENOSPC || reason == EMFILE)
    Tell(
        {"render: The program crashes. Before that, the system refused it something: ", strerrordesc_np(reason), "\n"});
  if (isWatched && !isWatcher) {
    isCrashing = true;
    sem_post(&reasonsToEnd);
    const timespec deadline = InMoment();
    while (sem_timedwait(&isCleanedUp, &deadline) != 0 && errno == EINTR) continue;
  }
  if (fault->si_code <= 0) raise(number);  // the signal was sent, so no instruction repeats it
}

std::terminate_handler usualTerminate;
void HandleException() {
  try {
    if (const std::exception_ptr error = std::current_exception()) std::rethrow_exception(error);
  } catch (const std::bad_alloc&) {
    EndForLackOfMemory();
  } catch (...) {}
  usualTerminate();
}

}  // namespace

void StopOnSignals(std::int32_t threads) {
  sharesWork = threads > 1;
  sem_init(&reasonsToEnd, 0, 0);
  sem_init(&isCleanedUp, 0, 0);
  std::thread(WatchForTheEnd).detach();
  isWatched = true;
  for (const int number : stoppingSignals)
    if (signal(number, Stop) == SIG_IGN) signal(number, SIG_IGN);  // for `nohup`
  pthread_atfork(nullptr, nullptr, DieOfSignalsAgain);
  // A file that is too large and a closed pipe are errors like any others.
  for (const int number : {SIGXFSZ, SIGPIPE}) signal(number, [](int) {});
  SetCancelCallback([](void*) { return stopSignal != 0; }, nullptr);
}

bool IsStopped() { return stopSignal != 0; }

void PrepareEarlyEnd() {
  // Runs after everything that libraries do at exit, like Python, which ends its pools of processes there.
  std::atexit([] {
    if (stopSignal) End();
  });
  struct sigaction handling {};
  handling.sa_sigaction = HandleFault;
  handling.sa_flags = SA_SIGINFO;
  sigaction(SIGSEGV, &handling, &usualFault);
  sigaction(SIGABRT, &handling, &usualAbort);
  usualTerminate = std::set_terminate(HandleException);
}

// Another thread cleans up, because this one may have no memory for it.
void EndForLackOfMemory() {
  if (!lacksMemory.exchange(true) && status != 0)
    Tell({"render: There is not enough memory.", sharesWork ? " --threads 1 needs less.\n" : "\n"});
  if (!isWatched || isWatcher) End();
  sem_post(&reasonsToEnd);
  for (;;) pause();
}

void IgnoreLaterFailures() { status = 0; }

}  // namespace tovi::render
