// Sharing one read among threads, and stopping it.
#pragma once

#include <algorithm>

#include "platform/parallel/FunctionRef.h"
#include "platform/runtime/NotCopied.h"
#include "platform/runtime/Result.h"

namespace tovi {

std::int32_t GetProcessorCount() noexcept;      // at least 1
std::int32_t GetDefaultThreadCount() noexcept;  // half the processors, at least 1

// While it lives, the work that this thread starts uses at most so many threads, this one included. A limit inside
// another can only lower it. Threads that share a piece of work start no more, but for those of WorkTogether.
class ThreadLimit : NotCopied {
 public:
  explicit ThreadLimit(std::int32_t threads) noexcept;
  ~ThreadLimit();

 private:
  std::int32_t m_before;
};
// As many of the wanted threads as the limit allows; 1 inside a read while the host reads in parallel itself.
std::int32_t AllowedThreads(std::int32_t wanted) noexcept;

// Calls body(first, end) for parts of 0 … count, on several threads when that is allowed. Parts begin at multiples of
// `step`, and a thread gets about `fewest` or more. After all parts have ended, the first failure is the result, with
// its error information, and what a body threw is thrown. Cancelled work answers E_CANCELLED; a long body also asks
// IsCancelled() itself, on whichever thread it runs.
[[nodiscard]] HRESULT ParallelParts(std::int64_t count, std::int64_t step, std::int64_t fewest,
                                    FunctionRef<HRESULT(std::int64_t first, std::int64_t end)> body);

// ParallelParts for items that each take long, and some longer than others: all processors take small parts until none
// are left.
[[nodiscard]] HRESULT ParallelWork(std::int64_t count, FunctionRef<HRESULT(std::int64_t first, std::int64_t end)> body);

// Calls work() on as many of the wanted threads as are allowed, for work whose parts they take one by one themselves.
// Where more are allowed, they share out the others for what each of them does.
[[nodiscard]] HRESULT WorkTogether(std::int32_t threads, FunctionRef<HRESULT()> work);

// ParallelParts for body(first row, end row) of rows with so many pixels, of which about `fewestPixels` repay waking a
// thread. Parts begin at multiples of eight rows, which are whole bytes of a mask of any width: a body may write the
// validity of its own rows. A body returns HRESULT or nothing, and ParallelRows returns the same; in the second form
// cancellation travels as a ResultError to the Guard around the read.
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
// For all rows of a block.
template <class Block, class Body>
auto ParallelRows(const Block& block, const Body& body) {
  return ParallelRows(block.Height(), block.Width(), body);
}

// Lives while a thread reads a function raster.
class ReadScope : NotCopied {
 public:
  ReadScope() noexcept;
  ~ReadScope();
};

// The host's question whether the thread's work is still wanted. Reads that find it is not answer E_CANCELLED.
using CancelCallback = bool (*)(void* context);
void SetCancelCallback(CancelCallback callback, void* context) noexcept;
bool IsCancelled() noexcept;

}  // namespace tovi
