/*
 * Splits work on rows among OpenMP threads, but runs it on the calling thread while more than one
 * thread is inside a ReadScope; also keeps a cancel callback for each thread.
 */
#include "platform/pelmora/Threads.h"

#include <algorithm>
#include <atomic>
#include <thread>

namespace tovi {
namespace {

std::atomic<std::int32_t> readers{0};
thread_local std::int32_t readDepth = 0;

// A callback set on one thread is not seen from another, OpenMP's workers included.
thread_local CancelQuestion cancelQuestion;

}  // namespace

std::int32_t GetProcessorCount() noexcept {
  // The library may answer 0 when it cannot tell the count.
  return std::max(1, static_cast<std::int32_t>(std::thread::hardware_concurrency()));
}
std::int32_t GetDefaultThreadCount() noexcept { return std::max(1, GetProcessorCount() / 2); }

ReadScope::ReadScope() noexcept {
  // Nested scopes on one thread count as one reader.
  if (readDepth++ == 0) ++readers;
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
  const std::int32_t threads = readers > 1 ? 1 : std::min(GetDefaultThreadCount(), rows);
  if (threads > 1) {
#pragma omp parallel for schedule(static) num_threads(threads)
    // Ten rows on four threads split at 0, 2, 5, 7 and 10; the product needs 64 bits for many
    // rows.
    for (std::int32_t part = 0; part < threads; ++part)
      body(context, static_cast<std::int32_t>(std::int64_t{rows} * part / threads),
           static_cast<std::int32_t>(std::int64_t{rows} * (part + 1) / threads));
    return;
  }
#endif
  if (rows > 0) body(context, 0, rows);
}

}  // namespace detail
}  // namespace tovi
