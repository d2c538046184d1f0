#include "platform/parallel/Threads.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <exception>
#include <limits>
#include <system_error>
#include <thread>
#include <vector>

#include "platform/parallel/Edits.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

std::atomic<std::int32_t> readers{0};
thread_local std::int32_t readDepth = 0;

// A host's threads also write what they read, and may then leave a single reader for a moment. Threads started for it
// would only take the processors from the others.
using Clock = std::chrono::steady_clock;
constexpr auto moment = std::chrono::seconds(1);
std::atomic<Clock::time_point> lastCompany{Clock::time_point::min()};  // when two threads last read at once

bool IsOnlyReader() { return readers <= 1 && Clock::now() > lastCompany.load() + moment; }

thread_local CancelQuestion cancelQuestion;
thread_local std::int32_t threadLimit = std::numeric_limits<std::int32_t>::max();

// How a part ended, carried from the thread that ran it to the one that asked.
struct Outcome {
  HRESULT result = S_OK;
  ComPtr<IErrorInfo> error;
  std::exception_ptr exception;
};

Outcome RunPart(FunctionRef<HRESULT()> part, CancelQuestion question, std::int32_t depth, bool isHolding) noexcept {
  const ThreadLimit alone(1);
  const HelperScope helper(isHolding);
  const CancelQuestion own = std::exchange(cancelQuestion, question);
  const std::int32_t ownDepth = std::exchange(readDepth, depth);  // its reads belong to the reader that waits
  Outcome outcome;
  try {
    outcome.result = part();
    if (Failed(outcome.result)) GetErrorInfo(&outcome.error);
  } catch (...) {
    outcome.exception = std::current_exception();
  }
  readDepth = ownDepth;
  cancelQuestion = own;
  return outcome;
}

using PartBody = FunctionRef<HRESULT(std::int64_t first, std::int64_t end)>;

// Calls take(part) for all parts, on so many threads.
using Distribute = void(std::int64_t parts, std::int32_t threads, FunctionRef<void(std::int64_t part)> take);

// On threads that are there already. They keep their processors busy while they wait for the last part, and for a while
// after it.
void UsePool(std::int64_t parts, [[maybe_unused]] std::int32_t threads, FunctionRef<void(std::int64_t)> take) {
#ifdef _OPENMP
#pragma omp parallel for schedule(dynamic) num_threads(threads)
#endif
  for (std::int64_t part = 0; part < parts; ++part) take(part);
}

// On new ones, which cost less than such a wait where parts take long.
void UseNewThreads(std::int64_t parts, std::int32_t threads, FunctionRef<void(std::int64_t)> take) {
  std::atomic<std::int64_t> next{0};
  const auto work = [&] {
    for (std::int64_t part; (part = next++) < parts;) take(part);
  };
  std::vector<std::jthread> others;
  try {
    for (std::int32_t i = 1; i < threads; ++i) others.emplace_back(work);
  } catch (const std::system_error&) {  // the system has no more: those that there are do the work
  }
  work();
}

// At most so many threads take at most so many parts, one after the other.
HRESULT Share(std::int64_t count, std::int64_t step, std::int64_t mostThreads, std::int64_t mostParts,
              Distribute* distribute, PartBody body) {
  if (count <= 0) return S_OK;
  if (IsCancelled()) return E_CANCELLED;
  const std::int64_t steps = (count + step - 1) / step, parts = std::min(mostParts, steps);
  const std::int32_t threads = AllowedThreads(static_cast<std::int32_t>(std::min(mostThreads, parts)));
  if (threads <= 1) return body(0, count);
  const CancelQuestion question = cancelQuestion;
  const std::int32_t depth = readDepth;
  const bool isHolding = IsHolding();
  std::vector<Outcome> outcomes(static_cast<std::size_t>(parts));
  const auto start = [&](std::int64_t part) { return std::min(steps * part / parts * step, count); };
  distribute(parts, threads, [&](std::int64_t part) {
    outcomes[static_cast<std::size_t>(part)] =
        RunPart([&] { return body(start(part), start(part + 1)); }, question, depth, isHolding);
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

ReadScope::ReadScope() noexcept {
  if (readDepth++ == 0 && ++readers > 1) lastCompany = Clock::now();
}
ReadScope::~ReadScope() {
  if (--readDepth == 0) --readers;
}

void SetCancelCallback(CancelCallback callback, void* context) noexcept { cancelQuestion = {callback, context}; }
bool IsCancelled() noexcept { return cancelQuestion.callback && cancelQuestion.callback(cancelQuestion.context); }
CancelQuestion GetCancelQuestion() noexcept { return cancelQuestion; }

ThreadLimit::ThreadLimit(std::int32_t threads) noexcept : m_before(threadLimit) {
  threadLimit = std::clamp(threads, 1, m_before);
}
ThreadLimit::~ThreadLimit() { threadLimit = m_before; }

std::int32_t AllowedThreads(std::int32_t wanted) noexcept {
  const std::int32_t threads = std::clamp(wanted, 1, threadLimit);
  return threads > 1 && readDepth > 0 && !IsOnlyReader() ? 1 : threads;
}

HRESULT ParallelParts(std::int64_t count, std::int64_t step, std::int64_t fewest,
                      FunctionRef<HRESULT(std::int64_t, std::int64_t)> body) {
  static const std::int64_t most = GetDefaultThreadCount();
  const std::int64_t threads = std::min(most, count / fewest);
  return Share(count, step, threads, threads, UsePool, body);
}

HRESULT ParallelWork(std::int64_t count, FunctionRef<HRESULT(std::int64_t, std::int64_t)> body) {
  constexpr std::int64_t partsOfThread = 16;
  static const std::int64_t most = GetProcessorCount();
  return Share(count, 1, most, most * partsOfThread, UseNewThreads, body);
}

}  // namespace tovi
