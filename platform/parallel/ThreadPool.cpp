#include "platform/parallel/ThreadPool.h"

#include <pthread.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

#include "platform/parallel/Threads.h"

namespace tovi {
namespace {

void (*threadStart)() = [] {};

// Work that a thread shares with helpers. It lives on that thread's stack.
struct SharedWork {
  const std::int64_t parts;
  const FunctionRef<void(std::int64_t)> runPart;
  std::int32_t missingHelpers;  // how many more may help
  std::atomic<std::int64_t> next{0};
  std::atomic<std::int32_t> activeHelpers{0};

  void Run() {
    for (std::int64_t part; (part = next++) < parts;) runPart(part);
  }
};

// Returns whether the condition becomes true within the time that waking a thread takes. Yields to other threads
// meanwhile.
bool HappensSoon(FunctionRef<bool()> hasHappened) {
  using Clock = std::chrono::steady_clock;
  const Clock::time_point end = Clock::now() + std::chrono::microseconds(100);
  while (!hasHappened()) {
    if (Clock::now() > end) return false;
    std::this_thread::yield();
  }
  return true;
}

class ThreadPool {
 public:
  void Run(SharedWork& work) {
    std::int32_t sleepers = 0;
    {
      const std::lock_guard lock(m_mutex);
      StartThreads(work.missingHelpers);
      m_works.push_back(&work);
      ++m_addedWorks;
      sleepers = std::min(work.missingHelpers, m_asleep);
    }
    for (; sleepers > 0; --sleepers) m_workAdded.notify_one();
    work.Run();
    {
      const std::lock_guard lock(m_mutex);
      std::erase(m_works, &work);
    }
    const auto isOver = [&] { return work.activeHelpers == 0; };
    if (HappensSoon(isOver)) return;
    std::unique_lock lock(m_mutex);
    m_ended.wait(lock, isOver);
  }

 private:
  // Starts at most one thread per processor, unless the caller wants more, for work that mostly waits, e.g. for a
  // network.
  void StartThreads(std::int32_t wanted) {
    static const std::int32_t usual = GetProcessorCount() - 1;
    try {
      for (; m_idle < wanted && m_threads < std::max(usual, wanted); ++m_threads, ++m_idle)
        std::thread([this] {
          threadStart();
          prepareThreadForGdal();
          WaitForWork();
        }).detach();
    } catch (const std::system_error&) {  // the system allows no more threads, so the existing ones do the work
    }
  }

  [[noreturn]] void WaitForWork() {
    std::unique_lock lock(m_mutex);
    while (true) {
      const std::uint64_t knownWorks = m_addedWorks;
      const auto found = std::ranges::find_if(m_works, [](const SharedWork* work) { return work->missingHelpers > 0; });
      if (found != m_works.end()) {
        Help(**found, lock);
        continue;
      }
      const auto isNew = [&] { return m_addedWorks != knownWorks; };
      lock.unlock();
      const bool comesSoon = HappensSoon(isNew);
      lock.lock();
      if (comesSoon) continue;
      ++m_asleep;
      m_workAdded.wait(lock, isNew);
      --m_asleep;
    }
  }

  void Help(SharedWork& work, std::unique_lock<std::mutex>& lock) {
    --work.missingHelpers;
    ++work.activeHelpers;
    --m_idle;
    lock.unlock();
    work.Run();
    lock.lock();
    ++m_idle;
    if (--work.activeHelpers == 0) m_ended.notify_all();  // `work` may be destroyed from here on
  }

  std::mutex m_mutex;
  std::condition_variable m_workAdded, m_ended;
  std::vector<SharedWork*> m_works;
  std::atomic<std::uint64_t> m_addedWorks{0};
  std::int32_t m_threads = 0, m_idle = 0, m_asleep = 0;  // idle threads wait for work: first awake, then asleep
};

// Never destroyed, because its threads run until the process ends. A forked process has none of them, and starts its
// own.
ThreadPool* pool = new ThreadPool;
const int renewsPoolAfterFork = pthread_atfork(nullptr, nullptr, [] { pool = new ThreadPool; });

}  // namespace

void SetThreadStart(void (*start)()) { threadStart = start; }
decltype(prepareThreadForGdal) prepareThreadForGdal;

void RunParts(std::int64_t parts, std::int32_t threads, FunctionRef<void(std::int64_t part)> runPart) {
  SharedWork work{parts, runPart, threads - 1};
  if (threads > 1) pool->Run(work);
  else work.Run();
}

}  // namespace tovi
