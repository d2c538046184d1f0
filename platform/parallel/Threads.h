// Distributes a read over several threads, and cancels it.
#pragma once

#include <algorithm>

#include "platform/parallel/FunctionRef.h"
#include "platform/runtime/NotCopied.h"
#include "platform/runtime/Result.h"

namespace tovi {

std::int32_t GetProcessorCount() noexcept;      // at least 1
std::int32_t GetDefaultThreadCount() noexcept;  // half the processors, at least 1

// During its lifetime, all work that this thread starts uses at most this many threads, including this one. A nested
// limit can only lower it. Helper threads do not start more threads, except those of WorkTogether.
class ThreadLimit : NotCopied {
 public:
  explicit ThreadLimit(std::int32_t threads) noexcept;
  ~ThreadLimit();

 private:
  std::int32_t m_before;  // the outer limit
};
// Returns how many of the wanted threads are allowed; 1 inside a read if the host itself reads in parallel.
std::int32_t AllowedThreads(std::int32_t wanted) noexcept;

// Calls body(first, end) for parts of the range from 0 to `count`, on several threads if allowed. Parts start at
// multiples of `step`, and a thread gets at least about `fewest` items. After all parts have ended, returns the first
// failure with its error information, or rethrows an exception of a body. Returns E_CANCELLED for cancelled work. A
// long-running body should also check IsCancelled() itself, on whichever thread it runs.
[[nodiscard]] HRESULT ParallelParts(std::int64_t count, std::int64_t step, std::int64_t fewest,
                                    FunctionRef<HRESULT(std::int64_t first, std::int64_t end)> body);

// Like ParallelParts, for items that each take long, and some longer than others: all processors take small parts until
// none are left.
[[nodiscard]] HRESULT ParallelWork(std::int64_t count, FunctionRef<HRESULT(std::int64_t first, std::int64_t end)> body);

// Calls work() on as many of the wanted threads as are allowed. The calls distribute the parts of the work among
// themselves. If more threads are allowed, each call may use its share of them.
[[nodiscard]] HRESULT WorkTogether(std::int32_t threads, FunctionRef<HRESULT()> work);

// Like ParallelParts, for body(first row, end row). `width` is the number of pixels per row, and `fewestPixels` the
// number that is worth waking a thread. Parts start at multiples of eight rows, and so at a whole byte of a mask of any
// width: a body may write the validity of its own rows. If the body returns HRESULT, so does ParallelRows. If it
// returns nothing, a cancellation is thrown as ResultError, to the Guard around the read.
template <class Body>
auto ParallelRows(std::int64_t rows, std::int64_t width, const Body& body, std::int64_t fewestPixels = 1 << 10) {
  constexpr bool canFail = !std::is_void_v<decltype(body(0, 0))>;
  constexpr std::int64_t step = 8;
  const std::int64_t fewest = std::max(step, fewestPixels / std::max<std::int64_t>(width, 1));
  const HRESULT result = ParallelParts(rows, step, fewest, [&](std::int64_t first, std::int64_t end) -> HRESULT {
    if constexpr (canFail) return body(static_cast<std::int32_t>(first), static_cast<std::int32_t>(end));
    else body(static_cast<std::int32_t>(first), static_cast<std::int32_t>(end));
    return S_OK;
  });
  if constexpr (canFail) return result;
  else if (Failed(result)) throw ResultError(result);
}
// The same for all rows of a block.
template <class Block, class Body>
auto ParallelRows(const Block& block, const Body& body) {
  return ParallelRows(block.Height(), block.Width(), body);
}

// Put this around reading a function raster: AllowedThreads depends on the number of threads that read.
class ReadingThread : NotCopied {
 public:
  ReadingThread() noexcept;
  ~ReadingThread();
};

// Sets the host's function that returns whether to cancel this thread's work. Cancelled reads return E_CANCELLED. The
// function is also called by helper threads, several at once.
using CancelCallback = bool (*)(void* context);
void SetCancelCallback(CancelCallback callback, void* context) noexcept;
bool IsCancelled() noexcept;

}  // namespace tovi
