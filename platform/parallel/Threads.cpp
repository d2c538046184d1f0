#include "platform/parallel/Threads.h"

#include <pthread.h>

#include <chrono>
#include <thread>

#include "platform/parallel/Edits.h"
#include "platform/parallel/ThreadPool.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

// The settings of a thread for its work. Helper threads take them over from the thread that they help.
struct ThreadSettings {
  CancelCallback isCancelled = nullptr;
  void* context = nullptr;     // for isCancelled
  std::int32_t readDepth = 0;  // the number of nested ReadingThread objects
  std::int32_t threadLimit = std::numeric_limits<std::int32_t>::max();
};
thread_local ThreadSettings threadSettings;
std::atomic<bool> isAllCancelled{false};

// The threads of a host that reads in parallel also write their results, so for a moment only one may be reading.
// Helpers for that thread would only take processors from the other threads. So a thread only gets helpers after it has
// been the only reader for some time.
using Clock = std::chrono::steady_clock;
constexpr auto timeAsOnlyReader = std::chrono::seconds(1);
std::atomic<std::int32_t> readers{0};
// When two threads were last reading at once.
std::atomic<Clock::time_point> lastParallelRead{Clock::time_point::min()};

// A forked process has none of the other readers.
const int forgetsReadersAfterFork = pthread_atfork(nullptr, nullptr, [] {
  readers = threadSettings.readDepth > 0;
  lastParallelRead = Clock::time_point::min();
});

bool IsOnlyReader() { return readers <= 1 && Clock::now() > lastParallelRead.load() + timeAsOnlyReader; }

// The result of a part, passed from the thread that ran it to the caller.
struct Outcome {
  HRESULT result = S_OK;
  ComPtr<IErrorInfo> error;
  std::exception_ptr exception;
};

Outcome RunPart(FunctionRef<HRESULT()> part, const ThreadSettings& shared, bool isReadingOrEditing) noexcept {
  const HelperScope helper(isReadingOrEditing);
  const ThreadSettings earlier = std::exchange(threadSettings, shared);
  Outcome outcome;
  try {
    outcome.result = part();
    if (Failed(outcome.result)) GetErrorInfo(&outcome.error);
  } catch (...) {
    outcome.exception = std::current_exception();
  }
  threadSettings = earlier;
  return outcome;
}

using PartBody = FunctionRef<HRESULT(std::int64_t first, std::int64_t end)>;

// Splits the range at multiples of `step` into at most `mostParts` parts, which at most `mostThreads` threads take one
// after the other. Each part may use `threadsOfEach` threads itself.
HRESULT DistributeParts(std::int64_t count, std::int64_t step, std::int64_t mostThreads, std::int64_t mostParts,
                        PartBody body, std::int32_t threadsOfEach = 1) {
  if (count <= 0) return S_OK;
  if (IsCancelled()) return E_CANCELLED;
  const std::int64_t steps = (count + step - 1) / step, parts = std::min(mostParts, steps);
  const std::int32_t threads = AllowedThreads(static_cast<std::int32_t>(std::min(mostThreads, parts)));
  if (threads <= 1) return body(0, count);
  const ReadingThread scope;  // reads of the helpers count as reads of this thread
  const ThreadSettings shared{threadSettings.isCancelled, threadSettings.context, threadSettings.readDepth,
                              threadsOfEach};
  const bool isReadingOrEditing = IsReadingOrEditing();
  std::vector<Outcome> outcomes(static_cast<std::size_t>(parts));
  const auto start = [&](std::int64_t part) { return std::min(steps * part / parts * step, count); };
  RunParts(parts, threads, [&](std::int64_t part) {
    outcomes[static_cast<std::size_t>(part)] =
        RunPart([&] { return body(start(part), start(part + 1)); }, shared, isReadingOrEditing);
  });
  for (const Outcome& outcome : outcomes) {
    if (outcome.exception) std::rethrow_exception(outcome.exception);
    if (outcome.error) SetErrorInfo(outcome.error);
    RETURN_IF_FAILED(outcome.result);
  }
  return S_OK;
}

}  // namespace

std::int32_t GetProcessorCount() noexcept {
  return std::max(1, static_cast<std::int32_t>(std::thread::hardware_concurrency()));
}
std::int32_t GetDefaultThreadCount() noexcept { return std::max(1, GetProcessorCount() / 2); }

ReadingThread::ReadingThread() noexcept {
  if (threadSettings.readDepth++ == 0 && ++readers > 1) lastParallelRead = Clock::now();
}
ReadingThread::~ReadingThread() {
  if (--threadSettings.readDepth == 0) --readers;
}

void SetCancelCallback(CancelCallback callback, void* context) noexcept {
  threadSettings.isCancelled = callback;
  threadSettings.context = context;
}
bool IsCancelled() noexcept {
  return isAllCancelled || (threadSettings.isCancelled && threadSettings.isCancelled(threadSettings.context));
}
void CancelAll() noexcept { isAllCancelled = true; }

ThreadLimit::ThreadLimit(std::int32_t threads) noexcept : m_before(threadSettings.threadLimit) {
  threadSettings.threadLimit = std::clamp(threads, 1, m_before);
}
ThreadLimit::~ThreadLimit() { threadSettings.threadLimit = m_before; }

std::int32_t AllowedThreads(std::int32_t wanted) noexcept {
  const std::int32_t threads = std::clamp(wanted, 1, threadSettings.threadLimit);
  return threads > 1 && threadSettings.readDepth > 0 && !IsOnlyReader() ? 1 : threads;
}

HRESULT ParallelParts(std::int64_t count, std::int64_t step, std::int64_t fewest,
                      FunctionRef<HRESULT(std::int64_t, std::int64_t)> body) {
  static const std::int64_t most = GetDefaultThreadCount();
  const std::int64_t threads = std::min(most, count / fewest);
  return DistributeParts(count, step, threads, threads, body);
}

HRESULT ParallelWork(std::int64_t count, FunctionRef<HRESULT(std::int64_t, std::int64_t)> body) {
  constexpr std::int64_t partsOfThread = 16;
  static const std::int64_t most = GetProcessorCount();
  return DistributeParts(count, /*step=*/1, most, most * partsOfThread, body);
}

HRESULT WorkTogether(std::int32_t threads, FunctionRef<HRESULT()> work) {
  const std::int32_t all = AllowedThreads(GetProcessorCount());
  return DistributeParts(
      threads, /*step=*/1, threads, threads, [&](std::int64_t, std::int64_t) { return work(); },
      std::max(all / threads, 1));
}

}  // namespace tovi
