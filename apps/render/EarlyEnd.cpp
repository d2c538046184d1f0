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
std::atomic<bool> lacksMemory{false}, isCrashing{false}, hasSeveralThreads{false};
std::atomic<int> statusIfMemoryRunsOut{1};
sem_t endRequests, cleanupDone;
std::atomic<bool> hasCleanupThread{false};  // a thread waits for `endRequests`
thread_local bool isCleanupThread = false;

void Stop(int signal) {
  int noSignal = 0;
  stopSignal.compare_exchange_strong(noSignal, signal);
  sem_post(&endRequests);
}

// Ends the program by the signal that has stopped it, because shells only then end a loop that runs it. The first
// process of a container survives its own signals, so it exits with the status that shells use for them.
[[noreturn]] void EndProgram() {
  if (!stopSignal) _exit(statusIfMemoryRunsOut);
  signal(stopSignal, SIG_DFL);
  raise(stopSignal);
  _exit(128 + stopSignal);
}

// Workers of a Python pool would not notice that the program has ended.
void StopChildren() {
  std::error_code ignored;
  for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task", ignored)) {
    std::ifstream children(thread.path() / "children");
    for (pid_t child = 0; children >> child;) kill(child, SIGTERM);
  }
}

constexpr int gracePeriod = 1;  // seconds
timespec EndOfGracePeriod() {
  timespec moment{};
  clock_gettime(CLOCK_REALTIME, &moment);
  moment.tv_sec += gracePeriod;
  return moment;
}

// Waits until the program has to end, removes unfinished files, and ends it. After the first signal, the other threads
// have some time to finish normally, unless the user sends another signal.
void CleanUpAndEnd() {
  isCleanupThread = true;
  std::vector<char> reserve(1 << 16);  // removing files needs some memory even if there is none left
  while (sem_wait(&endRequests) != 0) continue;
  const timespec deadline = EndOfGracePeriod();
  while (!lacksMemory && !isCrashing && sem_timedwait(&endRequests, &deadline) != 0 && errno == EINTR) continue;
  // A disk may not respond, so removing the files has a time limit. The next program that writes to the folder removes
  // the rest.
  if (!isCrashing) {
    signal(SIGALRM, [](int) { EndProgram(); });
    alarm(gracePeriod);
  }
  std::vector<char>().swap(reserve);
  StopChildren();
  UnfinishedFiles::DiscardAll();
  if (!isCrashing) EndProgram();
  sem_post(&cleanupDone);
}

// A process that a library forks, for example for Python's pools, has no cleanup thread, so signals must end it
// directly.
void RestoreDefaultSignals() {
  hasCleanupThread = false;
  for (const int number : stoppingSignals)
    if (signal(number, SIG_DFL) == SIG_IGN) signal(number, SIG_IGN);
}

void PrintError(std::initializer_list<std::string_view> words) {
  for (const std::string_view part : words) {
    [[maybe_unused]] const ssize_t written = write(STDERR_FILENO, part.data(), part.size());
  }
}

// A library may crash because it does not check whether the system has provided memory or a file. But the system's last
// error may also have been harmless, and the crash a real bug. So this prints the error, and restores the default
// handlers. When it returns, the crash happens again, for the shell, a core dump or a sanitizer.
struct sigaction defaultFaultAction, defaultAbortAction;
void HandleFault(int number, siginfo_t* fault, void*) {
  const int reason = errno;
  sigaction(SIGSEGV, &defaultFaultAction, nullptr);
  sigaction(SIGABRT, &defaultAbortAction, nullptr);
  if (reason == ENOMEM || reason == EIO || reason == ENOSPC || reason == EMFILE)
    PrintError(
        {"render: The program crashes. Before that, the system refused it something: ", strerrordesc_np(reason), "\n"});
  if (hasCleanupThread && !isCleanupThread) {
    isCrashing = true;
    sem_post(&endRequests);
    const timespec deadline = EndOfGracePeriod();
    while (sem_timedwait(&cleanupDone, &deadline) != 0 && errno == EINTR) continue;
  }
  if (fault->si_code <= 0) raise(number);  // the signal was sent, so no instruction repeats it
}

std::terminate_handler defaultTerminate;
void HandleException() {
  try {
    if (const std::exception_ptr error = std::current_exception()) std::rethrow_exception(error);
  } catch (const std::bad_alloc&) {
    EndForLackOfMemory();
  } catch (...) {}
  defaultTerminate();
}

}  // namespace

void StopOnSignals(std::int32_t threads) {
  hasSeveralThreads = threads > 1;
  sem_init(&endRequests, 0, 0);
  sem_init(&cleanupDone, 0, 0);
  std::thread(CleanUpAndEnd).detach();
  hasCleanupThread = true;
  for (const int number : stoppingSignals)
    if (signal(number, Stop) == SIG_IGN) signal(number, SIG_IGN);  // `nohup` has set this
  pthread_atfork(nullptr, nullptr, RestoreDefaultSignals);
  // By default, a file that is too large or a closed pipe would end the program. Now, writing to it fails.
  for (const int number : {SIGXFSZ, SIGPIPE}) signal(number, [](int) {});
  SetCancelCallback([](void*) { return stopSignal != 0; }, nullptr);
}

bool IsStopped() { return stopSignal != 0; }

void PrepareEarlyEnd() {
  // Runs after what libraries do at exit, because it is registered first. Python, for example, ends its pools there.
  std::atexit([] {
    if (stopSignal) EndProgram();
  });
  struct sigaction handling {};
  handling.sa_sigaction = HandleFault;
  handling.sa_flags = SA_SIGINFO;
  sigaction(SIGSEGV, &handling, &defaultFaultAction);
  sigaction(SIGABRT, &handling, &defaultAbortAction);
  defaultTerminate = std::set_terminate(HandleException);
}

// Another thread cleans up, because this one may have no memory for it.
void EndForLackOfMemory() {
  if (!lacksMemory.exchange(true) && statusIfMemoryRunsOut != 0)
    PrintError({"render: There is not enough memory.", hasSeveralThreads ? " --threads 1 needs less.\n" : "\n"});
  if (!hasCleanupThread || isCleanupThread) EndProgram();
  sem_post(&endRequests);
  for (;;) pause();
}

void IgnoreLaterFailures() { statusIfMemoryRunsOut = 0; }

}  // namespace tovi::render
