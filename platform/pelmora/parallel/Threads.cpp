#include "platform/pelmora/parallel/Threads.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <exception>
#include <thread>

namespace tovi {
namespace {

std::atomic<std::int32_t> readers{0};
thread_local std::int32_t readDepth = 0;

// A host's threads also write what they read, and may then leave a single reader for a moment. Threads started for it
// would only take the processors from the others.
using Clock = std::chrono::steady_clock;
constexpr auto moment = std::chrono::seconds(1);
std::atomic<Clock::time_point> lastCompany{Clock::time_point::min()};  // when two threads last read at once

[[maybe_unused]] bool IsOnlyReader() { return readers <= 1 && Clock::now() > lastCompany.load() + moment; }

thread_local CancelQuestion cancelQuestion;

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

namespace detail {

void ForRows(std::int32_t rows, void* context, void (*body)(void*, std::int32_t, std::int32_t)) {
#ifdef _OPENMP
  constexpr std::int32_t fewest = 4;  // rows that repay waking a thread
  const std::int32_t threads = IsOnlyReader() ? std::min(GetDefaultThreadCount(), rows / fewest) : 1;
  if (threads > 1) {
    std::exception_ptr error;
#pragma omp parallel for schedule(static) num_threads(threads)
    for (std::int32_t part = 0; part < threads; ++part) {
      try {
        body(context, static_cast<std::int32_t>(std::int64_t{rows} * part / threads),
             static_cast<std::int32_t>(std::int64_t{rows} * (part + 1) / threads));
      } catch (...) {
#pragma omp critical
        error = std::current_exception();
      }
    }
    if (error) std::rethrow_exception(error);
    return;
  }
#endif
  if (rows > 0) body(context, 0, rows);
}

}  // namespace detail
}  // namespace tovi
