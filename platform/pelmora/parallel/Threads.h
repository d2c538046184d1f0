// Sharing one read among threads, and stopping it.
#pragma once

#include <cstdint>
#include <type_traits>

namespace tovi {

std::int32_t GetProcessorCount() noexcept;      // at least 1
std::int32_t GetDefaultThreadCount() noexcept;  // half the processors, at least 1

namespace detail {
void ForRows(std::int32_t rows, void* context, void (*body)(void* context, std::int32_t first, std::int32_t end));
}

// Calls body(first row, end row) for parts of 0 … rows. The parts run on several threads when this is the only read
// going on; a host that reads in parallel itself keeps one thread for each read. Rows do not depend on each other, so
// the result does not depend on the split. What a body throws arrives at the caller after all parts have ended.
template <class Body>
void ParallelRows(std::int32_t rows, Body&& body) {
  detail::ForRows(rows, &body, [](void* context, std::int32_t first, std::int32_t end) {
    (*static_cast<std::remove_reference_t<Body>*>(context))(first, end);
  });
}

// Lives while a thread reads a function raster.
class ReadScope {
 public:
  ReadScope() noexcept;
  ~ReadScope();
  ReadScope(const ReadScope&) = delete;
  ReadScope& operator=(const ReadScope&) = delete;
};

// The host's question whether the thread's work is still wanted. Reads that find it is not answer E_CANCELLED.
using CancelCallback = bool (*)(void* context);
void SetCancelCallback(CancelCallback callback, void* context) noexcept;
bool IsCancelled() noexcept;
// The thread's question, for the threads that work for it.
struct CancelQuestion {
  CancelCallback callback = nullptr;
  void* context = nullptr;
};
CancelQuestion GetCancelQuestion() noexcept;

}  // namespace tovi
